#include "liveops/offers/OfferPopupScheduler.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/DateTime.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Scenes.h"
#include "game/flow/GameManager.h"
#include "game/level/LevelManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferIapContext.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferPopupManager.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/OfferPopupTriggerState.h"
#include "liveops/offers/OfferSurroundings.h"

using Policy = OfferPopupTriggerPolicy;

namespace {
struct Memory {
    std::optional<OfferPopupTriggerState> _state;
    Ref<Scene> _lastResultScene;
    int _lastRecordedDecisionAttempt = -1, _lastRecordedEndlessWaitAttempt = -1;
    std::string _lastBlocker;
    std::optional<bool> _lastPresentationAccepted;
};
PerRun<Memory> memory;

OfferPopupTriggerState LoadState() {
    const std::string saved = Preferences::GetText(OfferPopupScheduler::TriggerStateKey);
    try {
        if (!saved.empty()) return FromJson<OfferPopupTriggerState>(saved).value();
    } catch (const std::exception& error) {
        LogWarning("[OfferPopupScheduler] Invalid impression state: {0}", error.what());
    }
    return {};
}

std::string FindBlocker(const OfferPopupConfig* config) {
    if (std::string reason = OfferPopupScheduler::TryGetBlockingUiReason(config); !reason.empty()) return reason;
    if (OfferPopupTime::IsTrustedTimeOnItsWay()) return "server time on its way";
    if (OfferIapContext::HasPendingOfferAttempt()) return "pending offer attempt";
    if (OfferIapContext::HasUnclaimedPendingOffer()) return "unclaimed offer";
    return OfferPopupManager::ShouldBlockDuringPurchase() ? "purchase busy" : "";
}
}

OfferPopupTriggerState& OfferPopupScheduler::State() {
    if (!memory->_state) memory->_state = LoadState();
    return *memory->_state;
}

void OfferPopupScheduler::SaveState() {
    Preferences::SetText(TriggerStateKey, ToJson(State()));
    SaveOrLog();
}

std::string OfferPopupScheduler::TodayKeyServerUtc() { return OfferPopupTime::OfferUtcNow().ToText("yyyyMMdd"); }
bool OfferPopupScheduler::HasPendingLevelReturn() { return State().HasPendingTrigger(); }

std::string OfferPopupScheduler::TryGetBlockingUiReason(const OfferPopupConfig* config) {
    return MainMenuPopupCollision::TryGetPresentationBlockReasonForLiveOps(config);
}

void OfferPopupScheduler::RegisterLevelResult(bool won) {
    Scene* scene = Scenes::Active();
    const GameManager* game = GameManager::instance;
    if (scene->Name() != "SampleScene" || !LevelManager::instance || !game || game->IsQaReplayActive()) return;
    if (memory->_lastResultScene.Get() == scene) return;
    memory->_lastResultScene = scene;

    State().RecordResult(won);
    const int handle = int(scene->Life().generation << 16 | scene->Life().slot);
    RecordDecision("RESULT",
        Format("won={0} attempt={1} scene={2} handle={3}", won, State().pendingAttempt, scene->Name(), handle));
    memory->_lastPresentationAccepted.reset();
    memory->_lastBlocker.clear();
    if (const OfferPopupConfig* config = Offers::Config(); !config || !config->offersEnabled)
        return ConsumeBecauseDisabled();
    SaveState();
}

void OfferPopupScheduler::ConsumeBecauseDisabled() {
    RecordDecision("CONSUMED", Format("attempt={0} reason=global offers disabled", State().pendingAttempt));
    State().ConsumeTrigger();
    State().deferredMask = 0;
    SaveState();
}

void OfferPopupScheduler::TryPresentOfferOnMainMenu() {
    if (!Offers::IsMainMenu() || !HasPendingLevelReturn()) return;
    if (!InitializeManager::instance || !GameManager::instance || !OfferPopupManager::Instance) return;
    const OfferPopupConfig* config = Offers::Config();
    if (!config || !config->offersEnabled) return ConsumeBecauseDisabled();

    EnsureScheduledCampaigns(config);
    const int activeMask = ActiveCampaignMask(config);
    if (Policy::EnsureEligibilityBaselines(State(), *config, GameManager::PlayerLevel(), activeMask)) SaveState();

    const std::string blocker = FindBlocker(config);
    const bool isNew = std::exchange(memory->_lastBlocker, blocker) != blocker;
    if (blocker.empty()) Decide(*config, activeMask);
    else if (isNew) RecordDecision("BLOCKED", Format("attempt={0} blocker={1}", State().pendingAttempt, blocker));
}

void OfferPopupScheduler::Decide(const OfferPopupConfig& config, int activeMask) {
    OfferPopupTriggerState& state = State();
    const int level = GameManager::PlayerLevel(), attempt = state.pendingAttempt;
    const int readyMask = Policy::GetReadyMask(state, config, level, activeMask, TodayKeyServerUtc());
    const int code = Policy::SelectOfferCode(state, config, readyMask);
    int64_t now = 0;
    const bool isTrusted = OfferPopupTime::TryGetLiveOpsUnixNowSeconds(now);
    const bool waits = Policy::ShouldWaitForEndlessTime(state, config, level, code, isTrusted,
        isTrusted || code ? nullptr : OfferPopupStateStore::GetEndlessSnapshot());
    state.deferredMask &= activeMask | (waits ? OfferBit(int(OfferPopupKind::Endless)) : 0);

    if (std::exchange(memory->_lastRecordedDecisionAttempt, attempt) != attempt)
        RecordDecision("DECISION", BuildDecisionSnapshot(config, activeMask, readyMask, code));
    if (code) return Present(config, code, readyMask);
    if (waits && std::exchange(memory->_lastRecordedEndlessWaitAttempt, attempt) == attempt) return;
    if (waits)
        RecordDecision(
            "WAITING", Format("attempt={0} reason=Endless eligibility awaits trusted LiveOps time", attempt));
    else state.ConsumeTrigger();
    SaveState();
}

// An offer that opens records its impression, which saves; a refused one leaves the level waiting.
void OfferPopupScheduler::Present(const OfferPopupConfig& config, int offerCode, int readyMask) {
    const int attempt = State().pendingAttempt;
    const std::string offerId = config.GetOfferId(offerCode);
    if (InitializeManager::instance->LogAutoOfferPopupDiagnostics())
        LogInfo("[OfferAutoDiag] result={0} won={1} selected={2} readyMask={3}", attempt, State().pendingWon, offerId,
            readyMask);
    const bool isAccepted = OfferPopupManager::Instance->Show(
        OfferPopupKindExtensions::FromCode(offerCode), &config, OfferPopupShowSource::AutoMainMenu);
    if (std::exchange(memory->_lastPresentationAccepted, isAccepted) != isAccepted)
        RecordDecision("PRESENTATION", Format("attempt={0} selected={1} accepted={2}", attempt, offerId, isAccepted));
}

void OfferPopupScheduler::RegisterImpression(OfferPopupKind kind, bool isAutomatic) {
    const OfferPopupConfig* config = Offers::Config();
    if (!config || kind == OfferPopupKind::None) return;
    const std::string today = TodayKeyServerUtc();
    const int readyMask =
        Policy::GetReadyMask(State(), *config, GameManager::PlayerLevel(), ActiveCampaignMask(config), today);
    State().RecordImpression(int(kind), *config, today, isAutomatic, readyMask);
    if (isAutomatic)
        RecordDecision("SHOWN",
            Format("attempt={0} offer={1} confirmed=true", State().pendingAttempt, config->GetOfferId(int(kind))));
    SaveState();
}
