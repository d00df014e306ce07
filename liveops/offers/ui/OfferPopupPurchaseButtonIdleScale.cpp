/*
 * Pulses the scale of a button for as long as a purchase is wanted. SetPurchasableState clears
 * whatever was running, then starts a short wait that begins the endless tween once the button can
 * be pressed. The wish is kept, so enabling the component takes it up again.
 */
#include "liveops/offers/ui/OfferPopupPurchaseButtonIdleScale.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Button.h"

TYPE_TABLE(OfferPopupPurchaseButtonIdleScale, Component, OPTIONAL_FIELD(idleScaleTarget), FIELD(idleScaleFrom),
    FIELD(idleScaleTo), FIELD(idleScaleDuration));

void OfferPopupPurchaseButtonIdleScale::SetPurchasableState(bool wantsPulse) {
    Stop();
    _wantsPlayIdle = wantsPulse;
    // After Stop, or a running tween would overwrite the reset.
    Target()->SetLocalScale(1);
    if (wantsPulse && IsActiveAndEnabled()) _deferredStartCo = StartWhenPressable();
}

void OfferPopupPurchaseButtonIdleScale::Stop() {
    _deferredStartCo.Stop();
    Tweens::Kill(this);
}

Routine OfferPopupPurchaseButtonIdleScale::StartWhenPressable() {
    // Three frames without a pressable button end the attempt until the state is set again.
    for (int tries = 0; tries < 3; tries++) {
        co_await NextFrame();
        const Button* button = Get<Button>();
        if (!button || !button->interactable || !button->IsActiveAndEnabled()) continue;
        Target()->SetLocalScale(idleScaleFrom);
        Tweens::Scale(Target(), idleScaleTo, idleScaleDuration)
            .SetEase(Ease::InOutSine)
            .SetLoops(-1, Loop::Yoyo)
            .SetUnscaled()
            .SetTarget(this);
        co_return;
    }
}
