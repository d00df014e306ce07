/*
 * Keeps an offer's button in the main menu in step with its campaign, and opens the offer on a
 * tap. The controller hands in kind and visibility; that and events from stores, purchases and
 * language lead to FullRefresh or to a new timer text. FullRefresh works out how the button should
 * rest and gets there through Settle, Enter or Exit. All three change the phase through
 * ChangePhase, which stops the previous move and tells the row when an exit begins or ends.
 */
#include "liveops/offers/ui/OfferMainMenuButton.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/DateTime.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferIapContext.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferPopupManager.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include "liveops/offers/ui/OfferMainMenuButtonsController.h"
#include "liveops/offers/ui/OfferPopupsCanvasController.h"

TYPE_TABLE(OfferMainMenuButton, Component, FIELD(button), FIELD(timerText), FIELD(fallbackTimerText),
    FIELD(visibilityRoot), OPTIONAL_FIELD(completedVisual), FIELD(activeOfferAccent), FIELD(honorRemoteOffersEnabled),
    FIELD(honorMinPlayerLevel), FIELD(afterPurchaseBehavior), FIELD(passPointerThroughChildDecorations),
    FIELD(minTargetGraphicAlphaForTint), FIELD(playPressScaleFeedback), FIELD(pressScaleTo), FIELD(pressScaleDuration),
    FIELD(blockClickWhenOfferCanvasBusy), FIELD(timerTextRefreshSeconds), FIELD(useShowHideAnimation),
    FIELD(entranceFromScale), FIELD(entranceDuration), FIELD(entranceEase), FIELD(exitToScale), FIELD(exitDuration),
    FIELD(exitEase), FIELD(autoPopupDelayAfterEntrance), FIELD(disableClicksWhileAnimating));

using Row = OfferMainMenuButtonsController;
using Campaigns = OfferPopupStateStore;

static void RefreshRow() {
    if (Row::Instance) Row::Instance->Refresh();
}

// Also before it wakes: a button that is switched off hears from its controller all the same.
void OfferMainMenuButton::FindParts() {
    // The canvas group is found last, so having it means that the other parts have been looked up
    // too and repeated calls cost nothing. What the template sets wins; the search only fills
    // gaps.
    if (_visibilityCanvasGroup) return;
    if (!button) button = object->GetInChildren<Button>(true);
    if (!visibilityRoot) visibilityRoot = object;
    _visibilityCanvasGroup = visibilityRoot->Get<CanvasGroup>();
    if (!_visibilityCanvasGroup) _visibilityCanvasGroup = visibilityRoot->AddComponent<CanvasGroup>();
}

void OfferMainMenuButton::OnWake() {
    FindParts();
    ExtraSlotIconOverrideUtility::TryReplaceImagesInHierarchy(object);
    if (!button) return;
    button->onClick.Add(this, &OfferMainMenuButton::OnButtonClicked);
    // Only raises the opacity: with a minimum of 0.5, 0.2 becomes 0.5 and 0.8 stays.
    if (auto* own = button->Get<Image>()) own->SetAlpha(std::max(own->Alpha(), minTargetGraphicAlphaForTint));
    if (!passPointerThroughChildDecorations) return;
    // Pictures and labels inside the button stop taking touches, so a finger on them reaches the
    // button. Its own graphics are left out, or nothing would be there to press.
    for (Graphic* graphic : button->object->GetAllInChildren<Graphic>(true))
        if (graphic->object != button->object) graphic->takesTouches = false;
}

void OfferMainMenuButton::OnEnable() {
    // Listening stops while the button is off, so the refresh below catches up on what changed
    // meanwhile.
    Listen(true);
    Offers::ApplyFont(timerText);
    FullRefresh();
}

void OfferMainMenuButton::OnDisable() {
    Listen(false);
    // A move cut off here can't reach its end, so a button caught entering or leaving counts as
    // hidden, and the next refresh starts afresh. If it was leaving, ChangePhase also reports that
    // exit as ended.
    ChangePhase(phase == Phase::Shown ? Phase::Shown : Phase::Hidden);
}

// One list serves both directions, so whatever is added here is also removed.
void OfferMainMenuButton::Listen(bool isOn) {
    Offers::Listen(isOn, *Campaigns::OnStateChanged, this, &OfferMainMenuButton::FullRefresh);
    Offers::Listen(isOn, *EndlessOfferStateStore::Changed, this, &OfferMainMenuButton::FullRefresh);
    Offers::Listen(isOn, *BusSystem::OnLocalizationChange, this, &OfferMainMenuButton::OnLocalizationChange);
    if (IAPManager::Instance)
        Offers::Listen(isOn, IAPManager::Instance->OnPurchaseResult, this, &OfferMainMenuButton::OnPurchaseResult);
}

void OfferMainMenuButton::OnPurchaseResult(bool isSuccess) {
    if (isSuccess) FullRefresh();
}

void OfferMainMenuButton::OnLocalizationChange(std::string) {
    Offers::ApplyFont(timerText);
    UpdateTimerOnly();
}

// ---- whether it is there

void OfferMainMenuButton::ApplyControllerState(bool isVisible, bool isInteractable, OfferPopupKind kind) {
    _controllerVisible = isVisible;
    _controllerInteractable = isInteractable;
    _controllerKind = kind;
    // The last reading belonged to the previous kind. Without the reset, going from 5 seconds left
    // to a kind with 0 would look to OnFrame like a campaign that has just run out.
    _lastRemainingSecForCampaignExpiry = -1;
    FullRefresh();
}

const OfferPopupConfig* OfferMainMenuButton::ConfigIfOffersAreOn() const {
    const OfferPopupConfig* config = Offers::Config();
    // Null stands for offers being off, and visibility, timer and taps all ask here. With
    // honorRemoteOffersEnabled off, a config is enough, whatever its own switch says.
    return config && (config->offersEnabled || !honorRemoteOffersEnabled) ? config : nullptr;
}

bool OfferMainMenuButton::ShouldBeShown() const {
    const OfferPopupConfig* config = ConfigIfOffersAreOn();
    const int code = int(_controllerKind);
    // The controller's visibility is read without asking whether it was set, because FullRefresh
    // returns before calling here if it wasn't.
    if (!config || !*_controllerVisible || _controllerKind == OfferPopupKind::None) return false;
    // Without a game manager the level is unknown and counts as too low.
    if (honorMinPlayerLevel && (!GameManager::instance || GameManager::PlayerLevel() < config->GetUnlockLevel(code)))
        return false;
    return config->IsOfferEnabled(code) && Campaigns::IsCampaignActive(Track());
}

void OfferMainMenuButton::FullRefresh() {
    UpdateTimerOnly();
    // The timer is kept up to date from the start, but before the controller's first word there is
    // nothing to decide about visibility.
    if (!_controllerVisible) return;
    FindParts();
    using enum AfterPurchaseBehavior;
    const bool staysWhenBought =
        OfferPopupKindExtensions::MainMenuSlotKeepsRowWhileCampaignActiveAfterFullPurchase(_controllerKind);
    // A fully bought track counts as exhausted, except for kinds that keep their place in the row
    // while the campaign runs.
    const bool isExhausted =
        Campaigns::IsTrackFullyPurchased(Track()) && !(staysWhenBought && Campaigns::IsCampaignActive(Track()));
    const bool isShown = ShouldBeShown() && !(isExhausted && afterPurchaseBehavior == HideEntireButton);
    _pressableAtRest = isShown && _controllerInteractable && afterPurchaseBehavior != HideEntireButton &&
                       (afterPurchaseBehavior == None || !isExhausted);
    Offers::SetActive(completedVisual, isExhausted && afterPurchaseBehavior == ShowCompletedVisualAndDisable);

    // The phase alone isn't enough: OnDisable keeps Shown, so the root itself must be switched on
    // as well.
    const bool wasShown = phase == Phase::Shown && visibilityRoot->IsActiveSelf();
    // A button already in place only updates whether it can be pressed, so repeated refreshes
    // don't replay the entrance. A move already heading the right way matches no branch and runs
    // on. A leaving button that is wanted again turns round with Enter, while one that is still
    // entering and no longer wanted is hidden at once.
    if (isShown && wasShown) SetPressable(_pressableAtRest);
    else if (!useShowHideAnimation || !RectTransform::Of(visibilityRoot)) Settle(isShown);
    else if (isShown && (phase == Phase::Hidden || phase == Phase::Exiting)) Enter();
    else if (!isShown && wasShown) Exit();
    else if (!isShown && phase != Phase::Exiting) Settle(false);
}

// Ends what moves, and keeps the controller's count of leaving buttons true.
void OfferMainMenuButton::ChangePhase(Phase next) {
    // Scale and opacity are moved on two targets, so both are stopped. A leftover exit would
    // otherwise end in Settle(false) and switch the button off under a new entrance.
    if (visibilityRoot) Tweens::Kill(visibilityRoot);
    if (_visibilityCanvasGroup) Tweens::Kill(_visibilityCanvasGroup);
    // The new phase is stored before the row hears of it, so a row that looks back at this button
    // finds the current one.
    const Phase before = std::exchange(phase, next);
    if (!Row::Instance) return;
    if (before == Phase::Exiting) Row::Instance->NotifyOfferRowExitEnded();
    if (next == Phase::Exiting) Row::Instance->NotifyOfferRowExitBegan();
}

void OfferMainMenuButton::SetPressable(bool isPressable) {
    if (button) button->interactable = isPressable;
}

void OfferMainMenuButton::Settle(bool isShown) {
    // The phase comes first and switching the root comes last. The root can be this very object,
    // and if OnDisable or OnEnable then runs, it finds the final phase and look.
    ChangePhase(isShown ? Phase::Shown : Phase::Hidden);
    _visibilityCanvasGroup->alpha = isShown ? 1 : 0;
    visibilityRoot->SetLocalScale(1);
    SetPressable(_pressableAtRest);
    Offers::SetActive(activeOfferAccent, isShown);
    visibilityRoot->SetActive(isShown);
}

void OfferMainMenuButton::Enter() {
    // Set before the root is switched on: should that lead to OnEnable, its FullRefresh finds
    // Entering and leaves the move alone.
    ChangePhase(Phase::Entering);
    visibilityRoot->SetActive(true);
    SetPressable(!disableClicksWhileAnimating && _pressableAtRest);
    // The start scale is kept between 0.01 and 2, so a template value of 0 still begins with a
    // tiny button.
    visibilityRoot->SetLocalScale(Clamp(entranceFromScale, 0.01f, 2.0f));
    _visibilityCanvasGroup->alpha = 0;
    UiMoves::Fade(_visibilityCanvasGroup, 1, entranceDuration).SetEase(Ease::Linear).SetUnscaled();
    // Fade and scaling last equally long, and only the scaling carries the end, so Settle runs
    // once. It also applies the pressable state, which may have changed during the move.
    Tweens::Scale(visibilityRoot, 1, entranceDuration).SetEase(entranceEase).SetUnscaled().OnComplete([this] {
        Settle(true);
    });
}

void OfferMainMenuButton::Exit() {
    ChangePhase(Phase::Exiting);
    // A leaving button takes no taps, whatever disableClicksWhileAnimating says.
    SetPressable(false);
    Offers::SetActive(activeOfferAccent, false);
    UiMoves::Fade(_visibilityCanvasGroup, 0, exitDuration).SetEase(exitEase).SetUnscaled();
    // The target stays between 0.1 and 1, so a button never grows on its way out. Settle then puts
    // the scale back to 1 for the next showing.
    Tweens::Scale(visibilityRoot, Clamp(exitToScale, 0.1f, 1.0f), exitDuration)
        .SetEase(exitEase)
        .SetUnscaled()
        .OnComplete([this] { Settle(false); });
}

float OfferMainMenuButton::GetRevealAutoPopupWaitSeconds() const {
    // Negative times count as zero. An entrance of 0.4 and a delay of 0.2 give 0.6 seconds, or 0.2
    // without the animation.
    return (useShowHideAnimation ? std::max(0.0f, entranceDuration) : 0) + std::max(0.0f, autoPopupDelayAfterEntrance);
}

// ---- its timer

void OfferMainMenuButton::UpdateTimerOnly() {
    if (!timerText) return;
    // Without a kind, or with offers off, the fallback text is shown.
    const bool hasTime = _controllerKind != OfferPopupKind::None && ConfigIfOffersAreOn();
    timerText->SetText(hasTime ? Offers::RemainingText(Track(), fallbackTimerText) : fallbackTimerText);
}

void OfferMainMenuButton::OnFrame() {
    if (_controllerKind == OfferPopupKind::None) return;
    const int64_t remaining = Campaigns::GetRemainingSeconds(Track());
    // The exchange stores the new reading and returns the old one, so the row is refreshed only on
    // the frame where the time runs out: 1 to 0 does it, 0 to 0 and the initial -1 to 0 don't.
    if (std::exchange(_lastRemainingSecForCampaignExpiry, remaining) > 0 && remaining == 0) RefreshRow();
    if (Offers::IsDue(_nextTimerTextAt, timerTextRefreshSeconds)) UpdateTimerOnly();
}

// ---- a tap

void OfferMainMenuButton::PlayPress() {
    // Only at rest, because the press uses the same scale as Enter and Exit and would stop the
    // tween whose end settles the button.
    if (!playPressScaleFeedback || phase != Phase::Shown) return;
    Tweens::Kill(visibilityRoot);
    // A second quick tap begins from the full size, not from wherever the first was stopped.
    visibilityRoot->SetLocalScale(1);
    // The way back is a little quicker: 0.1 seconds in, 0.085 out. The root is set as target so
    // that ChangePhase can stop the sequence with the other moves.
    Tweens::NewSequence()
        .Append(Tweens::Scale(visibilityRoot, pressScaleTo, pressScaleDuration))
        .Append(Tweens::Scale(visibilityRoot, 1, 0.85f * pressScaleDuration))
        .SetUnscaled()
        .SetTarget(visibilityRoot);
}

bool OfferMainMenuButton::MayOpen(OfferPopupKind kind, const OfferPopupConfig& config) const {
    const OfferPopupsCanvasController* canvas = OfferPopupsCanvasController::Instance;
    // A missing canvas counts as not busy.
    return OfferPopupManager::IsOnOffer(kind, config) && !OfferPopupManager::IsBlocked(config) &&
           !(blockClickWhenOfferCanvasBusy && canvas && canvas->IsAnyPanelOpen());
}

void OfferMainMenuButton::OnButtonClicked() {
    OfferPopupTime::EnsureServerSyncStarted();
    // The press is shown before the checks, so the button answers the finger even if nothing
    // opens.
    PlayPress();
    const OfferPopupConfig* config = ConfigIfOffersAreOn();
    if (!Offers::IsMainMenu() || !config) return;
    OfferPopupKind kind = _controllerKind;
    // A button that got no kind from the controller falls back to the offer that the config names
    // for the current offer time.
    if (kind == OfferPopupKind::None)
        kind = OfferPopupKindExtensions::FromCode(config->GetOfferCodeForDate(OfferPopupTime::OfferUtcNow()));
    if (kind == OfferPopupKind::None)
        return LogWarning(
            "[OfferMainMenuButton] Tıklandı ama requestedKind None (controller ve remote code kontrol edilmeli).");
    if (const IAPManager* store = IAPManager::Instance; store && store->RefuseWhileBusy()) return;
    if (Offers::IsPurchaseOpen()) return IAPManager::TellPaymentPending();
    if (!MayOpen(kind, *config)) return;

    // Set before the popup is shown, so the place it was opened from is known by then. Opening
    // directly on the canvas clears it again.
    OfferIapContext::SetOpenSourceRect(RectTransform::Of(visibilityRoot));
    if (OfferPopupManager::Instance)
        OfferPopupManager::Instance->Show(kind, config, OfferPopupShowSource::ManualMainMenu);
    else if (!OpenDirectlyOnCanvas(kind)) return;
    // Reached only if the manager was asked to show the offer or the canvas really opened it.
    FullRefresh();
    RefreshRow();
}

bool OfferMainMenuButton::OpenDirectlyOnCanvas(OfferPopupKind kind) {
    OfferPopupsCanvasController* canvas = OfferPopupsCanvasController::Find();
    if (!canvas) {
        LogWarning(
            "[OfferMainMenuButton] Tıklandı ama ne OfferPopupManager ne de OfferPopupsCanvasController bulundu.");
        return false;
    }
    OfferIapContext::ClearOpenSourceRect();
    canvas->Open(canvas->PanelOf(kind));
    // Only a panel that is open afterwards is reported as shown; otherwise the caller skips its
    // refresh.
    if (!canvas->IsPanelOpen(canvas->PanelOf(kind))) return false;
    OfferPopupManager::RaiseOfferShown(kind, OfferPopupShowSource::DirectCanvasFallback);
    LogWarning("[OfferMainMenuButton] OfferPopupManager null; popup doğrudan canvas üzerinden açıldı.");
    return true;
}
