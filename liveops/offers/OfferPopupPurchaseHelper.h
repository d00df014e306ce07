#pragma once
#include "engine/fwd.h"
#include <string>

// What the buy buttons of Buy All and of the kits have in common.
struct OfferPopupPurchaseHelper {
    static constexpr const char* DefaultPriceChildNames[] = {"Text", "Price", "PriceText"};

    static void TryPurchaseProduct(const std::string& productId);
    static void RefreshPurchaseSlot(const std::string& productId, Object* purchasedCheckmark, Button* purchaseButton);
    static void SetPurchaseButtonDefaultPriceTextActive(
        Button* purchaseButton, const Object* purchasedCheckmark, bool active);
};
