// Between commerce records and wire messages; for .cpp files only. A record that isn't well formed is an
// ArgumentException, an answer that breaks the server's contract an InvalidOperationException.
#pragma once
#include "backend/accounts/commerce/CommerceRecords.h"
#include "iap.pb.h"

namespace wire = nakama::api;

namespace Nakama::Commerce {

struct GrpcInventoryProtoMapper {
    static SyncResponse MapSyncResponse(const wire::InventorySyncResp& response);
    static std::vector<ItemType> MapItemTypes(const wire::InventoryGetItemTypesResp& response);
    static PendingDeliveryBundle MapPendingDeliveryBundle(const wire::InventoryPendingDeliveryBundle& delivery);

    // What testers put on the server.
    static wire::AddInventoryItemsDebugReq MapAddInventoryItemsDebugReq(const std::string& installationId,
        const Owned& ownedItems, const std::vector<PendingDeliveryBundle>& pendingDeliveryBundles);
    static wire::InventoryAddItemTypeDebugReq MapInventoryAddItemTypeDebugReq(const std::vector<ItemType>& itemTypes);
};

struct GrpcIapProtoMapper {
    using SimulatedStatus = wire::InAppPurchaseValidateReceiptDebugReq::SimulatedStatus;

    static wire::InAppPurchaseData MapInAppPurchaseData(const InAppPurchaseData& purchase);
    static wire::StripePurchaseData MapStripePurchaseData(const StripePurchaseData& purchase);
    static wire::CheckoutSessionData MapCheckoutSessionData(const CheckoutSessionData& checkoutSessionData);
    static wire::InAppPurchasePlatform MapInAppPurchasePlatform(InAppPurchasePlatform platform);
    static wire::PurchaseKind MapPurchaseKind(PurchaseKind kind);
    static SimulatedStatus MapSimulatedValidationStatus(SimulatedValidationStatus status);

    // A missing response breaks the contract.
    static ValidationResponseData MapValidationResponseData(const wire::ValidationResponseData* response);
    static StripeCheckoutSessionResponse MapCreateStripeCheckoutSessionResponse(
        const wire::CreateStripeCheckoutSessionResp& response);
    static std::vector<StripeProductInfo> MapStripeProducts(const wire::GetStripeProductsResp& response);
};

}
