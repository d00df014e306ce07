#pragma once
#include "engine/async/Task.h"
#include "engine/base/Callback.h"
#include "sdk/SettingsAsset.h"
#include "sdk/purchases/Purchases.h"
#include <map>

// Where receipts are checked. Without an address the stand-in answers, for the stand-in store's receipts only.
struct ReceiptValidationSettings : SettingsAsset<ReceiptValidationSettings> {
    std::string address;  // "https://receipts{0}.example.com"; {0} becomes "", "-staging" or "-dev"
};

// What the validation service says of one purchase.
struct GlimraPurchaseValidation {
    ValidationStatus status = ValidationStatus::pending;
    std::string originalTransactionId;
    std::optional<bool> isRestorationPurchase;
    std::string validationFailureReason;
    int storeStatusCode = -1;
};

// Asks the publisher's service whether a payment is genuine, again and again until it says yes or no, and remembers
// that. All who ask about one purchase share one request. IAPManager owns the one validator. Main thread only.
class GlimraPurchaseValidator final : public IPurchaseValidator,
                                      public std::enable_shared_from_this<GlimraPurchaseValidator> {
public:
    using Validation = GlimraPurchaseValidation;
    // One exchange.
    using Transport = Callback<Task<Validation>(ProductReceivedInfo purchase, CancellationToken token)>;
    static constexpr int RequestTimeoutSeconds = 5;
    // On the blackboard: 0 production, 1 staging, 2 development.
    static constexpr const char* AnalyticsServerKey = "AnalyticsServer";

    GlimraPurchaseValidator();  // both only with make_shared
    explicit GlimraPurchaseValidator(Transport transport);
    void Dispose();  // from now on every answer is "pending"

    Task<Validation> ValidateStrictAsync(const ProductReceivedInfo& purchase);  // never fails
    Task<ValidationResult> Validate(ProductReceivedInfo purchase) override;
    bool TryGetAccepted(const ProductReceivedInfo& purchase, Validation& validation) const;  // asks nobody
    bool HasPendingValidation() const { return !_inflight.empty(); }

    static std::string GetIdentity(const ProductReceivedInfo& purchase);
    static Validation Pending(const std::string& transactionId) { return {.originalTransactionId = transactionId}; }
    static bool IsTerminal(const Validation& validation) { return validation.status != ValidationStatus::pending; }
    static int GetRetryDelayMilliseconds(int retryCount);

    // The wire: GlimraPurchaseValidator.Wire.cpp.
    static std::string GetValidationUrl();  // empty: there is none
    JsonValue BuildVerificationData(const ProductReceivedInfo& purchase) const;
    static Validation ParseValidationResponse(
        bool transportSucceeded, int responseCode, const std::string& body, const std::string& transactionId);

private:
    struct InflightValidation {
        TaskSource<Validation> completion;
        std::string transactionId;
    };
    using Self = std::shared_ptr<GlimraPurchaseValidator>;
    static Task<void> CompleteValidationAsync(Self self, std::string identity, ProductReceivedInfo purchase);
    static Task<Validation> ValidateUntilTerminalAsync(
        ProductReceivedInfo purchase, Transport transport, CancellationToken token);
    Task<Validation> SendValidationRequestAsync(const ProductReceivedInfo& purchase, CancellationToken token) const;

    std::map<std::string, InflightValidation> _inflight;  // both by identity
    std::map<std::string, Validation> _terminal;
    CancellationSource _disposeSource;
    Transport _transport;
    std::string _subscriptionSharedKey, _noAdsProductId;
    bool _disposed = false;
};
