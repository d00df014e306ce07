#include "backend/accounts/commerce/CommerceClients.h"

#include "backend/accounts/WireMapping.h"
#include "backend/accounts/commerce/CommerceMapping.h"
#include "backend/core/GrpcClient.h"

namespace Nakama::Commerce {

using Iap = GrpcIapProtoMapper;
using Inventory = GrpcInventoryProtoMapper;

namespace {
class GrpcIapClient final : public GrpcClient<IIapClient> {
public:
    GrpcIapClient() : GrpcClient("nakama.api.InAppPurchase") {}

    Task<std::string> CreateAppStoreCheckoutSession(std::string installationId, InAppPurchaseData purchase,
        std::optional<CheckoutSessionData> eventData, CancellationToken token) override {
        return Checkout<wire::CreateAppStoreCheckoutSessionReq, wire::CreateAppStoreCheckoutSessionResp>(
            "CreateAppStoreCheckoutSession", installationId, purchase, eventData, token);
    }
    Task<std::string> CreatePlayStoreCheckoutSession(std::string installationId, InAppPurchaseData purchase,
        std::optional<CheckoutSessionData> eventData, CancellationToken token) override {
        return Checkout<wire::CreatePlayStoreCheckoutSessionReq, wire::CreatePlayStoreCheckoutSessionResp>(
            "CreatePlayStoreCheckoutSession", installationId, purchase, eventData, token);
    }
    Task<StripeCheckoutSessionResponse> CreateStripeCheckoutSession(std::string installationId,
        StripePurchaseData purchase, std::optional<CheckoutSessionData> eventData, InAppPurchasePlatform platform,
        CancellationToken token) override {
        return FailingAsTask([&] {
            auto request = CheckoutRequest<wire::CreateStripeCheckoutSessionReq>(
                installationId, Iap::MapStripePurchaseData(purchase), eventData);
            request.set_platform(Iap::MapInAppPurchasePlatform(platform));
            return SendAsUser<wire::CreateStripeCheckoutSessionResp>(
                "CreateStripeCheckoutSession", request, token, &Iap::MapCreateStripeCheckoutSessionResponse);
        });
    }
    Task<ValidationResponseData> ValidateAppStoreReceipt(
        std::string jwsTransaction, std::string installationId, CancellationToken token) override {
        wire::ValidateAppStoreReceiptReq request;
        request.set_jws_transaction(jwsTransaction);
        request.set_installation_id(installationId);
        return Validate<wire::ValidateAppStoreReceiptResp>("ValidateAppStoreReceipt", request, token);
    }
    Task<ValidationResponseData> ValidatePlayStoreReceipt(std::string purchaseToken, std::string storeProductId,
        std::string installationId, PurchaseKind kind, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::ValidatePlayStoreReceiptReq request;
            request.set_purchase_token(purchaseToken);
            request.set_store_product_id(storeProductId);
            request.set_installation_id(installationId);
            request.set_kind(Iap::MapPurchaseKind(kind));
            return Validate<wire::ValidatePlayStoreReceiptResp>("ValidatePlayStoreReceipt", request, token);
        });
    }
    Task<ValidationResponseData> ValidateStripeReceipt(
        std::string checkoutSessionId, std::string installationId, CancellationToken token) override {
        wire::ValidateStripeReceiptReq request;
        request.set_checkout_session_id(checkoutSessionId);
        request.set_installation_id(installationId);
        return Validate<wire::ValidateStripeReceiptResp>("ValidateStripeReceipt", request, token);
    }
    Task<std::vector<StripeProductInfo>> GetStripeProducts(
        InAppPurchasePlatform platform, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::GetStripeProductsReq request;
            request.set_platform(Iap::MapInAppPurchasePlatform(platform));
            return SendAsUser<wire::GetStripeProductsResp>(
                "GetStripeProducts", request, token, &Iap::MapStripeProducts);
        });
    }
    Task<ValidationResponseData> ValidateReceiptDebug(
        std::string checkoutSessionId, SimulatedValidationStatus status, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::InAppPurchaseValidateReceiptDebugReq request;
            request.set_checkout_session_id(checkoutSessionId);
            request.set_simulated_status(Iap::MapSimulatedValidationStatus(status));
            return Validate<wire::InAppPurchaseValidateReceiptDebugResp>("ValidateReceiptDebug", request, token);
        });
    }

private:
    template <class Request, class Purchase>
    static Request CheckoutRequest(const std::string& installationId, const Purchase& purchase,
        const std::optional<CheckoutSessionData>& eventData) {
        Request request;
        request.set_installation_id(installationId);
        *request.mutable_purchase() = purchase;
        if (eventData) *request.mutable_checkout_session_event_data() = Iap::MapCheckoutSessionData(*eventData);
        return request;
    }
    template <class Request, class Answer>
    Task<std::string> Checkout(const char* method, const std::string& installationId, const InAppPurchaseData& purchase,
        const std::optional<CheckoutSessionData>& eventData, const CancellationToken& token) const {
        return FailingAsTask([&] {
            const auto request =
                CheckoutRequest<Request>(installationId, Iap::MapInAppPurchaseData(purchase), eventData);
            return SendAsUser<Answer>(
                method, request, token, [](const Answer& answer) { return answer.checkout_session_id(); });
        });
    }
    template <class Answer>
    Task<ValidationResponseData> Validate(
        const char* method, const Message& request, const CancellationToken& token) const {
        return SendAsUser<Answer>(method, request, token, [](const Answer& answer) {
            return Iap::MapValidationResponseData(
                answer.has_validation_response_data() ? &answer.validation_response_data() : nullptr);
        });
    }
};

class GrpcInventoryClient final : public GrpcClient<IInventoryClient> {
public:
    GrpcInventoryClient() : GrpcClient("nakama.api.Inventory") {}

    Task<std::vector<ItemType>> GetItemTypes(CancellationToken token) override {
        return SendAsUser<wire::InventoryGetItemTypesResp>(
            "GetItemTypes", wire::InventoryGetItemTypesReq(), token, &Inventory::MapItemTypes);
    }
    Task<SyncResponse> Sync(std::string installationId, CancellationToken token) override {
        wire::InventorySyncReq request;
        request.set_installation_id(installationId);
        return SendAsUser<wire::InventorySyncResp>("Sync", request, token, &Inventory::MapSyncResponse);
    }
    Task<void> AcknowledgeDelivery(std::vector<std::string> acknowledgedIds, CancellationToken token) override {
        wire::InventoryAckDeliveryReq request;
        for (const std::string& id : acknowledgedIds) request.add_ack_ids(id);
        return SendAsUser<wire::InventoryAckDeliveryResp>("AckDelivery", request, token);
    }
    Task<void> AddItemsDebug(std::string installationId, Owned ownedItems,
        std::vector<PendingDeliveryBundle> deliveries, CancellationToken token) override {
        return FailingAsTask([&] {
            return SendAsUser<wire::AddInventoryItemsDebugResp>("AddInventoryItemsDebug",
                Inventory::MapAddInventoryItemsDebugReq(installationId, ownedItems, deliveries), token);
        });
    }
    Task<void> AddItemTypeDebug(std::vector<ItemType> itemTypes, CancellationToken token) override {
        return FailingAsTask([&] {
            return SendAsUser<wire::InventoryAddItemTypeDebugResp>(
                "AddInventoryItemTypeDebug", Inventory::MapInventoryAddItemTypeDebugReq(itemTypes), token);
        });
    }
    Task<void> DeleteItemTypeDebug(std::vector<std::string> itemTypeIds, CancellationToken token) override {
        wire::InventoryDeleteItemTypeDebugReq request;
        for (const std::string& id : itemTypeIds) request.add_item_type_ids(id);
        return SendAsUser<wire::InventoryDeleteItemTypeDebugResp>("DeleteInventoryItemTypeDebug", request, token);
    }
    Task<void> UnlockPendingDeliveriesDebug(std::string targetUserId, CancellationToken token) override {
        wire::UnlockPendingDeliveriesDebugReq request;
        request.set_target_user_id(targetUserId);
        return SendAsUser<wire::UnlockPendingDeliveriesDebugResp>("UnlockPendingDeliveriesDebug", request, token);
    }
};
}

std::shared_ptr<IIapClient> MakeIapClient() { return std::make_shared<GrpcIapClient>(); }
std::shared_ptr<IInventoryClient> MakeInventoryClient() { return std::make_shared<GrpcInventoryClient>(); }

}
