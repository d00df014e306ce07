/*
 * Buys a product at most once per campaign and shows that state on its button.
 * OfferPopupStateStore is the one source for both, so button and purchase agree.
 */
#include "liveops/offers/OfferPopupPurchaseHelper.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "engine/ui/Button.h"
#include "engine/ui/Plate.h"
#include "liveops/offers/OfferPopupStateStore.h"

void OfferPopupPurchaseHelper::TryPurchaseProduct(const std::string& productId) {
    if (productId.empty()) return LogWarning("[OfferPopupPurchaseHelper] Purchase atlandı: productId boş.");
    if (!IAPManager::Instance)
        return LogWarning("[OfferPopupPurchaseHelper] Purchase atlandı: IAPManager.Instance null ({0}).", productId);
    // A product already bought in this campaign is passed over without a log.
    if (!OfferPopupStateStore::IsPurchasedThisCampaign(productId)) IAPManager::Instance->BuyProduct(productId);
}

void OfferPopupPurchaseHelper::RefreshPurchaseSlot(
    const std::string& productId, Object* purchasedCheckmark, Button* purchaseButton) {
    // Without a product the slot keeps its present look.
    if (productId.empty()) return;
    const bool isBought = OfferPopupStateStore::IsPurchasedThisCampaign(productId);
    if (purchasedCheckmark) purchasedCheckmark->SetActive(isBought);
    if (!purchaseButton) return;
    // The button stays pressable even after the purchase; TryPurchaseProduct is what turns a
    // repeat away.
    purchaseButton->interactable = true;
    if (auto* plate = purchaseButton->object->Get<Plate>()) plate->SetAlpha(isBought ? 0 : 1);  // the tick stands alone
}

void OfferPopupPurchaseHelper::SetPurchaseButtonDefaultPriceTextActive(
    Button* purchaseButton, const Object* purchasedCheckmark, bool active) {
    if (!purchaseButton) return;
    // Names are tried in order and only the first match is switched: with children "Price" and
    // "Text" it is "Text". The tick is left out even if it bears one of these names.
    for (const char* name : DefaultPriceChildNames)
        for (Object* child : purchaseButton->object->Children())
            if (child->name == name && child != purchasedCheckmark) return child->SetActive(active);
}
