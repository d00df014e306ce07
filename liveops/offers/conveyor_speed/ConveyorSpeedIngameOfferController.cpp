/*
 * Decides what a level shows of the faster belt, the speed button, the offer button or neither,
 * and runs the offer's panel, price and purchase. RefreshAll works all of it out anew from the
 * remote settings, the saved purchase and the tutorial block, so the handlers of a purchase, a
 * restore or an uncovered screen just call it. OnFrame polls the level's end, the look in use and
 * the screens that cover the canvas. OnEnable subscribes and OnDisable undoes that, along with the
 * flags set on the hud.
 */
#include "liveops/offers/conveyor_speed/ConveyorSpeedIngameOfferController.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/end_of_level/EndPanel.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/level/LevelBase.h"
#include "liveops/offers/conveyor_speed/ConveyorSpeedOfferProduct.h"

RECORD_TABLE(SpeedUpTutorialPhaseUi, FIELD(tutorialRoot), FIELD(mask), FIELD(hand), FIELD(handRestScale),
    FIELD(handPulseShrinkMultiplier), FIELD(handPulseHalfPeriod));
TYPE_TABLE(ConveyorSpeedOfferGate, Component);
TYPE_TABLE(ConveyorSpeedIngameOfferController, Component, FIELD(mechanicVisibilityRoot), FIELD(conveyorOfferButtonRoot),
    FIELD(conveyorSpeedUpButtonRoot), FIELD(conveyorOfferButton), FIELD(conveyorSpeedUpButton), FIELD(speedUpVisualOff),
    FIELD(speedUpVisualOn), FIELD(controlOfferPanelShell), FIELD(offerPanelRoot), FIELD(polishOfferPanelShell),
    FIELD(polishOfferPanelRoot), FIELD(offerPurchaseButton), FIELD(offerExitButton), FIELD(polishOfferPurchaseButton),
    FIELD(polishOfferExitButton), FIELD(offerPriceText), FIELD(polishOfferPriceText), FIELD(inputBlocker),
    FIELD(rootCanvasGroup), FIELD(speedTutorialStepOn), FIELD(speedTutorialStepOff),
    FIELD(afterFeatureTutorialDelaySeconds), FIELD(compassAfterFeatureTutorialDelaySeconds),
    FIELD(speedButtonAppearDuration), FIELD(speedButtonAppearEase));

using Controller = ConveyorSpeedIngameOfferController;
using Product = ConveyorSpeedOfferProduct;

// ---- who has what

bool Controller::IsMechanicEnabled() {
    // Stays false until both managers exist, so neither button shows before then.
    const InitializeManager* hub = InitializeManager::instance;
    return hub && GameManager::instance &&
           hub->remoteConveyor.IsConveyorSpeedOfferFeatureUnlocked(
               &hub->remoteConveyorOffer, GameManager::instance->level);
}

static bool IsOnSale() {
    // The hub needs no check of its own here: IsMechanicEnabled has already found it.
    return Controller::IsMechanicEnabled() && InitializeManager::instance->remoteConveyorOffer.isOfferActive;
}

// This and MayUseSpeedButton are never true together. An unlocked level without an active offer
// gives the speed button; with one it gives the offer until it is bought; a locked level gives
// neither.
bool Controller::CanShowOfferFlow() { return IsOnSale() && !Product::IsPurchased(); }
bool Controller::MayUseSpeedButton() { return IsMechanicEnabled() && !CanShowOfferFlow(); }

void ConveyorSpeedOfferGate::OnStart() {
    // Asked once. If a manager is still missing, the object stays as it is.
    if (InitializeManager::instance && GameManager::instance && !IsOnSale()) object->SetActive(false);
}

static bool IsSampleUiBlockingOfferCanvas() {
    const UIManager* ui = UIManager::instance;
    return ui && ((ui->endPanel && ui->endPanel->object->IsActive()) || UIManager::IsShopShown());
}

static void SyncOfferPopupGameplayBlock(bool isBlocked) {
    if (GamePanel* hud = UIManager::Hud()) hud->isConveyorSpeedOfferPopupOpen = isBlocked;
}

// ---- life

void Controller::OnWake() {
    // Read before the button is first shown or hidden, since SetSpeedButtonRootVisible scales it
    // to 0 and back to this value.
    _speedButtonRootDefaultScale = conveyorSpeedUpButtonRoot->LocalScale();
    conveyorOfferButton->onClick.Add(this, &Controller::OnOfferEntryClicked);
    conveyorSpeedUpButton->onClick.Add(this, &Controller::OnSpeedToggleClicked);
    // Both looks of the panel lead to the same handlers, so the purchase doesn't depend on which
    // one is shown.
    for (const Ref<Button>& buy : {offerPurchaseButton, polishOfferPurchaseButton})
        buy->onClick.Add(this, &Controller::OnPurchaseClicked);
    for (const Ref<Button>& exit : {offerExitButton, polishOfferExitButton})
        exit->onClick.Add(this, &Controller::OnOfferExitClicked);
    SyncOfferPanelShells();
}

void Controller::OnEnable() {
    Listen(true);
    CoRefreshOnceWhenDepsReady();
    RequestPriceRefresh();
}

void Controller::OnDisable() {
    Listen(false);
    CancelFeatureTutorialPostDelay();
    // The flags live on the hud, so they would go on blocking the board after this component is
    // off.
    SyncOfferPopupGameplayBlock(false);
    StopSpeedUpTutorialPresentation();
    // The button must not stay half grown: its root remains active, so SetSpeedButtonRootVisible
    // would return early next time and not grow it again.
    if (_speedButtonAppearTween) _speedButtonAppearTween->Kill(true);
}

void Controller::Listen(bool isListening) {
    const auto listen = [&](auto& event, auto method) {
        isListening ? event.Add(this, method) : event.Remove(this, method);
    };
    listen(*BusSystem::OnTutorialStart, &Controller::OnSampleFeatureTutorialStarted);
    listen(*BusSystem::OnTutorialDone, &Controller::OnSampleFeatureTutorialEnded);
    // Without a purchase service just the tutorial's two events are listened to.
    if (!IAPManager::Instance) return;
    listen(IAPManager::Instance->OnPurchaseResult, &Controller::OnIapResult);
    listen(IAPManager::Instance->OnPriceUpdated, &Controller::OnPriceUpdated);
    listen(IAPManager::Instance->OnEntitlementsChanged, &Controller::RefreshAll);  // restored, or delivered late
}

// Nothing is shown before the level stands: it may bring a tutorial.
Routine Controller::CoRefreshOnceWhenDepsReady() {
    co_await NextFrame();
    // Together with the frame above this waits 120 frames at most, then refreshes with whatever is
    // there.
    for (int frames = 1; frames < 120 && !(LevelBase::instance && InitializeManager::instance && GameManager::instance);
        frames++)
        co_await NextFrame();
    // Forced, because the remembered state starts as uncovered and an uncovered screen would
    // otherwise pass for no change.
    UpdateCanvasVisibilityForSampleUi(true);
}

void Controller::OnFrame() {
    SyncFinishSpeedLockState();
    // The active shell serves as the memory of the look last applied, so a change of group in the
    // middle of a level is noticed here.
    if (UIManager::IsRemotePolishGroupB() != polishOfferPanelShell->IsActiveSelf()) {
        SyncOfferPanelShells();
        RefreshAll();
    }
    UpdateCanvasVisibilityForSampleUi(false);
}

void Controller::SyncFinishSpeedLockState() {
    const bool isLocked = LevelBase::instance && LevelBase::instance->IsEndConveyorSpeedLocked();
    // Acts in the one frame in which the lock sets in. The new value is stored first, as
    // TryShowOrHideSpeedUpTutorial reads it to keep the hand away.
    if (std::exchange(_lastFinishSpeedLocked, isLocked) == isLocked || !isLocked) return;
    StopSpeedUpTutorialPresentation();
    RefreshConveyorOfferButtonsInteractable();
}

void Controller::UpdateCanvasVisibilityForSampleUi(bool force) {
    const bool isCovered = IsSampleUiBlockingOfferCanvas();
    // The exchange stands first so that a forced call stores the state as well.
    if (std::exchange(_lastSampleUiBlocksCanvas, isCovered) == isCovered && !force) return;
    rootCanvasGroup->alpha = isCovered ? 0 : 1;
    rootCanvasGroup->interactable = rootCanvasGroup->blocksTouches = !isCovered;
    // Closing also lifts the popup's block from the hud. When the screen is free again the buttons
    // come back, but the panel stays closed.
    if (isCovered) CloseOfferPanel();
    else RefreshAll();
}

// ---- the two buttons

void Controller::RefreshAll() {
    // The order matters: the roots are switched before the tutorial and the interactable state are
    // worked out, as both read whether a root is active.
    const bool isFree = !IsFeatureTutorialBlockActive(), showsOffer = isFree && CanShowOfferFlow();
    mechanicVisibilityRoot->SetActive(IsMechanicEnabled());
    conveyorOfferButtonRoot->SetActive(showsOffer);
    SetSpeedButtonRootVisible(isFree && MayUseSpeedButton());
    if (!showsOffer) CloseOfferPanel();
    UpdateSpeedButtonVisual();
    UpdatePriceLabel();
    TryShowOrHideSpeedUpTutorial();
    RefreshConveyorOfferButtonsInteractable();
}

void Controller::SetSpeedButtonRootVisible(bool isVisible) {
    Object* root = conveyorSpeedUpButtonRoot;
    // RefreshAll comes here often; without this return the button would grow from nothing each
    // time.
    if (root->IsActiveSelf() == isVisible) return;
    if (_speedButtonAppearTween) _speedButtonAppearTween->Kill();
    root->SetActive(isVisible);
    // Growing starts from 0, while a hidden root gets its full scale back.
    root->SetLocalScale(isVisible ? Vector3(0) : _speedButtonRootDefaultScale);
    if (!isVisible) return;
    const float seconds = std::max(speedButtonAppearDuration, 0.05f);
    _speedButtonAppearTween =
        &Tweens::Scale(root, _speedButtonRootDefaultScale, seconds).SetEase(speedButtonAppearEase).SetUnscaled();
}

void Controller::UpdateSpeedButtonVisual() {
    speedUpVisualOn->SetActive(Product::SpeedBoostOn());
    speedUpVisualOff->SetActive(!Product::SpeedBoostOn());
}

void Controller::RefreshConveyorOfferButtonsInteractable() {
    const bool isFree = !IsFeatureTutorialBlockActive();
    conveyorSpeedUpButton->interactable = isFree && conveyorSpeedUpButtonRoot->IsActive() && MayUseSpeedButton();
    conveyorOfferButton->interactable = isFree && conveyorOfferButtonRoot->IsActive() && CanShowOfferFlow();
}

void Controller::OnSpeedToggleClicked() {
    // Asked again at the press, since RefreshAll may not have run since the conditions changed.
    if (IsFeatureTutorialBlockActive() || !MayUseSpeedButton() || !LevelBase::instance) return;
    SoundManager::Play("Popup");
    const bool isFaster = !Product::SpeedBoostOn();
    LevelBase::instance->ApplyConveyorSpeedBoostFromUi(isFaster);
    {
        // The setters below each save by themselves, and a press that also completes a tutorial
        // step writes two values.
        SavesTogether saves;
        Product::SetSpeedBoostOn(isFaster);
        // The first press switches on and completes the first step; the next switches off and
        // completes the second. Switching off counts for nothing while the first step is open.
        if (isFaster) Product::SetSpeedUpTutorialOnPhaseDone(true);
        else if (Product::SpeedUpTutorialOnPhaseDone()) Product::SetSpeedUpTutorialOffPhaseDone(true);
    }
    UpdateSpeedButtonVisual();
    TryShowOrHideSpeedUpTutorial();
    RefreshConveyorOfferButtonsInteractable();
}

// ---- the offer

Object* Controller::GetActiveOfferPanelRoot() const {
    return UIManager::IsRemotePolishGroupB() ? polishOfferPanelRoot : offerPanelRoot;
}
bool Controller::IsAnyOfferPanelOpen() const {
    // Both looks are asked, because the group may have changed since the panel was opened.
    return offerPanelRoot->IsActiveSelf() || polishOfferPanelRoot->IsActiveSelf();
}

void Controller::SyncOfferPanelShells() {
    // Closed before the shells swap, or the blocker and the hud's flag would outlast a panel that
    // is no longer seen.
    CloseOfferPanel();
    controlOfferPanelShell->SetActive(!UIManager::IsRemotePolishGroupB());
    polishOfferPanelShell->SetActive(UIManager::IsRemotePolishGroupB());
}

void Controller::OnOfferEntryClicked() {
    // An open panel ends it here, so a second press isn't tracked as another showing.
    if (IsFeatureTutorialBlockActive() || !CanShowOfferFlow() || IsAnyOfferPanelOpen()) return;
    SoundManager::Play("Popup");
    UiMoves::PopIn(GetActiveOfferPanelRoot());
    inputBlocker->SetActive(true);
    RequestPriceRefresh();
    if (PuzzleAnalytics::Instance)
        PuzzleAnalytics::Instance->TrackOfferShown(OfferShownKind, "", OfferShownPresentationSource);
    SyncOfferPopupGameplayBlock(true);
    // Comes after the panel is up, because an open panel is what makes the hand step back.
    TryShowOrHideSpeedUpTutorial();
}

void Controller::CloseOfferPanel() {
    // May run with nothing open, as RefreshAll does it whenever no offer is due. The panels go
    // first, since the tutorial check below asks whether one is open.
    for (const Ref<Object>& part : {offerPanelRoot, polishOfferPanelRoot, inputBlocker}) part->SetActive(false);
    SyncOfferPopupGameplayBlock(false);
    TryShowOrHideSpeedUpTutorial();
}

void Controller::OnPurchaseClicked() {
    // A replay must not start a purchase.
    if (GameManager::IsQaReplay()) return;
    if (IAPManager::Instance && IAPManager::Instance->IsInitialized()) {
        SoundManager::Play("Popup");
        IAPManager::Instance->BuyProduct(Product::ProductId);
    } else if (UIManager::instance) UIManager::instance->ShowIAPError(IAPManager::PurchaseFailedText);
}

void Controller::OnIapResult(bool isSuccess) {
    // The result doesn't name its product, so the saved purchase decides. After a failure the
    // panel stays open for another try.
    if (isSuccess && Product::IsPurchased()) RefreshAll();  // which closes the panel
}

void Controller::UpdatePriceLabel() {
    // The fixed price stands in just where there is no purchase service at all; a service without
    // a price yet gives the dots.
    std::string price =
        IAPManager::Instance ? IAPManager::Instance->GetProductPriceString(Product::ProductId) : "$9.99";
    if (price.empty() || price == IAPManager::NoPriceText) price = "…";         // as on the menu's offers
    offerPriceText->SetText(price);
    polishOfferPriceText->SetText(price);
}

void Controller::OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo&) {
    if (productId == Product::ProductId) UpdatePriceLabel();
}

void Controller::RequestPriceRefresh() {
    // Ends the former wait, so that opening the panel soon after OnEnable doesn't leave two
    // running.
    _priceCo.Stop();
    _priceCo = CoPriceRefresh();
}

Routine Controller::CoPriceRefresh() {
    co_await NextFrame();
    // Waits up to 30 * 0.25 = 7.5 seconds for the store, in unscaled time so that a stopped game
    // clock doesn't hold it up. A price that comes later arrives through OnPriceUpdated.
    for (int waits = 0; waits < 30 && IAPManager::Instance && !IAPManager::Instance->IsInitialized(); waits++)
        co_await UnscaledSeconds(0.25);
    if (IAPManager::Instance) IAPManager::Instance->UpdateProductPrice(Product::ProductId);
    UpdatePriceLabel();
}
