#pragma once
#include "engine/scene/Component.h"

// The card that tells how the purchase of an offer went. After a success its button claims the reward.
class OfferPopupPurchaseFeedback : public Component {
public:
    void OnContinueClicked();                   // counts once for each showing

    bool isSuccessPanel = true;
    Ref<Button> continueButton;
    std::string offerRewardSfx = "Collect Coin";

protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    void ClaimReward();

    bool _continueStarted = false;
};
