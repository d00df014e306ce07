// The server's purchase and inventory services; one call for each operation. A record that isn't well formed
// fails the task with an ArgumentException, unsent; an answer that isn't, with an InvalidOperationException.
// The game registers neither: its own purchases are checked by the publisher's receipt service.
#pragma once
#include "backend/accounts/commerce/CommerceRecords.h"
#include "backend/core/NakamaServer.h"

namespace Nakama::Commerce {

class IIapClient : public INakamaClient {
public:
    virtual Task<std::string> CreateAppStoreCheckoutSession(std::string installationId, InAppPurchaseData purchase,
        std::optional<CheckoutSessionData> eventData, CancellationToken token = {}) = 0;
    virtual Task<std::string> CreatePlayStoreCheckoutSession(std::string installationId, InAppPurchaseData purchase,
        std::optional<CheckoutSessionData> eventData, CancellationToken token = {}) = 0;
    virtual Task<StripeCheckoutSessionResponse> CreateStripeCheckoutSession(std::string installationId,
        StripePurchaseData purchase, std::optional<CheckoutSessionData> eventData, InAppPurchasePlatform platform,
        CancellationToken token = {}) = 0;
    virtual Task<ValidationResponseData> ValidateAppStoreReceipt(
        std::string jwsTransaction, std::string installationId, CancellationToken token = {}) = 0;
    virtual Task<ValidationResponseData> ValidatePlayStoreReceipt(std::string purchaseToken, std::string storeProductId,
        std::string installationId, PurchaseKind kind, CancellationToken token = {}) = 0;
    virtual Task<ValidationResponseData> ValidateStripeReceipt(
        std::string checkoutSessionId, std::string installationId, CancellationToken token = {}) = 0;
    virtual Task<std::vector<StripeProductInfo>> GetStripeProducts(
        InAppPurchasePlatform platform, CancellationToken token = {}) = 0;
    virtual Task<ValidationResponseData> ValidateReceiptDebug(
        std::string checkoutSessionId, SimulatedValidationStatus status, CancellationToken token = {}) = 0;
};

class IInventoryClient : public INakamaClient {
public:
    virtual Task<std::vector<ItemType>> GetItemTypes(CancellationToken token = {}) = 0;
    // Items by their ids.
    virtual Task<SyncResponse> Sync(std::string installationId, CancellationToken token = {}) = 0;
    virtual Task<void> AcknowledgeDelivery(std::vector<std::string> acknowledgedIds, CancellationToken token = {}) = 0;
    virtual Task<void> AddItemsDebug(std::string installationId, Owned ownedItems,
        std::vector<PendingDeliveryBundle> pendingDeliveryBundles, CancellationToken token = {}) = 0;
    virtual Task<void> AddItemTypeDebug(std::vector<ItemType> itemTypes, CancellationToken token = {}) = 0;
    virtual Task<void> DeleteItemTypeDebug(std::vector<std::string> itemTypeIds, CancellationToken token = {}) = 0;
    virtual Task<void> UnlockPendingDeliveriesDebug(std::string targetUserId, CancellationToken token = {}) = 0;
};

std::shared_ptr<IIapClient> MakeIapClient();
std::shared_ptr<IInventoryClient> MakeInventoryClient();

}
