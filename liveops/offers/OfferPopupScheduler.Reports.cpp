// What testers read about the scheduler's decisions. Nothing here changes the record, which tidies itself as it is
// asked.
#include "liveops/offers/OfferPopupScheduler.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/DateTime.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/scene/Scenes.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/OfferPopupTriggerState.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/endless/EndlessOfferPurchaseIntentStore.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"

static PerRun<std::vector<std::string>> DecisionHistory;  // the oldest first

void OfferPopupScheduler::RecordDecision(const char* type, const std::string& details) {
    DecisionHistory->push_back(
        Format("{0} {1} {2}", OfferPopupTime::OfferUtcNow().ToText("yyyy-MM-dd HH:mm:ss 'UTC'"), type, details));
    if (int(DecisionHistory->size()) > DecisionHistoryLimit) DecisionHistory->erase(DecisionHistory->begin());
}

int OfferPopupScheduler::GetSnapshotTotalDailyCount(OfferPopupTriggerState state, const std::string& dayKey) {
    return state.GetTotalDailyAutomaticCount(dayKey);
}

OfferPopupImpressionState OfferPopupScheduler::GetSnapshotImpression(
    const OfferPopupTriggerState& state, int code, const std::string& offerId) {
    const auto place = size_t(code - FirstOfferCode);
    const bool isKnown = place < state.impressions.size() && state.impressions[place].offerId == offerId;
    return isKnown ? state.impressions[place] : OfferPopupImpressionState{.offerId = offerId};
}

static std::string DescribeOffer(
    int code, const OfferPopupTriggerState& state, const OfferPopupConfig& config, int activeMask) {
    const std::string offerId = config.GetOfferId(code);
    const OfferPopupImpressionState shown = OfferPopupScheduler::GetSnapshotImpression(state, code, offerId);
    const int lastShown = shown.lastShownAttempt, skip = config.GetSkipFrequency(code);
    const int64_t toWait =
        lastShown < 0 ? 0 : std::max<int64_t>(0, int64_t(lastShown) + skip - state.completedAttempts);
    const bool isBought =
        OfferPopupStateStore::IsTrackFullyPurchased(OfferPopupKindExtensions::ToCampaignTrack(OfferPopupKind(code)));
    return offerId + "{" +
           Format("en={0},active={1},purchased={2},unlock={3}@{4},outcome={5}", config.IsOfferEnabled(code),
               (activeMask & OfferBit(code)) != 0, isBought, GameManager::PlayerLevel() >= config.GetUnlockLevel(code),
               config.GetUnlockLevel(code), config.AcceptsLevelResult(code, state.pendingWon)) +
           Format(",skip={0}+{1}/{2},daily={3}/{4},priority={5}", lastShown, toWait, skip,
               shown.utcDay == OfferPopupScheduler::TodayKeyServerUtc() ? shown.count : 0,
               config.GetDailyImpressionLimit(code), config.GetPriority(code)) +
           "}";
}

std::string OfferPopupScheduler::BuildDecisionSnapshot(
    const OfferPopupConfig& config, int activeMask, int readyMask, int selectedCode) {
    const OfferPopupTriggerState& state = State();
    const int total = GetSnapshotTotalDailyCount(state, TodayKeyServerUtc());
    std::vector<std::string> offers;
    for (int code = FirstOfferCode; code <= LastOfferCode; code++)
        offers.push_back(DescribeOffer(code, state, config, activeMask));
    return Format(
        "attempt={0} result={1} scene={2} selected={3} global={4} readyMask={5} totalCap={6}/{7} deferred={8} offers=[{9}]",
        state.pendingAttempt, state.pendingWon ? "Win" : "Lose", Scenes::ActiveName(),
        selectedCode ? config.GetOfferId(selectedCode) : "none", config.offersEnabled, readyMask, total,
        config.totalDailyAutomaticDisplayCap, state.deferredMask, Join(offers, ";"));
}

std::string OfferPopupScheduler::GetDecisionReport() {
    std::string report =
        "Offer decision history (session only; maximum 12 transitions). Pending triggers are consumed when no offer is "
        "eligible or offers are globally disabled; blocked attempts remain pending. When Endless could qualify but trusted "
        "LiveOps time is unavailable, the trigger remains pending for the existing retry. An offer counts as shown only "
        "after its panel becomes active.\n";
    for (const std::string& entry : *DecisionHistory) report += entry + "\n";
    return report;
}

std::string OfferPopupScheduler::GetTriggerDiagnostics() {
    OfferPopupTriggerState state = State();
    std::string text = Format("Attempts={0} pending={1} deferredMask={2}", state.completedAttempts,
        state.HasPendingTrigger(), state.deferredMask);
    if (const OfferPopupConfig* config = Offers::Config())
        for (int code = FirstOfferCode; code <= LastOfferCode; code++)
            text += Format("\n{0}: autoImpressions={1}/{2} priority={3} skip={4}", config->GetOfferId(code),
                state.GetDailyCount(code, *config, TodayKeyServerUtc()), config->GetDailyImpressionLimit(code),
                config->GetPriority(code), config->GetSkipFrequency(code));

    int64_t now = 0;
    const bool isTrusted = OfferPopupTime::TryGetLiveOpsUnixNowSeconds(now);
    if (const EndlessOfferEventState* event = EndlessOfferStateStore::Peek())
        text += Format("\nEndless event={0} steps={1}/{2} complete={3} timeTrusted={4} active={5}", event->eventId,
            event->nextStepIndex, EndlessOfferDefinition::StepCount, event->IsComplete(), isTrusted,
            isTrusted && EndlessOfferStateStore::IsActiveAt(event, now));
    else text += Format("\nEndless event=none timeTrusted={0}", isTrusted);

    IAPManager* store = IAPManager::Instance;
    return text + Format("\nEndless purchase intent={0} busy={1} retryAllowed={2}",
                      Zubrik::LiveOpsRewards::EndlessOfferPurchaseIntentStore::HasPending(),
                      store && store->IsPurchaseBusy(), store && store->CanRetryEndlessPurchase());
}
