#pragma once
#include "engine/scene/Component.h"
#include "game/end_of_level/EGPController.h"

class PaymentRow;

// Base of the popups after a loss. Each stands beside its EGPPopupView, shows the state and forwards its buttons.
class EGPPopup : public Component {
public:
    virtual void PreloadOfferVideo() {}  // it will be the next one

    Ref<Object> popupRoot, closeButton;  // the card and its ×, which may be missing
    float closePressScale = 0.84f, closePressInDuration = 0.25f;
    float popupOpenScaleDelay = 0;  // seconds, on Android only

protected:
    void OnWake() override { controller = EGPController::GetOrFind(this); }
    void OnEnable() override;  // whoever overrides these two calls them too
    void OnDisable() override;
    void Pop(Object* part, float delay);
    void PressCloseThen(Callback<void()> next);  // a second press meanwhile is dropped
    bool IsClosing() const { return _isCloseAnimating; }

    Ref<EGPController> controller;

private:
    void FadeCard(float alpha, float scale, float seconds);

    bool _isCloseAnimating = false;
};

// A popup that offers to go on: for coins, for a video, and on most with the last-chance purchase.
class EGPContinuePopup : public EGPPopup {
public:
    virtual void OnClickContinueWithCoin();
    void OnClickRV();
    void OnClickedOffer();
    void RefreshCostText();

    Ref<PaymentRow> payments;
    Ref<Object> offer;  // may be missing
    float idleScaleMin = 0.96f, idleScaleMax = 1.04f, idleDuration = 0.65f;

protected:
    virtual EGPPopupId Id() const = 0;
    virtual const char* OfferLogLine() const { return ""; }
    void OnEnable() override;
    void OnDisable() override;
    void Pulse(const Ref<Object>& target);  // while the popup is open
    void PulseBestPayment();
};
