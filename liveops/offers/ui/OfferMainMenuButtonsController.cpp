#include "liveops/offers/ui/OfferMainMenuButtonsController.h"
#include "app/menu/MainMenu.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/RaisedFlag.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/RectTransform.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferPopupScheduler.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include "liveops/offers/ui/OfferMainMenuButton.h"

RECORD_TABLE(OfferMainMenuButtonsController::OfferButtonSlot, FIELD(button), FIELD(kind));
TYPE_TABLE(OfferMainMenuButtonsController, Component, FIELD(slots), FIELD(visibilityPolicy),
    FIELD(honorRemoteOffersEnabled), FIELD(honorMinPlayerLevel), FIELD(hideSlotWhenTrackFullyPurchased),
    FIELD(hideSlotsWhenOfferUiBlocked), FIELD(requireActiveCampaignToShowSlot));

using Row = OfferMainMenuButtonsController;
PerRun<Ref<Row>> Row::Instance;

void Row::OnEnable() {
    Listen(true);
    Refresh();
}

void Row::OnDisable() {
    Listen(false);
    _sequencedRefresh.Stop();
    _sceneReadyRefresh.Stop();
    _refreshRequested = false;
}

void Row::Listen(bool isOn) {
    for (Event<>* event : {&*OfferPopupStateStore::OnStateChanged, &*EndlessOfferStateStore::Changed,
             &*OfferPopupTime::OnServerTimeResynced, &*OfferPopupTime::OnDebugTimeChanged})
        Offers::Listen(isOn, *event, this, &Row::Refresh);
    Offers::Listen(isOn, *DataManager::OnProgressionChanged, this, &Row::OnProgressionChanged);
    Offers::Listen(isOn, *Scenes::sceneLoaded, this, &Row::OnSceneLoaded);
    if (IAPManager::Instance)
        Offers::Listen(isOn, IAPManager::Instance->OnPurchaseResult, this, &Row::OnPurchaseResult);
}

void Row::OnPurchaseResult(bool isSuccess) {
    if (isSuccess) Refresh();
}

void Row::OnSceneLoaded(Scene*) {
    _sceneReadyRefresh.Stop();
    _sceneReadyRefresh = FollowCalendar();
}

// New campaigns wait for a server's time, or for there being none; later ones begin at midnight.
Routine Row::FollowCalendar() {
    do co_await NextFrame();
    while (OfferPopupTime::IsTrustedTimeOnItsWay());
    for (std::string day;; co_await UnscaledSeconds(1)) {
        if (OfferPopupTime::IsTrustedTimeOnItsWay()) continue;  // after a return to the game
        const std::string today = OfferPopupScheduler::TodayKeyServerUtc();
        if (std::exchange(day, today) != today) Refresh();
    }
}

RectTransform* Row::TryGetSpawnRectForKind(OfferPopupKind kind) const {
    for (const OfferButtonSlot& slot : slots)
        if (slot.button && slot.kind == kind && kind != OfferPopupKind::None)
            return RectTransform::Of(slot.button->object);
    return nullptr;
}

void Row::Refresh() {
    OfferPopupTime::EnsureServerSyncStarted();
    if (!Offers::IsMainMenu() || slots.empty()) return;
    _refreshRequested = true;
    if (_refreshRunning) return;
    _slotVisiblePrev.resize(slots.size());
    if (IsActiveAndEnabled()) {
        _sequencedRefresh = RunPasses();
        return;
    }
    const RaisedFlag running(_refreshRunning);
    while (std::exchange(_refreshRequested, false)) Apply(TakeSnapshot());
}

Routine Row::RunPasses() {
    const RaisedFlag running(_refreshRunning);
    while (std::exchange(_refreshRequested, false)) {
        while (_activeOfferRowExitTweens > 0) co_await NextFrame();
        SendAwayLeavers(TakeSnapshot());
        while (_activeOfferRowExitTweens > 0) co_await NextFrame();
        Apply(TakeSnapshot());
    }
}

// Bringing the campaigns up to date may ask for a refresh.
std::vector<Row::Decision> Row::TakeSnapshot() const {
    std::vector<Decision> snapshot(slots.size());
    const OfferPopupConfig* config = Offers::Config();
    OfferPopupScheduler::EnsureScheduledCampaigns(config);
    if (!config || (honorRemoteOffersEnabled && !config->offersEnabled)) return snapshot;
    if (hideSlotsWhenOfferUiBlocked && OfferPopupScheduler::HasBlockingUi(config)) return snapshot;
    for (size_t i = 0; i < slots.size(); i++) snapshot[i] = Decide(slots[i], *config);
    return snapshot;
}

Row::Decision Row::Decide(const OfferButtonSlot& slot, const OfferPopupConfig& config) const {
    const int code = int(slot.kind);
    const OfferCampaignTrack track = OfferPopupKindExtensions::ToCampaignTrack(slot.kind);
    if (!slot.button || slot.kind == OfferPopupKind::None) return {};
    if (!config.IsOfferEnabled(code) || !OfferPopupStateStore::IsCampaignActive(track)) return {};
    if (honorMinPlayerLevel && (!GameManager::instance || GameManager::PlayerLevel() < config.GetUnlockLevel(code)))
        return {};
    const bool isSoldOut =
        !OfferPopupKindExtensions::MainMenuSlotKeepsRowWhileCampaignActiveAfterFullPurchase(slot.kind) &&
        OfferPopupStateStore::IsTrackFullyPurchased(track);
    return {.isVisible = !(isSoldOut && hideSlotWhenTrackFullyPurchased), .isPressable = !isSoldOut};
}

void Row::SendAwayLeavers(const std::vector<Decision>& snapshot) {
    for (size_t i = 0; i < slots.size(); i++)
        if (_slotVisiblePrev[i] && !snapshot[i].isVisible && slots[i].button)
            slots[i].button->ApplyControllerState(false, false, slots[i].kind);
}

void Row::Apply(const std::vector<Decision>& snapshot) {
    for (size_t i = 0; i < slots.size(); i++) {
        _slotVisiblePrev[i] = snapshot[i].isVisible;
        if (slots[i].button && slots[i].kind != OfferPopupKind::None)
            slots[i].button->ApplyControllerState(snapshot[i].isVisible, snapshot[i].isPressable, slots[i].kind);
    }
    if (MainMenu::instance) MainMenu::instance->RefreshOfferHud();
}
