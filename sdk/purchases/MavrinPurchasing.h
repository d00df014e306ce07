#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Ref.h"
#include "sdk/SettingsAsset.h"
#include "sdk/purchases/Purchases.h"

// What is sold, and keys of the receipt validation. Tests and the stand-in store use the same list.
struct IAPProduct {
    std::string id, name;
    PurchaseProductType type = PurchaseProductType::Consumable;
    double price = 0;                           // euros
};
struct IAPSettings : SettingsAsset<IAPSettings> {
    std::string subscriptionSharedKey;
    std::string noAdsProductId;
    std::vector<IAPProduct> products;
};

// What the store itself knows of a product that was bought.
struct StoreProductRecord {
    std::string definitionId, receipt, transactionId;
    bool HasReceipt() const { return !receipt.empty(); }
};

// The SDK's purchase module. The game reaches most of it through Dravik.
class MavrinPurchasing {
public:
    static void Initialize();                   // connects the store, and offers what is still unconfirmed
    static const IAPStatus& Status();
    static void AddListener(Ref<IIAPListener> listener);
    static void RemoveListener(Ref<IIAPListener> listener);
    static void Purchase(const Dravik::IAP::Bundle& bundle, std::shared_ptr<IPurchaseValidator> validator);
    static bool IsPaidFor(const std::string& productId);  // and not granted yet
    static std::optional<bool> IsPutOff(const std::string& productId);  // the player may still pay; none: nobody knows
    static void SendPending(IPurchaseListener& listener);
    static void Restore(Callback<void(bool, const std::string&)> callback);
    static bool HasOngoingSubscription();

    static std::vector<ProductReceivedInfo> Products();
    static std::optional<ProductReceivedInfo> GetProductWithId(
        const std::string& productId, StoreIdentifier store = StoreIdentifier::Default);
    static std::optional<LocalizedPriceInfo> GetLocalizedProductPriceInfo(
        const std::string& productId, StoreIdentifier store = StoreIdentifier::Default);
    static std::optional<StoreProductRecord> GetStoreProduct(const std::string& productId);
};

// The SDK's own records of purchases; they survive restarts.
struct Transaction {
    std::string id;
    Dravik::IAP::Bundle bundle;  // what the purchase was started with
};
struct TransactionUtility {
    static std::optional<Transaction> Get(const std::string& productId);  // none when there is no valid one
    // Of the last one, also after its end; empty when there was none.
    static std::string GetId(const std::string& productId);
};
struct UserPurchasedProducts {
    static int PurchaseCount();
};
