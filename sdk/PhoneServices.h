// What the phone provides to the SDK. A build for a phone registers its own in DravikServices before the
// packages start; without them, those of sdk/standin stand there. All answer on the main thread, where
// nothing else is said, and none of them inside the call that asks. Crash reports: an IDiagnosticsService
// (LogCategory.h) of its own, whose adapter takes errors to the service that collects them.
#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Event.h"
#include "engine/fwd.h"
#include "sdk/purchases/Purchases.h"
#include <map>

// The records that the publisher's service delivers at a start.
class IRemoteConfiguration {
public:
    virtual ~IRemoteConfiguration() = default;
    virtual Task<std::map<std::string, std::string>> Fetch() = 0;  // JSON texts by class name; fails without a network
};

struct PrivacyConsent {
    bool ads = false, analytics = false;
};
struct PrivacyRegion {
    std::string countryCode;
    bool isEmbargoCountry = false;
    bool mustAsk = false;  // the law wants the player's consent before the first start
};
class IPrivacyScreen {
public:
    virtual ~IPrivacyScreen() = default;
    virtual PrivacyRegion Region() = 0;
    virtual Task<PrivacyConsent> Show(PrivacyConsent present) = 0;  // until the player closes it
};

enum class AdKind { Interstitial, Rewarded };

// Loads and shows full-screen ads, and raises the events of AdEvents.h.
class IAdMediation {
public:
    virtual ~IAdMediation() = default;
    virtual Task<bool> Initialize(bool isPersonalised) = 0;
    virtual bool IsLoaded(AdKind kind) = 0;
    // Answers from any thread, or never.
    virtual void Show(AdKind kind, const std::string& adTag, Callback<void(bool)> onDone) = 0;
    Event<AdKind, bool> onLoadedChanged;
};

struct StoreProduct {
    std::string id, name;
    PurchaseProductType type = PurchaseProductType::Unknown;
    LocalizedPriceInfo price;
    float usdPrice = 0;
};
// A payment, from the moment the store has taken it until the game confirms it.
struct StorePurchase {
    std::string productId, transactionId, token;
    std::string receipt;  // what the store signed
    bool isRestoration = false;
};
class IStore {
public:
    virtual ~IStore() = default;
    virtual Task<std::vector<StoreProduct>> Connect() = 0;  // fails when the store can't be reached
    virtual void Buy(const std::string& productId) = 0;  // the events tell what becomes of it
    virtual std::vector<StorePurchase> Unconfirmed() = 0;  // also those of earlier runs
    // Products that are to be paid later, also those of earlier runs; none where the store can't tell.
    virtual std::optional<std::vector<std::string>> PutOff() { return std::nullopt; }
    virtual void Confirm(const std::string& transactionId) = 0;  // the reward was granted; it isn't offered again
    virtual Task<std::vector<StorePurchase>> Restore() = 0;  // what the player owns for good
    virtual std::optional<StorePurchase> LastPurchase(const std::string& productId) = 0;  // that the store still knows

    Event<const StorePurchase&> onPaid;
    // Product, reason, description.
    Event<const std::string&, MavrinPurchaseFailureReason, const std::string&> onFailed;
    Event<const std::string&> onDeferred;  // the player pays later, somewhere else
};
