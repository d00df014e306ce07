/*
 * Asks the IAPManager for price and currency and writes them into the labels: at the start, when
 * the product changes and when the manager reports a new price. On an iPhone a routine asks again
 * at intervals. It shares two fields with the rest: isPriceLoaded ends it and currentRetryAttempt
 * limits it, so ResetRetryCount has to come before StartRetryProcess when a price is wanted anew.
 */
#include "app/services/purchases/IAPPriceDisplay.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Label.h"
#include "sdk/PlatformUtils.h"

TYPE_TABLE(IAPPriceDisplay, Component, FIELD(priceText), OPTIONAL_FIELD(currencyText), FIELD(productId),
    FIELD(defaultPriceText), FIELD(maxRetryAttempts), FIELD(retryInterval), FIELD(enableAutoRetry));

void IAPPriceDisplay::OnStart() {
    UpdatePriceDisplay();
    if (IAPManager::Instance) IAPManager::Instance->OnPriceUpdated.Add(this, &IAPPriceDisplay::OnPriceUpdated);
    if (PlatformUtils::IsIPhone() && enableAutoRetry) RetryUnlessLoadedSoon();
}

void IAPPriceDisplay::UpdatePriceDisplay() {
    IAPManager* purchases = IAPManager::Instance;
    if (!purchases) return;
    if (currencyText) currencyText->SetText(purchases->GetProductCurrency(productId));
    if (!priceText) return;
    const std::string price = purchases->GetProductPriceString(productId);
    const bool hasPrice = !price.empty() && price != IAPManager::NoPriceText;
    // Once true it stays true until ResetRetryCount, so a later empty answer shows NoPriceText and
    // not the loading text.
    isPriceLoaded |= hasPrice;
    const bool isLoading = PlatformUtils::IsIPhone() && !isPriceLoaded;
    priceText->SetText(hasPrice ? price : isLoading ? defaultPriceText : IAPManager::NoPriceText);
}

void IAPPriceDisplay::OnPriceUpdated(const std::string& updatedId, const IAPManager::ProductPriceInfo&) {
    if (updatedId != productId) return;
    currentRetryAttempt = 0;
    // Set before the label is written, so that the loading text can't come back.
    isPriceLoaded = true;
    UpdatePriceDisplay();
    retry.Stop();
}

void IAPPriceDisplay::ResetRetryCount() {
    currentRetryAttempt = 0;
    isPriceLoaded = false;
}

void IAPPriceDisplay::SetProductId(const std::string& newProductId) {
    productId = newProductId;
    // Without this the price of the product before would count as loaded, and the retries would
    // end at once.
    ResetRetryCount();
    UpdatePriceDisplay();
    if (PlatformUtils::IsIPhone() && enableAutoRetry) StartRetryProcess();
}

void IAPPriceDisplay::RefreshPrice() {
    if (!IAPManager::Instance) return;
    ResetRetryCount();
    IAPManager::Instance->UpdateProductPrice(productId);
    if (PlatformUtils::IsIPhone()) StartRetryProcess();
}

void IAPPriceDisplay::RefreshPriceForIOS() {
    if (!PlatformUtils::IsIPhone() || !IAPManager::Instance) return;
    ResetRetryCount();
    IAPManager::Instance->RefreshPricesForIOS();
    StartRetryProcess();
}

Routine IAPPriceDisplay::RetryUnlessLoadedSoon() {
    // Unscaled, so the wait goes on while game time stands still.
    co_await UnscaledSeconds(3);
    if (!isPriceLoaded) StartRetryProcess();
}

void IAPPriceDisplay::StartRetryProcess() {
    // Two loops at once would use up the same attempts twice as fast.
    retry.Stop();
    if (object->IsActive()) retry = RetryPriceLoad();
}

Routine IAPPriceDisplay::RetryPriceLoad() {
    // With the defaults, 5 attempts of 2 seconds each give up after about 10 seconds. The loop
    // doesn't look at the price itself; it relies on isPriceLoaded being set elsewhere.
    while (!isPriceLoaded && currentRetryAttempt < maxRetryAttempts) {
        currentRetryAttempt++;
        LogInfo("IAPPriceDisplay: Retrying price load for {0} (Attempt {1}/{2})", productId, currentRetryAttempt,
            maxRetryAttempts);
        if (IAPManager::Instance) IAPManager::Instance->UpdateProductPrice(productId);
        co_await UnscaledSeconds(retryInterval);
    }
    if (isPriceLoaded) co_return;
    LogWarning("IAPPriceDisplay: Failed to load price for {0} after {1} attempts", productId, maxRetryAttempts);
    // The last resort, once the requests for this single product have brought nothing.
    if (PlatformUtils::IsIPhone() && IAPManager::Instance) IAPManager::Instance->RefreshPricesForIOS();
}
