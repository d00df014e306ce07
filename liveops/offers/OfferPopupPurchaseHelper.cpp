#include "liveops/offers/OfferPopupPurchaseHelper.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "engine/ui/Button.h"
#include "liveops/offers/OfferPopupStateStore.h"

void OfferPopupPurchaseHelper::TryPurchaseProduct(const std::string& productId) {
    if (productId.empty()) return LogWarning("[OfferPopupPurchaseHelper] Purchase atlandı: productId boş.");
    if (!IAPManager::Instance)
        return LogWarning("[OfferPopupPurchaseHelper] Purchase atlandı: IAPManager.Instance null ({0}).", productId);
    if (!OfferPopupStateStore::IsPurchasedThisCampaign(productId)) IAPManager::Instance->BuyProduct(productId);
}

void OfferPopupPurchaseHelper::RefreshPurchaseSlot(
    const std::string& productId, Object* purchasedCheckmark, Button* purchaseButton) {
    if (productId.empty()) return;
    if (purchasedCheckmark) purchasedCheckmark->SetActive(OfferPopupStateStore::IsPurchasedThisCampaign(productId));
    if (purchaseButton) purchaseButton->interactable = true;
}

void OfferPopupPurchaseHelper::SetPurchaseButtonDefaultPriceTextActive(
    Button* purchaseButton, const Object* purchasedCheckmark, bool active) {
    if (!purchaseButton) return;
    for (const char* name : DefaultPriceChildNames)
        for (Object* child : purchaseButton->object->Children())
            if (child->name == name && child != purchasedCheckmark) return child->SetActive(active);
}
