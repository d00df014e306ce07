/*
 * Sells one pack of coins in a popup. A press goes from the popup to the card, which arms the coin
 * flight and then starts the purchase; success locks the buttons for a second and closes the
 * popup, failure disarms the flight. Closing the card gives up the wait. The isClosing flag lets a
 * popup that is fading out be opened again and ignores a second close.
 */
#include "game/flow/coins/CoinPurchasePopup.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Button.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/coins/CoinAnimationUI.h"
#include <utility>

TYPE_TABLE(CoinPackCard, Component, FIELD(iapProductId), FIELD(useNewPrefix), FIELD(defaultPriceText),
    FIELD(amountText), FIELD(priceText), FIELD(start), FIELD(target));
TYPE_TABLE(CoinPurchasePopup, Panel, FIELD(pack), FIELD(buyButton), FIELD(cancelButton), METHOD(OnBuyButtonClicked),
    METHOD(ClosePopup));

// The store may get ready, or learn the price, while the card is seen.
Routine CoinPackCard::KeepTextsCurrent() {
    for (;;) {
        IAPManager* store = IAPManager::Instance;
        const ProductReward* product = store ? store->FindRowOrOldRow(ProductId()) : nullptr;
        if (product) amountText->SetText(ThousandsApart(product->coinAmount));
        // An empty price and the store's own text for none are treated like a store that isn't
        // ready: the default text shows.
        const std::string price = store && store->IsInitialized() ? store->GetProductPriceString(ProductId()) : "";
        const bool hasPrice = !price.empty() && price != IAPManager::NoPriceText;
        priceText->SetText(hasPrice ? price : Texts::Find("UIs", defaultPriceText, defaultPriceText));
        co_await UnscaledSeconds(0.1f);
    }
}

static void LetNextCoinsFly(Object* from, Object* to) {
    if (CoinAnimationUI::Instance) CoinAnimationUI::Instance->SetStarterAndTargeter(from, to);
}

// Without a result here the next coins are others, even those of a payment.
void CoinPackCard::Buy(Callback<void(bool)> completion) {
    // Armed before the purchase starts, as the coins may be added before the result is heard.
    LetNextCoinsFly(start, target);
    purchase.Start(this, ProductId(), [completion](bool isSuccess) {
        if (!isSuccess) LetNextCoinsFly(nullptr, nullptr);
        completion(isSuccess);
    });
}

void CoinPackCard::OnDisable() {
    // This has to be asked before Drop, which ends the waiting. After a result nothing waits, and
    // the flight is left alone.
    if (purchase.IsWaiting()) LetNextCoinsFly(nullptr, nullptr);
    purchase.Drop();
}

// ---- the popup

void CoinPurchasePopup::OpenPopup() {
    // An open popup ignores the call, but one that is fading out gets its flag cleared and pops in
    // again.
    if (object->IsActive() && !std::exchange(isClosing, false)) return;
    Active(true);
    // CloseAfterCoinsFlew may have locked both buttons the last time.
    buyButton->interactable = cancelButton->interactable = true;
    UiMoves::PopIn(object);
    SoundManager::Play("Popup");
    if (UIManager::instance) UIManager::instance->RefreshAllIAPPrices();
}

void CoinPurchasePopup::ClosePopup() {
    if (!object->IsActive() || std::exchange(isClosing, true)) return;
    SoundManager::Play("Popup");
    UiMoves::PopOut(object);
}

void CoinPurchasePopup::OnDisable() {
    Panel::OnDisable();
    isClosing = false;
}

void CoinPurchasePopup::OnBuyButtonClicked() {
    // Buy arms the flight before the store is asked, and a refusal there would disarm it. Asking
    // first keeps a second press from spoiling the flight of a purchase that still waits.
    if (!AwaitedPurchase::CanStart()) return;
    pack->Buy([this](bool isSuccess) {
        if (isSuccess) CloseAfterCoinsFlew();
    });
}

Routine CoinPurchasePopup::CloseAfterCoinsFlew() {
    buyButton->interactable = cancelButton->interactable = false;
    co_await UnscaledSeconds(1);
    ClosePopup();
}

void CoinPurchasePopup::OnPurchaseSuccessful() {
    SoundManager::Play("success");
    LogInfo("Coin paketi başarıyla satın alındı!");
    ClosePopup();
    if (UIManager::instance) LogInfo("Coin UI güncellendi!");
}

void CoinPurchasePopup::OnPurchaseFailed(const std::string& error) {
    SoundManager::Play("error");
    LogError("Coin paketi satın alma başarısız: {0}", error);
}
