/*
 * Runs the life of one offer popup in the main menu. Show checks the request, opens the panel and
 * remembers it as the active offer; from then on OnFrame watches its campaign and closes the panel
 * when that ends. While no offer is active, OnFrame instead retries a popup still owed after a
 * level. The store's answer arrives through a subscription, ends the active offer and opens the
 * success or failure panel. The active kind and source are the shared state, so whatever closes or
 * replaces the panel must also reset them.
 */
#include "liveops/offers/OfferPopupManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferIapContext.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferPopupScheduler.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/endless/EndlessOfferPanel.h"
#include "liveops/offers/ui/OfferMainMenuButtonsController.h"
#include "liveops/offers/ui/OfferPopupHudWidget.h"
#include "liveops/offers/ui/OfferPopupsCanvasController.h"

TYPE_TABLE(OfferPopupManager, Component, FIELD(canvas), FIELD(endlessOfferPanel), FIELD(hudWidget),
    METHOD(CloseActiveOfferFromExit));
// In no scene: the campaigns come from the remote calendar.
TYPE_TABLE(OfferPopupBootstrapper, Component, FIELD(applyOnAwake), FIELD(buyAllCampaignId),
    FIELD(buyAllEndUtcUnixSeconds), FIELD(poLowCampaignId), FIELD(poLowEndUtcUnixSeconds), FIELD(poMidCampaignId),
    FIELD(poMidEndUtcUnixSeconds), FIELD(poHighCampaignId), FIELD(poHighEndUtcUnixSeconds));

using Kind = OfferPopupKind;
using Source = OfferPopupShowSource;
using PanelId = OfferPopupsCanvasController::OfferPopupPanelId;

PerRun<Ref<OfferPopupManager>> OfferPopupManager::Instance;
static constexpr float RetrySeconds = 0.5f;

static bool IsRunning(Kind kind) {
    return OfferPopupStateStore::IsCampaignActive(OfferPopupKindExtensions::ToCampaignTrack(kind));
}
static bool IsEndlessPurchasePending() {
    return IAPManager::Instance && IAPManager::Instance->HasPendingEndlessPurchase();
}

void OfferPopupManager::OnWake() {
    Instance = this;
    if (!canvas) canvas = Get<OfferPopupsCanvasController>();
    // A canvas set in the scene wins, then one on this object, and only then a search.
    if (!canvas) canvas = OfferPopupsCanvasController::Find();
}

void OfferPopupManager::FollowStore() {
    // Called on enabling and again on each frame, because the store may appear later than this
    // component. The remembered pointer prevents a second subscription.
    if (_subscribedIap || !IAPManager::Instance) return;
    _subscribedIap = *IAPManager::Instance;
    _subscribedIap->OnOfferStoreResult.Add(this, &OfferPopupManager::OnOfferStoreResult);
}

void OfferPopupManager::OnDisable() {
    // Unsubscribes from the remembered store, not from the current Instance, which may be another
    // by now. Clearing the pointer lets OnEnable subscribe again.
    if (_subscribedIap) _subscribedIap->OnOfferStoreResult.Remove(this, &OfferPopupManager::OnOfferStoreResult);
    _subscribedIap = nullptr;
}

// ---- for the menu

bool OfferPopupManager::IsShowingOnMainMenu() const { return canvas && canvas->IsAnyPanelOpen(); }
void OfferPopupManager::CheckOnMainMenu() { OfferPopupScheduler::TryPresentOfferOnMainMenu(); }

void OfferPopupManager::RefreshMainMenuButtons() {
    if (OfferMainMenuButtonsController::Instance) OfferMainMenuButtonsController::Instance->Refresh();
}

void OfferPopupManager::RefreshMainMenuHud() {
    if (hudWidget) hudWidget->Refresh();
}

// ---- opening

bool OfferPopupManager::ShouldBlockDuringPurchase() {
    return IAPManager::Instance && IAPManager::Instance->IsPurchaseBusy();
}

bool OfferPopupManager::IsOnOffer(Kind kind, const OfferPopupConfig& config) {
    if (kind == Kind::Endless) {
        EndlessOfferEventState event;
        // A finished chain is no longer on offer, even if its campaign is still running. The other
        // offers go straight to the common checks below.
        if (!OfferPopupScheduler::TryGetCurrentEndlessState(&config, GameManager::PlayerLevel(), event) ||
            event.IsComplete())
            return false;
    }
    return config.IsOfferEnabled(int(kind)) && GameManager::PlayerLevel() >= config.GetUnlockLevel(int(kind)) &&
           IsRunning(kind);
}

bool OfferPopupManager::IsBlocked(const OfferPopupConfig& config) {
    return OfferPopupScheduler::HasBlockingUi(&config) || Offers::IsPurchaseOpen() || ShouldBlockDuringPurchase();
}

bool OfferPopupManager::Show(Kind kind, const OfferPopupConfig* config, Source source) {
    if (!canvas) {
        LogWarning("[OfferPopupManager] Show atlandı: canvas (OfferPopupsCanvasController) atanmamış.");
        return false;
    }
    if (OfferPopupKindExtensions::FromCode(int(kind)) == Kind::None || !config) return false;
    if (!GameManager::instance) {
        LogWarning("[OfferPopupManager] Show atlandı: GameManager.instance null.");
        return false;
    }
    if (!Offers::IsMainMenu()) return false;

    const OfferMainMenuButtonsController* buttons = OfferMainMenuButtonsController::Instance;
    // An automatic popup takes its menu button's rect, or null when there is no button controller,
    // and a direct one clears it. A manual one keeps whatever was set before.
    if (source == Source::AutoMainMenu)
        OfferIapContext::SetOpenSourceRect(buttons ? buttons->TryGetSpawnRectForKind(kind) : nullptr);
    if (source == Source::DirectCanvasFallback) OfferIapContext::ClearOpenSourceRect();

    // Must come before IsOnOffer, which through IsRunning asks for the campaign's state.
    OfferPopupScheduler::EnsureScheduledCampaigns(config);
    // An endless purchase that is still pending may bring its panel back although the offer no
    // longer passes IsOnOffer, but never as an automatic popup. The general switch and the
    // blocking checks still apply.
    const bool resumesPurchase = kind == Kind::Endless && source != Source::AutoMainMenu &&
                                 IsEndlessPurchasePending() && EndlessOfferStateStore::Peek();
    if (!config->offersEnabled || !(resumesPurchase || IsOnOffer(kind, *config)) || IsBlocked(*config)) return false;

    const PanelId panel = OfferPopupsCanvasController::PanelOf(kind);
    canvas->Open(panel);
    // Opening can fail. Only a panel that is really open becomes the active offer and counts as an
    // impression.
    if (!canvas->IsPanelOpen(panel)) return false;
    _activeKind = kind;
    _activeShowSource = source;
    RaiseOfferShown(kind, source);
    return true;
}

const char* OfferPopupManager::KindToAnalyticsSlug(Kind kind) {
    constexpr const char* slugs[] = {"none", "buy_all", "po_bronze", "po_silver", "po_gold", "endless"};
    // FromCode turns an unknown value into None, which keeps the index between 0 and 5. The order
    // must follow the enum.
    return slugs[int(OfferPopupKindExtensions::FromCode(int(kind)))];
}

const char* OfferPopupManager::ShowSourceToSlug(Source source) {
    switch (source) {
        case Source::AutoMainMenu: return "auto_main_menu";
        case Source::ManualMainMenu: return "manual_main_menu";
        case Source::DirectCanvasFallback: return "direct_canvas_fallback";
        default: return "unknown";
    }
}

void OfferPopupManager::RaiseOfferShown(Kind kind, Source source) {
    if (kind == Kind::None) return;
    const std::string campaignId = OfferPopupStateStore::GetCampaignId(OfferPopupKindExtensions::ToCampaignTrack(kind));
    // The impression is registered even when there is no analytics instance. The flag tells the
    // scheduler whether the popup came by itself.
    OfferPopupScheduler::RegisterImpression(kind, source == Source::AutoMainMenu);
    // Takes the current shared config, not the one Show was given; without it the fixed slug
    // stands in for the offer id.
    const OfferPopupConfig* config = Offers::Config();
    if (PuzzleAnalytics::Instance)
        PuzzleAnalytics::Instance->TrackOfferShown(
            config ? config->GetOfferId(int(kind)) : KindToAnalyticsSlug(kind), campaignId, ShowSourceToSlug(source));
}

// ---- while it is open

void OfferPopupManager::OnFrame() {
    FollowStore();
    if (_activeKind == Kind::None) {
        // A level return still pending is tried again at half-second intervals, so a popup that
        // was blocked can appear once the way is free.
        if (OfferPopupScheduler::HasPendingLevelReturn() && Offers::IsDue(_nextRetryAt, RetrySeconds))
            OfferPopupScheduler::TryPresentOfferOnMainMenu();
    } else if (IsActiveOfferOver()) {
        // Without a canvas CloseActiveOfferFromExit would return at once and leave the offer
        // active, and this branch would run again on every frame.
        if (!canvas) return ForgetActiveOffer();
        CloseActiveOfferFromExit();
        // The closing loop goes through the offer codes only, so the purchase feedback needs its
        // own call.
        canvas->ClosePurchaseFeedback();
    }
}

// The order of the checks matters: an open purchase, or an endless offer without a known time,
// keeps the panel whatever the campaign says. Once the campaign has stopped, an ordinary offer is
// over at once. An endless one still waits for a pending purchase and, if its chain is complete,
// for the panel to finish presenting that.
bool OfferPopupManager::IsActiveOfferOver() {
    const bool isEndless = _activeKind == Kind::Endless;
    if (int64_t now; Offers::IsPurchaseOpen() || (isEndless && !OfferPopupTime::TryGetLiveOpsUnixNowSeconds(now)))
        return false;
    OfferPopupTime::EnsureServerSyncStarted();
    if (IsRunning(_activeKind)) return false;
    if (!isEndless) return true;
    if (IsEndlessPurchasePending()) return false;
    // No event, or one with steps left, has nothing to celebrate, so the panel may close now.
    if (const EndlessOfferEventState* event = EndlessOfferStateStore::Peek(); !event || !event->IsComplete())
        return true;
    if (endlessOfferPanel) return !endlessOfferPanel->IsPresentingCompletion();
    // The exchange sets the flag while reading it, so the error is logged once and not on every
    // frame. The answer then stays false, and a completed chain isn't closed from here.
    if (!std::exchange(_loggedMissingEndlessPanelReference, true))
        LogError("[OfferPopupManager] EndlessOfferPanel reference is required to defer completion auto-close.");
    return false;
}

void OfferPopupManager::ForgetActiveOffer() {
    _activeKind = Kind::None;
    _activeShowSource = Source::Unknown;
}

// Any offer's panel that is open goes, also one that was opened past the manager: its button must never be dead.
void OfferPopupManager::CloseActiveOfferFromExit() {
    if (!canvas) return;
    // The scheduler must hear of it before ForgetActiveOffer wipes the kind and the source. Offers
    // opened by hand skip this call, but not the skip gate.
    if (_activeShowSource == Source::AutoMainMenu)
        OfferPopupScheduler::OnAutoOfferPopupDismissedOrPurchased(_activeKind);
    OfferPopupScheduler::RegisterSkipGateAfterCloseOrPurchase();
    ForgetActiveOffer();
    for (int code = FirstOfferCode; code <= LastOfferCode; code++)
        if (const PanelId panel = OfferPopupsCanvasController::PanelOf(Kind(code)); canvas->IsPanelOpen(panel))
            canvas->Close(panel, &Offers::AskForBattlePassChain);
}

// ---- the store's answer

void OfferPopupManager::OnOfferStoreResult(const std::string& productId, bool isSuccess) {
    // Answers for other products, or without an attempt under way, are ignored, so purchases made
    // elsewhere don't disturb an offer.
    if (!OfferIapContext::HasPendingOfferAttempt() || productId != OfferIapContext::LastAttemptedOfferProductId())
        return;
    // From here OnFrame no longer watches the campaign, so its end can't close the feedback panel
    // opened below.
    ForgetActiveOffer();
    OfferIapContext::ClearAttempt();
    if (!isSuccess) OfferIapContext::ClearOpenSourceRect();
    if (canvas) isSuccess ? canvas->OpenPurchaseSuccess() : canvas->OpenPurchaseFail();
}

bool OfferPopupManager::TryShowEndlessPurchaseFailure() {
    if (!IsActiveAndEnabled() || !canvas || !canvas->IsActiveAndEnabled() || !canvas->IsPanelOpen(PanelId::Endless))
        return false;
    canvas->OpenPurchaseFail();
    // The endless offer is forgotten only when the failure panel is really open; otherwise it
    // stays active and OnFrame goes on watching it.
    if (!canvas->IsPanelOpen(PanelId::PurchaseFail)) return false;
    ForgetActiveOffer();
    return true;
}

void OfferPopupManager::NotifyAutoOfferFlowAfterPurchaseSuccessContinue() {
    if (_activeShowSource != Source::AutoMainMenu || _activeKind == Kind::None) return;
    OfferPopupScheduler::OnAutoOfferPopupDismissedOrPurchased(_activeKind);
    Offers::AskForBattlePassChain();
}

void OfferPopupBootstrapper::OnWake() {
    if (!applyOnAwake) return;
    const auto start = [](OfferCampaignTrack track, const std::string& id, int64_t end) {
        // An end of 0 or less starts nothing, so with the default values no campaign is set.
        if (end > 0) OfferPopupStateStore::SetCampaign(track, id, end);
    };
    if (!buyAllCampaignId.empty()) start(OfferCampaignTrack::BuyAll, buyAllCampaignId, buyAllEndUtcUnixSeconds);
    start(OfferCampaignTrack::PoLow, poLowCampaignId, poLowEndUtcUnixSeconds);
    start(OfferCampaignTrack::PoMid, poMidCampaignId, poMidEndUtcUnixSeconds);
    start(OfferCampaignTrack::PoHigh, poHighCampaignId, poHighEndUtcUnixSeconds);
    // Comes last so that the widgets refresh with the campaigns just set.
    for (OfferPopupHudWidget* widget : FindAll<OfferPopupHudWidget>(true)) widget->Refresh();
}
