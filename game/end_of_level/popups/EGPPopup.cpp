/*
 * Gives the popups after a loss their common motion: cards that pop in, a close button that
 * answers the press before anything follows, and a pulse on the payment to prefer. The tweens that
 * move a popup's parts have the popup as their target, so OnDisable can end them together. Popups
 * that offer to go on also keep their prices current while open, and pass their buttons to the
 * controller with their own Id.
 */
#include "game/end_of_level/popups/EGPPopup.h"
#include "app/services/ads/MavrinAdButtonController.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/end_of_level/EGPDebug.h"
#include "game/end_of_level/EndPanel.h"
#include "game/end_of_level/PaymentRow.h"
#include "game/flow/SoundManager.h"
#include "sdk/PlatformUtils.h"

TYPE_TABLE(EGPPopup, Component, FIELD(popupRoot), OPTIONAL_FIELD(closeButton), FIELD(closePressScale),
    FIELD(closePressInDuration), FIELD(popupOpenScaleDelay));
TYPE_TABLE(EGPContinuePopup, EGPPopup, FIELD(payments), OPTIONAL_FIELD(offer), FIELD(idleScaleMin), FIELD(idleScaleMax),
    FIELD(idleDuration), METHOD(OnClickContinueWithCoin), METHOD(OnClickRV), METHOD(OnClickedOffer));

void EGPPopup::OnEnable() {
    MavrinAdButtonController::AttachToAdButtons(this);
    // OnDisable may have killed the press halfway and left the button small.
    if (closeButton) closeButton->SetLocalScale(1);
    Pop(popupRoot, PlatformUtils::Platform() == RuntimePlatform::Android ? popupOpenScaleDelay : 0);
}

// All that moves a popup has the popup as its target. What fades its card ends with the view.
void EGPPopup::OnDisable() {
    // A press that is cut off here never reaches its next step, so the flag has to be cleared by
    // hand or the close button would stay dead at the next opening.
    Tweens::Kill(this);
    _isCloseAnimating = false;
}

// Grows from nothing to 1.1 and settles at 1, which takes 0.28 seconds after the delay. It runs on
// unscaled time, so a paused game doesn't hold it up.
void EGPPopup::Pop(Object* part, float delay) {
    part->SetLocalScale(0);
    Tweens::NewSequence()
        .AppendInterval(delay)
        .Append(Tweens::Scale(part, 1.1f, 0.17f).SetEase(Ease::OutCubic))
        .Append(Tweens::Scale(part, 1, 0.11f))
        .SetUnscaled()
        .SetTarget(this);
}

void EGPPopup::PressCloseThen(Callback<void()> next) {
    SoundManager::Play("Popup");
    // Without a button there is nothing to animate, and next runs at once.
    if (!closeButton) return next();
    if (std::exchange(_isCloseAnimating, true)) return;
    FadeCard(0, 0.9f, closePressInDuration);
    Tweens::Scale(closeButton, closePressScale, closePressInDuration)
        .SetEase(Ease::InQuad)
        .SetUnscaled()
        .SetTarget(this)
        .OnComplete([this, next] {
            closeButton->SetLocalScale(1);
            _isCloseAnimating = false;
            // The state is looked at again because the press took time. A view that is closing
            // already has its way on, so next is dropped.
            if (!controller || Need<EGPPopupView>(this).IsClosing()) return;       // the offer was taken meanwhile
            if (controller->IsPurchaseRunning()) FadeCard(1, 1, 0.1f);  // it has begun during the press
            else next();
        });
}

// It leaves while its × goes down, so that the player sees the press answered and the next one can come at once.
void EGPPopup::FadeCard(float alpha, float scale, float seconds) {
    if (auto* group = popupRoot->Get<CanvasGroup>())
        UiMoves::Fade(group, alpha, seconds).SetEase(Ease::InQuad).SetUnscaled();
    Tweens::Scale(popupRoot, scale, seconds).SetEase(Ease::InQuad).SetUnscaled().SetTarget(this);
}

// ---- offers to go on

void EGPContinuePopup::OnEnable() {
    EGPPopup::OnEnable();
    // Prices may change while the popup is open. OnDisable takes this off again, so each opening
    // adds it once.
    InitializeManager::OnAfterRemoteBaseEconomyApplied->Add(this, &EGPContinuePopup::RefreshCostText);
    RefreshCostText();
}

void EGPContinuePopup::OnDisable() {
    EGPPopup::OnDisable();
    InitializeManager::OnAfterRemoteBaseEconomyApplied->Remove(this, &EGPContinuePopup::RefreshCostText);
}

void EGPContinuePopup::RefreshCostText() {
    const ContinueKind kind = controller->ResolveEndPanel()->NextContinue();
    int discount = 0;
    // The answer is not used; the row gets whatever was written to discount, or 0.
    EGPController::IsEGPDiscountAvailable(discount);
    payments->Show(kind, controller->GetAddSpaceCost(), discount);
    if (offer) offer->SetActive(kind != ContinueKind::None);
}

void EGPContinuePopup::Pulse(const Ref<Object>& target) {
    // Taking min and max here lets the two fields be set in either order. With the defaults it
    // swings between 0.96 and 1.04, 1.3 seconds there and back, until OnDisable kills it.
    target->SetLocalScale(std::min(idleScaleMin, idleScaleMax));
    Tweens::Scale(target, std::max(idleScaleMin, idleScaleMax), idleDuration)
        .SetDelay(0.35f)
        .SetEase(Ease::InOutSine)
        .SetLoops(-1, Loop::Yoyo)
        .SetUnscaled()
        .SetTarget(this);
}

void EGPContinuePopup::PulseBestPayment() {
    // A video button that shows but has no ad to play isn't worth pointing at, so the coin price
    // pulses instead.
    const bool hasVideo = payments->buttonRV->IsActiveSelf() && MavrinAdButtonController::CheckAdAvailability();
    Pulse(hasVideo ? payments->buttonRV->Find("Text") : payments->coinCostText->object);
}

void EGPContinuePopup::OnClickContinueWithCoin() { controller->TryAddSpaceFromPopup(Id()); }

void EGPContinuePopup::OnClickRV() {
    if (IsClosing()) return;                    // the video would come when its offer has gone
    // Captures the row and not the popup, and checks it, since the answer may come after both have
    // gone.
    controller->TryAddSpaceRVFromPopup(Id(), [row = payments](bool) {
        if (row) row->UpdateButtonRVStatus();
    });
}

void EGPContinuePopup::OnClickedOffer() {
    EgpLastChanceIapLog::Milestone(OfferLogLine());
    if (controller) controller->TryBuyLastChanceOfferFromEgp(Id());
    else EgpLastChanceIapLog::Error("EGPController sahnede yok.");
}
