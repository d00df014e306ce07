#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "sdk/Dravik.h"
#include "sdk/PlatformUtils.h"

static std::string ListedPrice(const std::string& productId) {
    for (const ProductReceivedInfo& product : Dravik::GetProducts())
        if (product.productId == productId) return product.localizedPriceInfo.formattedPrice;
    return "";
}

static std::string StorePrice(const std::string& productId) {
    try {
        const std::string price = Dravik::GetLocalizedProductPrice(productId);
        return price.empty() ? ListedPrice(productId) : price;
    } catch (const std::exception&) {
        return ListedPrice(productId);
    }
}

std::string IAPManager::GetProductPriceString(const std::string& productId) {
    if (std::string price = StorePrice(productId); !price.empty()) return price;
    if (const ProductPriceInfo* kept = GetProductPrice(productId); kept && !kept->localizedPriceString.empty())
        return kept->localizedPriceString;
    if (PlatformUtils::IsIPhone() && IsInitialized()) return "";  // there only the store's own price may be shown
    const std::optional<ProductReward> reward = GetProductReward(productId);
    if (!reward || reward->defaultPriceString.empty()) return NoPriceText;
    LogInfo("IAPManager: Using the fallback price of {0}", productId);
    return reward->defaultPriceString;
}

// None so far: nothing keeps a price, for the store is asked at each look.
const IAPManager::ProductPriceInfo* IAPManager::GetProductPrice(const std::string& productId) const {
    const auto kept = productPrices.find(productId);
    return kept == productPrices.end() ? nullptr : &kept->second;
}

std::string IAPManager::GetProductCurrency(const std::string& productId) const {
    const ProductPriceInfo* kept = GetProductPrice(productId);
    return kept ? kept->isoCurrencyCode : "";
}

// For screens that were opened before the store was ready.
void IAPManager::AnnouncePrices() {
    for (const ProductReceivedInfo& product : Dravik::GetProducts())
        if (const LocalizedPriceInfo& price = product.localizedPriceInfo; !price.formattedPrice.empty())
            OnPriceUpdated(
                product.productId, {price.formattedPrice, price.formattedPrice, price.isoCurrencyCode, price.price});
}

void IAPManager::RefreshAllPrices() {
    if (IsInitialized()) retryAttempts.clear();
    UpdateAllProductPrices();
}

void IAPManager::RefreshPricesForIOS() {
    if (!IsInitialized() || !PlatformUtils::IsIPhone())
        return LogWarning("IAPManager: No iOS store to refresh prices from");
    retryAttempts.clear();
    DelayedPriceUpdate();
}

Routine IAPManager::DelayedPriceUpdate() {
    co_await UnscaledSeconds(priceUpdateDelay);
    UpdateAllProductPrices();
}

void IAPManager::UpdateAllProductPrices() {
    if (!IsInitialized()) return LogWarning("IAPManager: The store isn't ready, so prices can't be updated");
    LogInfo("IAPManager: Updating prices for {0} products", ProductCatalogue::All().size());
    for (const std::string& productId : ProductIds()) UpdateProductPrice(productId);
}

Routine IAPManager::RetryProductPrice(std::string productId) {
    while (StorePrice(productId).empty() && retryAttempts[productId]++ < maxRetryAttempts) {
        co_await UnscaledSeconds(retryDelay);
        UpdateProductPrice(productId);
    }
}
