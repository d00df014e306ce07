// What is bought, owned and delivered through the backend. An item's kind is the list that holds it, and
// within one set of lists an item type stands in one of them only.
#pragma once
#include "backend/core/ProtobufExtensions.h"
#include <vector>

namespace Nakama::Commerce {

// Numbered as on the wire, where Ios comes first for purchases, and a simulated status is one above the real one.
enum class PurchaseKind { OneTime, Subscription };
enum class InAppPurchasePlatform { Ios, Android };
enum class ValidationStatus { Success, Failure, Pending, Delayed };
enum class SimulatedValidationStatus { Unspecified, Success, Failure, Pending, Delayed };
enum class ConsumptionType { Consumable, NonConsumable };
enum class Source { InAppPurchase, Gift };

// ---- The inventory

struct ItemType {
    std::string id, description;
    ConsumptionType consumptionType = ConsumptionType::Consumable;
};
struct Item {
    std::string itemTypeId;
    bool operator==(const Item&) const = default;
};
struct ConsumableItem : Item {
    int64_t quantity = 0;
    bool operator==(const ConsumableItem&) const = default;
};
struct PendingExpiringItem : Item {
    int64_t durationSeconds = 0;
};
struct OwnedExpiringItem : Item {
    int64_t expiresAtUnix = 0;
};
struct PermanentItem : Item {};

template <class Expiring> struct ItemSet {
    std::vector<ConsumableItem> consumables;
    std::vector<Expiring> expiring;
    std::vector<PermanentItem> permanent;
    bool IsEmpty() const { return consumables.empty() && expiring.empty() && permanent.empty(); }
};
using Owned = ItemSet<OwnedExpiringItem>;
using Bundle = ItemSet<PendingExpiringItem>;

// Waits on the server until the game has granted it and acknowledges its ackId.
struct PendingDeliveryBundle {
    Bundle bundle;
    Source source = Source::InAppPurchase;
    std::string sourceReferenceId, ackId;
    std::optional<std::string> storeTransactionId;
};
struct SyncResponse {
    Owned owned;
    std::vector<PendingDeliveryBundle> pendingDeliveries;
};

// ---- Purchases

using PurchaseConsumableItem = ConsumableItem;
using PurchasePermanentItem = PermanentItem;
struct PurchaseExpiringItem : Item {
    int64_t quantity = 0, durationSeconds = 0;
};
using PurchaseItems = ItemSet<PurchaseExpiringItem>;
using OneTimePurchaseData = PurchaseItems;
struct SubscriptionPurchaseData {
    PurchaseItems renewableItems, bonusItems;
};

// What a purchase is to give; the part of the other kind stays empty.
struct InAppPurchaseIntent {
    PurchaseKind kind = PurchaseKind::OneTime;
    OneTimePurchaseData oneTimePurchase;
    SubscriptionPurchaseData subscriptionPurchase;
};
struct StoreProduct {
    std::string productId;                      // the store's
};
struct InAppPurchaseData : StoreProduct {
    std::optional<InAppPurchaseIntent> intent;
};
struct StripePurchaseData : InAppPurchaseData {
    std::string priceId;
};

// What analytics want to know of a purchase.
struct OmbrelSessionData {
    std::string abTestUuid, cohortUuid, segmentUuid, versionUuid, abTestVersionNumber;
};
struct AdjustData {
    std::string appToken, adId;
};
struct VerificationData {
    std::string placement;
    float discount = 0;
    std::string productFamily, connectivity;
    int64_t sessionLengthSeconds = 0;
    std::optional<OmbrelSessionData> ombrelSessionData;
    std::optional<AdjustData> adjustData;
    std::optional<AnyValue::Dict> context;
    double price = 0;
    std::string currency, productName;
};
struct CheckoutSessionData {
    std::optional<VerificationData> verificationData;
    std::string purchaseTraceId;
};

struct ValidationResponseData {
    ValidationStatus status = ValidationStatus::Success;
    std::vector<PendingDeliveryBundle> pending;
};
struct StripeProductInfo {
    std::string sku, priceId, title, description;
    int64_t unitAmount = 0;
    std::string currency;
};
struct StripeCheckoutSessionResponse {
    std::string checkoutSessionId, checkoutUrl;
};

}
