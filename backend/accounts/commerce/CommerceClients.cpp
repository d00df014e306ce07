#include "backend/accounts/commerce/CommerceClients.h"

#include "backend/accounts/WireMapping.h"
#include "backend/core/GrpcClient.h"
#include "iap.pb.h"
#include <set>

namespace Nakama::Commerce {

static void Require(bool holds, const char* message, const char* parameter) {
    if (!holds) throw ArgumentException(message, parameter);
}
[[noreturn]] static void ThrowContractViolation(const std::string& what) {
    throw InvalidOperationException(
        "Server returned " + what + ". This is a server contract violation and should never happen.");
}

// ---- Item sets on their way out. Purchases, owned items and bundles obey the same rules.

static int64_t Sum(int64_t a, int64_t b, const char* parameter) {
    int64_t sum = 0;
    Require(!__builtin_add_overflow(a, b, &sum), "Consumable.Quantity is too large", parameter);
    return sum;
}

static void Add(const ConsumableItem& item, wire::PurchaseConsumableItem& entry, const char* parameter) {
    entry.set_quantity(Sum(entry.quantity(), item.quantity, parameter));
}
static void Add(const ConsumableItem& item, wire::ConsumableInventoryItem& entry, const char* parameter) {
    entry.mutable_item()->set_item_type_id(item.itemTypeId);
    entry.mutable_item()->set_quantity(Sum(entry.item().quantity(), item.quantity, parameter));
}

static void Fill(const PurchaseExpiringItem& item, wire::PurchaseExpiringItem& entry, const char* parameter) {
    Require(item.durationSeconds > 0, "Expiring.DurationSeconds must be greater than 0", parameter);
    entry.set_quantity(item.quantity);
    entry.set_duration_seconds(item.durationSeconds);
}
static void Fill(const PendingExpiringItem& item, wire::PendingExpiringInventoryItem& entry, const char* parameter) {
    Require(item.durationSeconds > 0, "Expiring.DurationSeconds must be greater than 0", parameter);
    entry.set_item_type_id(item.itemTypeId);
    entry.set_duration_seconds(item.durationSeconds);
}
static void Fill(const OwnedExpiringItem& item, wire::OwnedExpiringInventoryItem& entry, const char* parameter) {
    Require(item.expiresAtUnix > 0, "Expiring.ExpiresAtUnix must be greater than 0", parameter);
    entry.set_item_type_id(item.itemTypeId);
    entry.set_expires_at_unix(item.expiresAtUnix);
}

template <class Expiring, class Wire>
static void MapItemSet(const ItemSet<Expiring>& items, Wire& made, const char* parameter) {
    static constexpr const char* oneListOnly =
        "An item type id must appear in only one of the Consumables, Expiring, or Permanent lists";
    for (const ConsumableItem& item : items.consumables) {
        Require(!item.itemTypeId.empty(), "Consumable.ItemTypeId cannot be null or empty", parameter);
        Require(item.quantity > 0, "Consumable.Quantity must be greater than 0", parameter);
        Add(item, (*made.mutable_consumables())[item.itemTypeId], parameter);
    }
    for (const Expiring& item : items.expiring) {
        Require(!item.itemTypeId.empty(), "Expiring.ItemTypeId cannot be null or empty", parameter);
        Require(!made.consumables().contains(item.itemTypeId), oneListOnly, parameter);
        const bool isRepeated = made.expiring().contains(item.itemTypeId);
        Fill(item, (*made.mutable_expiring())[item.itemTypeId], parameter);
        Require(!isRepeated, "Expiring.ItemTypeId must be unique within the Expiring items list", parameter);
    }
    for (const PermanentItem& item : items.permanent) {
        Require(!item.itemTypeId.empty(), "Permanent.ItemTypeId cannot be null or empty", parameter);
        Require(!made.consumables().contains(item.itemTypeId) && !made.expiring().contains(item.itemTypeId),
            oneListOnly, parameter);
        [[maybe_unused]] auto& entry = (*made.mutable_permanent())[item.itemTypeId];
        if constexpr (!std::is_same_v<Wire, wire::PurchaseItems>) entry.set_item_type_id(item.itemTypeId);
    }
}

// ---- Item sets as they arrive

static ConsumableItem ItemOf(const wire::ConsumableInventoryItem& entry) {
    if (!entry.has_item()) ThrowContractViolation("a consumable inventory item with no item payload");
    return {entry.item().item_type_id(), entry.item().quantity()};
}
static PendingExpiringItem ItemOf(const wire::PendingExpiringInventoryItem& entry) {
    return {entry.item_type_id(), entry.duration_seconds()};
}
static OwnedExpiringItem ItemOf(const wire::OwnedExpiringInventoryItem& entry) {
    return {entry.item_type_id(), entry.expires_at_unix()};
}
static PermanentItem ItemOf(const wire::PendingPermanentInventoryItem& entry) { return {entry.item_type_id()}; }
static PermanentItem ItemOf(const wire::OwnedPermanentInventoryItem& entry) { return {entry.item_type_id()}; }

// A map has no order of its own, so its keys give one. The ids come from the values.
template <class Entry> static auto ItemsOf(const google::protobuf::Map<std::string, Entry>& entries) {
    std::set<std::string> keys;
    for (const auto& entry : entries) keys.insert(entry.first);
    std::vector<decltype(ItemOf(Entry()))> items;
    for (const std::string& key : keys) items.push_back(ItemOf(entries.at(key)));
    return items;
}

template <class Set, class Wire> static Set ItemSetOf(const Wire& items) {
    return {ItemsOf(items.consumables()), ItemsOf(items.expiring()), ItemsOf(items.permanent())};
}

// ---- Deliveries and item types

static std::vector<PendingDeliveryBundle> MapPendingDeliveries(
    const google::protobuf::RepeatedPtrField<wire::InventoryPendingDeliveryBundle>& deliveries) {
    std::vector<PendingDeliveryBundle> made;
    for (const wire::InventoryPendingDeliveryBundle& delivery : deliveries)
        made.push_back({ItemSetOf<Bundle>(delivery.bundle()), SameAnswer(delivery.source(), Source::Gift, "source"),
            delivery.source_reference_id(), delivery.ack_id(),
            delivery.has_store_transaction_id() ? std::optional(delivery.store_transaction_id()) : std::nullopt});
    return made;
}

static void MapPendingDeliveryBundle(
    const PendingDeliveryBundle& delivery, wire::InventoryPendingDeliveryBundle& made) {
    MapItemSet(delivery.bundle, *made.mutable_bundle(), "bundle");
    made.set_source(SameArgument(delivery.source, wire::InventoryPendingDeliveryBundle::SOURCE_GIFT, "source"));
    made.set_source_reference_id(delivery.sourceReferenceId);
    made.set_ack_id(delivery.ackId);
    if (delivery.storeTransactionId) made.set_store_transaction_id(*delivery.storeTransactionId);
    Require(!delivery.bundle.IsEmpty(),
        "PendingDeliveryBundle.Bundle must contain at least one Consumables, Expiring, or Permanent item",
        "pendingDeliveryBundle");
}

static SyncResponse MapSyncResponse(const wire::InventorySyncResp& answer) {
    return {ItemSetOf<Owned>(answer.owned()), MapPendingDeliveries(answer.pending_deliveries().purchases())};
}

static std::vector<ItemType> MapItemTypes(const wire::InventoryGetItemTypesResp& answer) {
    std::vector<ItemType> types;
    for (const wire::InventoryItemType& type : answer.item_types())
        types.push_back({type.id(), type.description(),
            SameAnswer(type.consumption_type(), ConsumptionType::NonConsumable, "consumptionType")});
    return types;
}

static void MapItemType(const ItemType& type, wire::InventoryItemType& made) {
    Require(!type.id.empty(), "ItemType.Id cannot be null or empty", "inventoryItemType");
    made.set_id(type.id);
    made.set_description(type.description);
    made.set_consumption_type(SameArgument(
        type.consumptionType, wire::InventoryItemType::CONSUMPTION_TYPE_NON_CONSUMABLE, "consumptionType"));
}

// ---- Purchases

static void MapInAppPurchaseIntent(const InAppPurchaseIntent& intent, wire::InAppPurchaseIntent& made) {
    const SubscriptionPurchaseData& subscription = intent.subscriptionPurchase;
    if (intent.kind == PurchaseKind::Subscription) {
        Require(intent.oneTimePurchase.IsEmpty(), "Subscription intent must not set OneTimePurchase", "intent");
        made.set_kind(wire::PURCHASE_KIND_SUBSCRIPTION);
        MapItemSet(
            subscription.renewableItems, *made.mutable_subscription_purchase()->mutable_renewable_items(), "items");
        MapItemSet(subscription.bonusItems, *made.mutable_subscription_purchase()->mutable_bonus_items(), "items");
        Require(!subscription.renewableItems.IsEmpty(), "SubscriptionPurchase must contain at least one RenewableItem",
            "intent");
    } else if (intent.kind == PurchaseKind::OneTime) {
        Require(subscription.renewableItems.IsEmpty() && subscription.bonusItems.IsEmpty(),
            "OneTime intent must not set SubscriptionPurchase", "intent");
        MapItemSet(intent.oneTimePurchase, *made.mutable_one_time_purchase()->mutable_items(), "items");
        Require(!intent.oneTimePurchase.IsEmpty(),
            "OneTimePurchase must contain at least one Consumables, Expiring, or Permanent item", "intent");
    } else throw ArgumentOutOfRangeException("intent", Format("Unsupported Kind: {0}", intent.kind));
}

template <class Purchase, class Wire> static void MapPurchaseData(const Purchase& purchase, Wire& made) {
    Require(!purchase.productId.empty(), "ProductId cannot be null or empty", "purchase");
    made.set_store_product_id(purchase.productId);
    if constexpr (std::is_same_v<Purchase, StripePurchaseData>) {
        Require(!purchase.priceId.empty(), "PriceId cannot be null or empty", "purchase");
        made.set_price_id(purchase.priceId);
    }
    Require(purchase.intent.has_value(), "InAppPurchaseIntent cannot be null", "intent");
    MapInAppPurchaseIntent(*purchase.intent, *made.mutable_intent());
}

// Empty texts and zeros are sent as present; blocks that aren't set are left out.
static void MapMetadataData(const VerificationData& data, wire::Metadata& made) {
    made.set_placement(data.placement);
    made.set_discount(data.discount);
    made.set_product_family(data.productFamily);
    made.set_connectivity(data.connectivity);
    made.set_session_length_seconds(data.sessionLengthSeconds);
    made.set_price(data.price);
    made.set_currency(data.currency);
    made.set_product_name(data.productName);
    if (const auto& session = data.ombrelSessionData) {
        wire::OmbrelSessionData& block = *made.mutable_ombrel_session_data();
        block.set_ab_test_uuid(session->abTestUuid);
        block.set_cohort_uuid(session->cohortUuid);
        block.set_segment_uuid(session->segmentUuid);
        block.set_version_uuid(session->versionUuid);
        block.set_ab_test_version_number(session->abTestVersionNumber);
    }
    if (data.adjustData) {
        made.mutable_adjust_data()->set_app_token(data.adjustData->appToken);
        made.mutable_adjust_data()->set_ad_id(data.adjustData->adId);
    }
    if (data.context) ProtobufExtensions::StructFromDict(*data.context, *made.mutable_context());
}

template <class Request, class Purchase>
static Request CheckoutRequest(
    const std::string& installationId, const Purchase& purchase, const std::optional<CheckoutSessionData>& eventData) {
    Request request;
    request.set_installation_id(installationId);
    MapPurchaseData(purchase, *request.mutable_purchase());
    if (!eventData) return request;
    wire::CheckoutSessionData& made = *request.mutable_checkout_session_event_data();
    made.set_purchase_trace_id(eventData->purchaseTraceId);
    if (eventData->verificationData) MapMetadataData(*eventData->verificationData, *made.mutable_metadata());
    return request;
}

static wire::InAppPurchasePlatform MapInAppPurchasePlatform(InAppPurchasePlatform platform) {
    return SameArgument(platform, wire::PLATFORM_ANDROID, "platform");
}

template <class Answer> static ValidationResponseData MapValidationResponseData(const Answer& answer) {
    if (!answer.has_validation_response_data())
        ThrowContractViolation("a receipt-validation response with no ValidationResponseData payload");
    const wire::ValidationResponseData& data = answer.validation_response_data();
    return {SameAnswer(data.status(), ValidationStatus::Delayed, "status"),
        MapPendingDeliveries(data.reward_data().pending())};
}

static std::vector<StripeProductInfo> MapStripeProducts(const wire::GetStripeProductsResp& answer) {
    std::vector<StripeProductInfo> products;
    for (const wire::StripeProductInfo& product : answer.products())
        products.push_back({product.sku(), product.price_id(), product.title(), product.description(),
            product.unit_amount(), product.currency()});
    return products;
}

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
            auto request = CheckoutRequest<wire::CreateStripeCheckoutSessionReq>(installationId, purchase, eventData);
            request.set_platform(MapInAppPurchasePlatform(platform));
            return SendAsUser<wire::CreateStripeCheckoutSessionResp>(
                "CreateStripeCheckoutSession", request, token, [](const auto& answer) {
                    return StripeCheckoutSessionResponse{answer.checkout_session_id(), answer.checkout_url()};
                });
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
            request.set_kind(SameArgument(kind, wire::PURCHASE_KIND_SUBSCRIPTION, "kind"));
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
            request.set_platform(MapInAppPurchasePlatform(platform));
            return SendAsUser<wire::GetStripeProductsResp>("GetStripeProducts", request, token, &MapStripeProducts);
        });
    }
    Task<ValidationResponseData> ValidateReceiptDebug(
        std::string checkoutSessionId, SimulatedValidationStatus status, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::InAppPurchaseValidateReceiptDebugReq request;
            request.set_checkout_session_id(checkoutSessionId);
            request.set_simulated_status(
                SameArgument(status, wire::InAppPurchaseValidateReceiptDebugReq::DELAYED, "status"));
            return Validate<wire::InAppPurchaseValidateReceiptDebugResp>("ValidateReceiptDebug", request, token);
        });
    }

private:
    template <class Request, class Answer>
    Task<std::string> Checkout(const char* method, const std::string& installationId, const InAppPurchaseData& purchase,
        const std::optional<CheckoutSessionData>& eventData, const CancellationToken& token) const {
        return FailingAsTask([&] {
            return SendAsUser<Answer>(method, CheckoutRequest<Request>(installationId, purchase, eventData), token,
                [](const Answer& answer) { return answer.checkout_session_id(); });
        });
    }
    template <class Answer>
    Task<ValidationResponseData> Validate(
        const char* method, const Message& request, const CancellationToken& token) const {
        return SendAsUser<Answer>(method, request, token, &MapValidationResponseData<Answer>);
    }
};

class GrpcInventoryClient final : public GrpcClient<IInventoryClient> {
public:
    GrpcInventoryClient() : GrpcClient("nakama.api.Inventory") {}

    Task<std::vector<ItemType>> GetItemTypes(CancellationToken token) override {
        return SendAsUser<wire::InventoryGetItemTypesResp>(
            "GetItemTypes", wire::InventoryGetItemTypesReq(), token, &MapItemTypes);
    }
    Task<SyncResponse> Sync(std::string installationId, CancellationToken token) override {
        wire::InventorySyncReq request;
        request.set_installation_id(installationId);
        return SendAsUser<wire::InventorySyncResp>("Sync", request, token, &MapSyncResponse);
    }
    Task<void> AcknowledgeDelivery(std::vector<std::string> acknowledgedIds, CancellationToken token) override {
        wire::InventoryAckDeliveryReq request;
        for (const std::string& id : acknowledgedIds) request.add_ack_ids(id);
        return SendAsUser<wire::InventoryAckDeliveryResp>("AckDelivery", request, token);
    }
    Task<void> AddItemsDebug(std::string installationId, Owned ownedItems,
        std::vector<PendingDeliveryBundle> deliveries, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::AddInventoryItemsDebugReq request;
            request.set_installation_id(installationId);
            MapItemSet(ownedItems, *request.mutable_owned(), "owned");
            wire::InventoryPendingDeliveries& pending = *request.mutable_pending_deliveries();
            for (const PendingDeliveryBundle& delivery : deliveries)
                MapPendingDeliveryBundle(delivery, *pending.add_purchases());
            Require(!ownedItems.IsEmpty() || !deliveries.empty(),
                "ownedItems and pendingDeliveryBundles cannot both be empty: you should have at least 1 owned item or pending delivery",
                "ownedItems");
            return SendAsUser<wire::AddInventoryItemsDebugResp>("AddInventoryItemsDebug", request, token);
        });
    }
    Task<void> AddItemTypeDebug(std::vector<ItemType> itemTypes, CancellationToken token) override {
        return FailingAsTask([&] {
            Require(!itemTypes.empty(), "itemTypes cannot be null or empty", "itemTypes");
            wire::InventoryAddItemTypeDebugReq request;
            for (const ItemType& type : itemTypes) MapItemType(type, *request.add_item_types());
            return SendAsUser<wire::InventoryAddItemTypeDebugResp>("AddInventoryItemTypeDebug", request, token);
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
