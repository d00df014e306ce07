// The small buttons and labels of the pass's screens.
#pragma once
#include "app/services/purchases/IAPManager.h"

namespace GlimraPass {

// Hears the button on its own object.
class PassButton : public Component {
public:
    virtual void OnClick() = 0;

protected:
    void OnWake() override;
    Ref<Button> button;
};

class PassInfoButton : public PassButton {
public:
    void Open();
    void OnClick() override { Open(); }
};

class PassInfoCloseButton : public PassButton {
public:
    void Close();
    void OnClick() override { Close(); }
};

class PassShopCloseButton : public PassButton {
public:
    void Close();
    void OnClick() override { Close(); }
};

// Leads to the popup that sells the premium track. It breathes until that is bought, and is gone afterwards.
class PassBuyPopupButton : public PassButton {
public:
    static void RefreshAll();
    void UpdateVisibility();
    void OnClick() override;

    float idleScaleFrom = 1, idleScaleTo = 1.08f, idleScaleDuration = 0.6f;

protected:
    void OnEnable() override { UpdateVisibility(); }
    void OnDisable() override;
};

class PassBuyPopupCloseButton : public PassButton {
public:
    void OnClick() override;
};

// Starts the purchase; the store's answer comes by way of PassPurchaseManager.
class PassPurchaseButton : public PassButton {
public:
    static constexpr const char* PRODUCT_ID = "glimrapass_zubrik";
    static void RefreshAllButtons();
    static void OnPurchaseSuccess();
    void RefreshState();
    void RefreshInteractable() { RefreshState(); }
    void OnClick() override;

protected:
    void OnEnable() override { RefreshState(); }
};

class PassNewSeasonOfferActivateButton : public PassButton {
public:
    void OnClick() override;
};

class PassNewSeasonOfferCloseButton : public PassButton {
public:
    void OnClick() override;
};

// Dips when it is clicked.
class PassButtonFeedback : public PassButton {
public:
    void PlayFeedback();
    void OnClick() override { PlayFeedback(); }

    float duration = 0.2f;
};

// Writes the price of the premium track into the label of its object.
class PassPriceText : public Component {
public:
    void UpdatePrice();

    std::string fallbackPrice = "$9.99";  // until the store has answered

protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    void OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo& price);
};

// Writes the time that is left of the season into the label of its object.
class PassTimerText : public Component {
public:
    void Refresh();

    std::string prefix, fallbackText = "--";  // the latter before the first unlock

protected:
    void OnEnable() override { Refresh(); }
    void OnFrame() override { Refresh(); }
};

}
