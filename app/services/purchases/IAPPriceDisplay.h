#pragma once
#include "app/services/purchases/IAPManager.h"

// Writes the price of one product into a label, and again when the store gets ready. On iOS, where prices can come
// late, it shows a loading text meanwhile and asks a few times more.
class IAPPriceDisplay : public Component {
public:
    void UpdatePriceDisplay();
    void SetProductId(const std::string& newProductId);
    void RefreshPrice();
    void RefreshPriceForIOS();
    bool IsPriceLoaded() const { return isPriceLoaded; }
    void ResetRetryCount();

    Ref<Label> priceText, currencyText;  // either may be missing
    std::string productId;
    std::string defaultPriceText = "Yükleniyor...";
    int maxRetryAttempts = 5;
    float retryInterval = 2;
    bool enableAutoRetry = true;

protected:
    friend struct TypeTableOf<IAPPriceDisplay>;
    void OnStart() override;

private:
    void OnPriceUpdated(const std::string& updatedId, const IAPManager::ProductPriceInfo&);
    void StartRetryProcess();
    Routine RetryPriceLoad();
    Routine RetryUnlessLoadedSoon();

    int currentRetryAttempt = 0;
    Routine retry;
    bool isPriceLoaded = false;
};
