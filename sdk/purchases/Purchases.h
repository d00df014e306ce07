#pragma once
#include "engine/base/JsonValue.h"
#include "engine/fwd.h"
#include <memory>
#include <optional>
#include <string>
#include <vector>

// What passes between the game and the SDK's purchase module. A purchase: Dravik::Purchase → the store
// takes the payment → the validator checks it → the listener grants the reward and answers true →
// the store purchase is confirmed. Until then it is offered again, after a restart too.

enum class IAPInitializationState {
    Disabled,
    NotInitialized,
    InitializationInProgress,
    InitializationFailed,
    Initialized
};
enum class MavrinInitializationFailureReason {
    PurchasingUnavailable,
    NoProductsAvailable,
    AppNotKnown,
    IAPModuleDisabled,
    StoreDisconnected,
    EngineServicesNotInitialized,
    UnsupportedStore
};
enum class MavrinPurchaseFailureReason {
    PurchasingUnavailable,
    ExistingPurchasePending,
    ProductUnavailable,
    SignatureInvalid,
    UserCancelled,
    PaymentDeclined,
    DuplicateTransaction,
    ValidationFailure,
    StoreNotConnected,
    PurchaseMissing,
    IAPValidationFailed,
    NotInitialized,
    Unknown
};
enum class PurchaseProductType { Consumable, NonConsumable, Subscription, Unknown };
enum class StoreIdentifier { Default };
enum class ValidationStatus { success, failure, pending };

struct IAPStatus {
    IAPInitializationState iapInitializationState = IAPInitializationState::NotInitialized;
    std::optional<MavrinInitializationFailureReason> initializationFailureReason;
    std::string error;
};
struct IdentifiedIAPStatus {
    StoreIdentifier identifier = StoreIdentifier::Default;
    IAPStatus status;
};

struct LocalizedPriceInfo {
    double price = 0;
    std::string isoCurrencyCode;
    std::string formattedPrice;                 // as the store shows it
};

namespace Dravik::IAP {
struct Reward {
    std::string id;
    int quantity = 0;
    std::string additionalData;
};

// What the game asks to buy; kept with the transaction until its end.
struct Bundle {
    Bundle() = default;
    explicit Bundle(std::string productId) : productId(std::move(productId)) {}
    std::string productId;
    std::vector<Reward> rewards;
    int quantity = 1;
    std::string placement;
    float discount = -1;
    std::string additionalData, name;
    std::string paymentProvider = "undefined";
    JsonValue customAnalyticsProperties = JsonValue::Object();
};
}

// One product, and with a transaction id one purchase of it.
struct ProductReceivedInfo {
    LocalizedPriceInfo localizedPriceInfo;
    std::string productId, productName;
    PurchaseProductType productType = PurchaseProductType::Unknown;
    std::string token, transactionID;
    bool isAvailable = false;
    bool isRestorationPurchase = false;
    std::string productFamily;
    float usdPrice = 0;
    std::vector<Dravik::IAP::Reward> rewards;
    std::string additionalData;
};

struct ValidationResult {
    ValidationStatus status = ValidationStatus::pending;
    std::string originalTransactionId, failureReason;
    int storeStatusCode = -1;
};

// Asks whether a payment is genuine, before anything is granted for it.
class IPurchaseValidator {
public:
    virtual ~IPurchaseValidator() = default;
    virtual Task<ValidationResult> Validate(ProductReceivedInfo purchase) = 0;
};

// Told on the main thread what becomes of the store and of purchases.
class IIAPListener {
public:
    virtual ~IIAPListener() = default;
    virtual void OnInitializationStateChanged(const IdentifiedIAPStatus&) {}
    virtual void OnInitializeSuccess() {}
    virtual void OnInitializeFailure(MavrinInitializationFailureReason) {}
    virtual void OnIAPProductsListChanged(const std::vector<std::string>&) {}
};
class IPurchaseListener : public IIAPListener {
public:
    // True: granted, confirm it; false: offer it again later.
    virtual bool OnPurchaseComplete(const ProductReceivedInfo& purchase) = 0;
    virtual void OnPurchaseFailure(
        MavrinPurchaseFailureReason reason, const ProductReceivedInfo& purchase, const std::string& description) = 0;
    virtual void OnPurchaseDeferred(const ProductReceivedInfo& purchase) = 0;       // paid later, or never
};
