#pragma once
#include "engine/async/Routine.h"
#include "game/flow/Panel.h"
#include "game/flow/coins/AwaitedPurchase.h"

// The one pack of coins that is sold within a level: its amount, its price and its purchase. From the template
// Losing/MoreCoins.
class CoinPackCard : public Component {
public:
    std::string ProductId() const { return (useNewPrefix ? "new_" : "") + iapProductId; }
    void Buy(Callback<void(bool)> completion);  // the coins fly to the counter; a card that is closed hears nothing

    std::string iapProductId = "coin2_zubrik";
    bool useNewPrefix = true;
    std::string defaultPriceText = "Yükleniyor...";  // while the store has no price: key of a text
    Ref<Label> amountText, priceText;
    Ref<Object> start, target;  // of the coins' flight

protected:
    void OnEnable() override { KeepTextsCurrent(); }
    void OnDisable() override;

private:
    Routine KeepTextsCurrent();

    AwaitedPurchase purchase;
};

// Sells coins where a booster, a slot, lives or the end panel's own fail screen cost more than the player has.
// UIManager::GetActiveCoinPurchasePopup.
class CoinPurchasePopup : public Panel {
public:
    void OpenPopup();
    void OpenPopupSmooth(float duration, Callback<void()> onComplete = nullptr) {
        ActiveSmooth(true, duration, onComplete);
    }
    void ClosePopup();
    void OnBuyButtonClicked();
    void OnPurchaseSuccessful();
    void OnPurchaseFailed(const std::string& error);

    Ref<CoinPackCard> pack;
    Ref<Button> buyButton, cancelButton;

protected:
    void OnDisable() override;

private:
    Routine CloseAfterCoinsFlew();

    bool isClosing = false;  // it fades, and can be opened again meanwhile
};
