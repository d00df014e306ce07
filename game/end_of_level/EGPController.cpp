/*
 * Keeps the popups after a lost level to one at a time, over a dim that they share. OpenPopup
 * looks a view up by its id, hides all others at once and lets the view fade in by itself;
 * FadeOutPopups takes card and dim away together when the level goes on. Whether a popup is open
 * is read from its active object, and whether it is closing from its canvas group, so no separate
 * state has to be kept in step. The purchase lock works on the root canvas group and counts its
 * holders, apart from the flags of the single cards.
 */
#include "game/end_of_level/EGPController.h"
#include "app/services/ads/InterstitialFailsafeRunner.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/UiMoves.h"
#include "game/end_of_level/EGPDebug.h"
#include "game/end_of_level/EndPanel.h"
#include "game/end_of_level/popups/EGPCoinBuyPopup.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/lives/LifePanelInGame.h"
#include "sdk/PlatformUtils.h"
#include <algorithm>

RECORD_TABLE(EGPPopupBinding, FIELD(id), FIELD(view));
TYPE_TABLE(EGPPopupView, Component, FIELD(canvasGroup), FIELD(fadeDuration), FIELD(useAndroidOpenDelay),
    FIELD(androidOpenDelaySeconds));
// The names in this table are what the scene file and the bound buttons go by. A field or handler
// renamed in the class has to be renamed there too.
TYPE_TABLE(EGPController, Component, FIELD(popups), OPTIONAL_FIELD(oldPopups), OPTIONAL_FIELD(newPopups),
    OPTIONAL_FIELD(oldPopupsParent), OPTIONAL_FIELD(newPopupsParent), FIELD(endPanel), FIELD(lifePanelInGame),
    FIELD(egpInputRootCanvasGroup), FIELD(coinCounter), FIELD(lastChanceIapFlowLogVerbose),
    FIELD(egpLastChanceProductIdFallback), FIELD(happyHourProductIdEgp), METHOD(OnAddSpaceFromOutOfSpaceAddSlotPrompt),
    METHOD(OnCloseOutOfSpaceAddSlotPrompt), METHOD(OnAddSpaceFromFreeSpaceOffer),
    METHOD(OnCloseOutOfSpaceFreeSpaceOffer), METHOD(OnAddSpaceFromLastLife), METHOD(OnCloseOutOfSpaceLastLife),
    METHOD(OnContinueRemoveBlockersFromBlockerFail), METHOD(OnGiveUpFromBlockerFail), METHOD(OnTryAgainLevelFailed),
    METHOD(OnCloseLevelFailedToMainMenu), METHOD(OnCloseLevelFailedZeroHealthToMainMenu),
    METHOD(OnRewardedLevelFailedZeroHealth), METHOD(OnRefillLevelFailedZeroHealth),
    METHOD(OnHappyHourPurchaseFromZeroHealth), METHOD(OnCloseLevelFailedGlimraJourneyToMainMenu),
    METHOD(OnCoinBuyClosed), METHOD(OnCoinBuyPurchaseCompleted));

// ---- a popup's view

void EGPPopupView::Open() {
    // The card takes taps from the start of its fade, also during the Android delay. It also
    // undoes the mark that IsClosing reads.
    SetInteractive(true);
    object->SetActive(true);
    const bool waits = useAndroidOpenDelay && PlatformUtils::Platform() == RuntimePlatform::Android;
    StartFade(1, false, waits ? androidOpenDelaySeconds : 0);
}

// Taps stop at once, while the object stays active until the fade ends and its callback switches
// it off.
void EGPPopupView::Close() {
    SetInteractive(false);
    StartFade(0, true, 0);
}

// The interactable flag doubles as the mark of closing. Turning it off on a card for another
// reason would make the popup look as if it were going away; a purchase therefore locks the root
// group instead.
bool EGPPopupView::IsClosing() const { return !canvasGroup->interactable; }

void EGPPopupView::ForceHide() {
    // A fade still running would go on changing the alpha of a card that is meant to be hidden.
    Tweens::Kill(canvasGroup);
    canvasGroup->alpha = 0;
    SetInteractive(false);
    object->SetActive(false);
}

void EGPPopupView::SetInteractive(bool isInteractive) {
    canvasGroup->interactable = canvasGroup->blocksTouches = isInteractive;
}

void EGPPopupView::StartFade(float targetAlpha, bool deactivateOnEnd, float startDelay) {
    // One fade per card: without this, opening a popup that is still fading out would leave two
    // fades pulling at the same alpha, and the older one would switch the object off at its end.
    Tweens::Kill(canvasGroup);
    Tween& fade = UiMoves::Fade(canvasGroup, targetAlpha, std::max(fadeDuration, 0.0f));
    fade.SetEase(Ease::Linear).SetDelay(startDelay).SetUnscaled();
    if (deactivateOnEnd) fade.OnComplete([this] { object->SetActive(false); });
    // With neither duration nor delay the end state is reached before the call returns, so Close
    // leaves an inactive object behind. A duration of 0 with a delay of 0.3 still waits its 0.3
    // seconds.
    if (fadeDuration <= 0 && startDelay <= 0) fade.Complete();
}

// ---- the controller's life

PerRun<Ref<EGPController>> EGPController::Instance;

// Also answers before OnWake has set Instance: first from the parents of the asking component,
// then from the whole scene. What is found is returned but not stored.
EGPController* EGPController::GetOrFind(const Component* context) {
    if (Instance) return Instance;
    EGPController* above = context ? context->object->GetInParents<EGPController>(true) : nullptr;
    return above ? above : FindFirst<EGPController>(true);
}

void EGPController::OnWake() {
    // A second controller removes itself and leaves the first in place; OnDestroy compares before
    // it clears, so the duplicate does not wipe Instance on its way out.
    if (Instance && Instance != this) return object->Destroy();
    Instance = this;
    CloseAllPopups();
}

void EGPController::OnEnable() {
    ApplyVariantVisibility();
    ApplyEgpIapDebugSettings();
}

// The ad's callback holds a bare this and would restart the level through a controller that is no
// longer in play.
void EGPController::OnDisable() { InterstitialFailsafeRunner::Abandon(retryAfterAd); }

void EGPController::OnDestroy() {
    if (Instance == this) Instance = nullptr;
}

EndPanel* EGPController::ResolveEndPanel() {
    // Looked up only when needed, since UIManager may not be there yet when this component wakes.
    // The result can still be null, and callers have to test it.
    if (!endPanel && UIManager::instance) endPanel = UIManager::instance->endPanel;
    return endPanel;
}

LifePanelInGame* EGPController::ResolveLifePanelInGame() {
    if (!lifePanelInGame) lifePanelInGame = FindFirst<LifePanelInGame>(true);
    return lifePanelInGame;
}

// ---- one popup at a time

const std::vector<EGPPopupBinding>& EGPController::ActiveList() const {
    const auto& own = UIManager::IsRemotePolishGroupB() ? newPopups : oldPopups;
    return own.empty() ? popups : own;
}

void EGPController::ApplyVariantVisibility() {
    if (oldPopupsParent) oldPopupsParent->SetActive(!UIManager::IsRemotePolishGroupB());
    if (newPopupsParent) newPopupsParent->SetActive(UIManager::IsRemotePolishGroupB());
}

bool EGPController::IsAnyPopupOpen() {
    return Instance && std::ranges::any_of(Instance->ActiveList(),
                           [](const EGPPopupBinding& popup) { return popup.view && popup.view->object->IsActive(); });
}

EGPPopupView* EGPController::GetPopupView(EGPPopupId id) const {
    // The active variant comes first, then the shared list, then both variants, so a popup that
    // one variant lacks is still found in another. A binding without a view is passed over and the
    // search goes on in the next list.
    for (const auto* list : {&ActiveList(), &popups, &oldPopups, &newPopups})
        if (const auto found = std::ranges::find(*list, id, &EGPPopupBinding::id); found != list->end() && found->view)
            return found->view;
    return nullptr;
}

static void WarnOfMissing(EGPPopupId id) { LogWarning("[EGPController] Popup bulunamadı: {0}", EnumName(id)); }

void EGPController::OpenPopup(EGPPopupId id) {
    ApplyVariantVisibility();
    EGPPopupView* view = GetPopupView(id);
    if (!view) return WarnOfMissing(id);
    if (egpInputRootCanvasGroup) {              // the first of a chain brings the dim
        Tweens::Kill(egpInputRootCanvasGroup);
        // Has to be asked before CloseAllPopups, which would make the answer no each time. The dim
        // would then start from 0 at every step of the chain and flicker; this way only the first
        // popup fades it in.
        if (!IsAnyPopupOpen()) egpInputRootCanvasGroup->alpha = 0;
        UiMoves::Fade(egpInputRootCanvasGroup, 1, view->fadeDuration).SetUnscaled();
    }
    // Hides the wanted view as well, so that it starts its fade from alpha 0 even when it was
    // already open.
    CloseAllPopups();
    // Comes after CloseAllPopups, which switches the coins off. The two popups named here show no
    // coins; the others do.
    coinCounter->SetActive(id != EGPPopupId::LevelFailedPopup && id != EGPPopupId::LevelFailedGlimraJourney);
    view->Open();
}

void EGPController::ClosePopup(EGPPopupId id) {
    EGPPopupView* view = GetPopupView(id);
    if (!view) return WarnOfMissing(id);
    // Closing a popup that is not showing must not take the coins away from the one that is. The
    // dim stays as it is, unlike in FadeOutPopups.
    if (view->object->IsActive()) coinCounter->SetActive(false);
    view->Close();
}

void EGPController::CloseAllPopups() {
    // Goes through all three lists, whichever variant is active, because GetPopupView may have
    // opened a view from any of them.
    for (const auto* list : {&popups, &oldPopups, &newPopups})
        for (const EGPPopupBinding& popup : *list)
            if (popup.view) popup.view->ForceHide();
    coinCounter->SetActive(false);
}

void EGPController::FadeOutPopups() {
    coinCounter->SetActive(false);
    for (const EGPPopupBinding& popup : ActiveList()) {
        if (!popup.view || !popup.view->object->IsActive()) continue;
        popup.view->Close();
        if (!egpInputRootCanvasGroup) continue;
        Tweens::Kill(egpInputRootCanvasGroup);
        // The dim takes the duration of the card, so both are gone at the same time.
        UiMoves::Fade(egpInputRootCanvasGroup, 0, popup.view->fadeDuration).SetUnscaled();
    }
}

EGPCoinBuyPopup* EGPController::ResolveCoinBuyPopupForActiveVariant() const {
    const EGPPopupView* view = GetPopupView(EGPPopupId::CoinBuyPopup);
    return view ? view->Get<EGPCoinBuyPopup>() : nullptr;
}

void EGPController::OpenCoinBuyPopup(EGPPopupId source) {
    SoundManager::Play("Popup");
    // Remembered for the close and purchase-completed handlers, which both open this popup again.
    _lastCoinSpendSource = source;
    OpenPopup(EGPPopupId::CoinBuyPopup);
    if (EGPCoinBuyPopup* popup = ResolveCoinBuyPopupForActiveVariant()) popup->OpenForSource(source);
}

// ---- the lock during purchases

void EGPController::BeginEgpPurchaseInputLock() {
    // Only the first holder locks and only the last one unlocks: after two begins the depth is 2,
    // one end leaves 1 and the popups stay locked, the second brings 0 and frees them.
    if (++_egpPurchaseInputLockDepth == 1) ApplyEgpPurchaseInputLocked(true);
}

void EGPController::EndEgpPurchaseInputLock() {
    // An end without a begin is ignored. If the depth could fall to -1, the next begin would only
    // reach 0 and the lock would not be applied.
    if (_egpPurchaseInputLockDepth > 0 && --_egpPurchaseInputLockDepth == 0) ApplyEgpPurchaseInputLocked(false);
}

Routine EGPController::EndEgpPurchaseInputLockNextFrame() {
    co_await NextFrame();
    EndEgpPurchaseInputLock();
}

// Locked or not, no tap gets through to the board.
void EGPController::ApplyEgpPurchaseInputLocked(bool locked) {
    if (egpInputRootCanvasGroup) {
        // Turning off interactable stops the buttons below the root, while blocksTouches stays on
        // to catch the taps.
        egpInputRootCanvasGroup->interactable = !locked;
        egpInputRootCanvasGroup->blocksTouches = true;
    } else if (locked && !std::exchange(_warnedMissingEgpInputRoot, true))
        LogWarning(
            "[EGPController] egpInputRootCanvasGroup is missing: the popups stay open to taps during a purchase.");
}

// ---- for testers

void EGPController::ApplyEgpIapDebugSettings() {
    // One setting drives both the purchase log and the trace. It is read on enable, so a change
    // made later takes effect only when this is called again.
    EgpLastChanceIapLog::SetSessionEnabledForEgpController(lastChanceIapFlowLogVerbose);
    EGPDebugTrace::Enabled = lastChanceIapFlowLogVerbose;
}

std::string EGPController::GetDebugStateLine() const {
    const auto word = [](bool isSo) { return isSo ? "True" : "False"; };
    return Format("EGP endPanel={0} lifePanelInGame={1} offerInProgress={2} inputLock={3} lastChancePid={4}",
        word(bool(endPanel)), word(bool(lifePanelInGame)), word(offerPurchase.IsWaiting()), _egpPurchaseInputLockDepth,
        _lastEgpLastChanceProductId.empty() ? "-" : _lastEgpLastChanceProductId);
}

void EGPController::QaResetFailFlowForTesting() {
    // Clears only what UIManager remembers of the loss; the restart and leaving flags of this
    // controller stay as they are.
    if (UIManager::instance) UIManager::instance->QaForgetLoss();
}
