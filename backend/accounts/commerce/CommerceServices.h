// Purchases and the inventory for the game: arguments are checked, the installation id is added, and every
// failure is a result. Nothing is tried twice, cached or granted here. The game starts neither service.
#pragma once
#include "backend/accounts/commerce/CommerceClients.h"
#include "backend/core/NakamaApi.h"
#include "sdk/util/Result.h"

namespace Nakama {
// A declaration is enough here, as this header only holds shared pointers to it; the .cpp includes
// the full type.
class IIdentityService;
}

namespace Nakama::Commerce {

// The value may be left out: IapTask<std::string> is Task<Result<std::string, IapError>>, and
// empty brackets give Task<Result<IapError>>.
template <class... Value> using IapTask = Task<Result<Value..., IapError>>;
// The same with the inventory's error enum. InventoryTask<> stands for operations that only
// succeed or fail.
template <class... Value> using InventoryTask = Task<Result<Value..., InventoryError>>;

// A validation that succeeds has only been answered: its status says whether the receipt is good. The caller
// grants its pending bundles, then acknowledges them through the inventory.
class IIapService {
public:
    virtual ~IIapService() = default;
    virtual bool IsReady() const = 0;
    virtual IapTask<std::string> CreateCheckoutSession(InAppPurchaseData purchase, CheckoutSessionData eventData,
        InAppPurchasePlatform platform, CancellationToken token = {}) = 0;
    virtual IapTask<StripeCheckoutSessionResponse> CreateStripeCheckoutSession(StripePurchaseData purchase,
        CheckoutSessionData eventData, InAppPurchasePlatform platform, CancellationToken token = {}) = 0;
    virtual IapTask<ValidationResponseData> ValidateAppStoreReceipt(
        std::string jwsTransaction, CancellationToken token = {}) = 0;
    virtual IapTask<ValidationResponseData> ValidatePlayStoreReceipt(
        std::string purchaseToken, std::string storeProductId, PurchaseKind kind, CancellationToken token = {}) = 0;
    virtual IapTask<ValidationResponseData> ValidateStripeReceipt(
        std::string checkoutSessionId, CancellationToken token = {}) = 0;
    virtual IapTask<std::vector<StripeProductInfo>> GetStripeProducts(
        InAppPurchasePlatform platform, CancellationToken token = {}) = 0;
};

// Kept apart from IIapService, so code that holds only that interface can't reach the simulated
// validation.
class IIapDebugService {
public:
    virtual ~IIapDebugService() = default;
    virtual IapTask<ValidationResponseData> ValidateReceiptDebug(
        std::string checkoutSessionId, SimulatedValidationStatus status, CancellationToken token = {}) = 0;
};

// Holds no state of its own beyond its two collaborators, so one operation leaves nothing behind
// for the next.
class IapService final : public IIapService, public IIapDebugService {
public:
    // Throws ArgumentNullException if either pointer is null. This is an exception, not a result,
    // and it lets the methods use both pointers without testing them.
    IapService(std::shared_ptr<IIapClient> client, std::shared_ptr<IIdentityService> identityService);
    // Speaks for the client alone. Even when it is true, an operation that needs the installation
    // id fails with NotReady if the identity service returns an empty one.
    bool IsReady() const override { return client->IsReady(); }
    // A successful result holds an id that isn't empty. The default token is repeated in the
    // overrides because default arguments go by the static type, so a call through IapService
    // itself would otherwise have to pass one.
    IapTask<std::string> CreateCheckoutSession(InAppPurchaseData purchase, CheckoutSessionData eventData,
        InAppPurchasePlatform platform, CancellationToken token = {}) override;
    IapTask<StripeCheckoutSessionResponse> CreateStripeCheckoutSession(StripePurchaseData purchase,
        CheckoutSessionData eventData, InAppPurchasePlatform platform, CancellationToken token = {}) override;
    IapTask<ValidationResponseData> ValidateAppStoreReceipt(
        std::string jwsTransaction, CancellationToken token = {}) override;
    IapTask<ValidationResponseData> ValidatePlayStoreReceipt(std::string purchaseToken, std::string storeProductId,
        PurchaseKind kind, CancellationToken token = {}) override;
    IapTask<ValidationResponseData> ValidateStripeReceipt(
        std::string checkoutSessionId, CancellationToken token = {}) override;
    IapTask<std::vector<StripeProductInfo>> GetStripeProducts(
        InAppPurchasePlatform platform, CancellationToken token = {}) override;
    IapTask<ValidationResponseData> ValidateReceiptDebug(
        std::string checkoutSessionId, SimulatedValidationStatus status, CancellationToken token = {}) override;

private:
    std::shared_ptr<IIapClient> client;
    // Asked anew by each operation that needs the id, so one that becomes available later is
    // picked up without a new service.
    std::shared_ptr<IIdentityService> identityService;
};

// The order of use matters: sync, grant the pending deliveries, then acknowledge their ackIds. A
// bundle acknowledged first would no longer wait on the server, though the game had not granted it
// yet.
class IInventoryService {
public:
    virtual ~IInventoryService() = default;
    virtual bool IsReady() const = 0;
    virtual InventoryTask<std::vector<ItemType>> GetItemTypes(CancellationToken token = {}) = 0;
    virtual InventoryTask<SyncResponse> SyncInventoryAsync(CancellationToken token = {}) = 0;
    // Takes the ackId of each granted bundle, not its sourceReferenceId. An empty list is refused,
    // so skip the call when nothing was pending.
    virtual InventoryTask<> AcknowledgePendingDeliveryAsync(
        std::vector<std::string> ackIds, CancellationToken token = {}) = 0;
};

class IInventoryDebugService {
public:
    virtual ~IInventoryDebugService() = default;
    // Either part may be missing but not both: leave ownedItems unset to add deliveries only, or
    // pass an empty list to add owned items only.
    virtual InventoryTask<> AddItemsDebug(std::optional<Owned> ownedItems,
        std::vector<PendingDeliveryBundle> pendingDeliveryBundles, CancellationToken token = {}) = 0;
    virtual InventoryTask<> AddItemTypeDebug(std::vector<ItemType> itemTypes, CancellationToken token = {}) = 0;
    virtual InventoryTask<> DeleteItemTypeDebug(std::vector<std::string> itemTypeIds, CancellationToken token = {}) = 0;
    virtual InventoryTask<> UnlockPendingDeliveriesDebug(std::string targetUserId, CancellationToken token = {}) = 0;
};

// Built like IapService, with its own client and error enum, so the two services can be ready at
// different times.
class InventoryService final : public IInventoryService, public IInventoryDebugService {
public:
    // Throws ArgumentNullException on a null pointer, as the purchase service does.
    InventoryService(std::shared_ptr<IInventoryClient> client, std::shared_ptr<IIdentityService> identityService);
    // Covers the client only. GetItemTypes needs no more than that, while SyncInventoryAsync and
    // AddItemsDebug also need an installation id.
    bool IsReady() const override { return client->IsReady(); }
    InventoryTask<std::vector<ItemType>> GetItemTypes(CancellationToken token = {}) override;
    InventoryTask<SyncResponse> SyncInventoryAsync(CancellationToken token = {}) override;
    InventoryTask<> AcknowledgePendingDeliveryAsync(
        std::vector<std::string> ackIds, CancellationToken token = {}) override;
    InventoryTask<> AddItemsDebug(std::optional<Owned> ownedItems,
        std::vector<PendingDeliveryBundle> pendingDeliveryBundles, CancellationToken token = {}) override;
    InventoryTask<> AddItemTypeDebug(std::vector<ItemType> itemTypes, CancellationToken token = {}) override;
    InventoryTask<> DeleteItemTypeDebug(std::vector<std::string> itemTypeIds, CancellationToken token = {}) override;
    InventoryTask<> UnlockPendingDeliveriesDebug(std::string targetUserId, CancellationToken token = {}) override;

private:
    // Each operation takes its own share of this pointer, so the client outlives the calls still
    // under way.
    std::shared_ptr<IInventoryClient> client;
    std::shared_ptr<IIdentityService> identityService;
};

}
