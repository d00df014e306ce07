#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"

// Lets a buy button breathe while there is something to buy. Its panel adds it.
class OfferPopupPurchaseButtonIdleScale : public Component {
public:
    void SetPurchasableState(bool wantsPulse);

    Ref<Object> idleScaleTarget;                // else its own object
    float idleScaleFrom = 1, idleScaleTo = 1.08f, idleScaleDuration = 0.6f;

protected:
    void OnEnable() override { SetPurchasableState(_wantsPlayIdle); }
    void OnDisable() override { Stop(); }

private:
    Object* Target() const { return idleScaleTarget ? idleScaleTarget.Get() : object; }
    Routine StartWhenPressable();
    void Stop();

    Routine _deferredStartCo;
    bool _wantsPlayIdle = false;
};
