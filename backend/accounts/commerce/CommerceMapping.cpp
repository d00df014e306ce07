#include "backend/accounts/commerce/CommerceMapping.h"

#include "backend/accounts/WireMapping.h"
#include <set>

namespace Nakama::Commerce {

static void Require(bool holds, const char* message, const char* parameter) {
    if (!holds) throw ArgumentException(message, parameter);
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
    if (!entry.has_item())
        throw InvalidOperationException(
            "Server returned a consumable inventory item with no item payload. This is a server contract violation and should never happen.");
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

using Deliveries = google::protobuf::RepeatedPtrField<wire::InventoryPendingDeliveryBundle>;

PendingDeliveryBundle GrpcInventoryProtoMapper::MapPendingDeliveryBundle(
    const wire::InventoryPendingDeliveryBundle& delivery) {
    return {ItemSetOf<Bundle>(delivery.bundle()), SameAnswer(delivery.source(), Source::Gift, "source"),
        delivery.source_reference_id(), delivery.ack_id(),
        delivery.has_store_transaction_id() ? std::optional(delivery.store_transaction_id()) : std::nullopt};
}

static std::vector<PendingDeliveryBundle> MapPendingDeliveries(const Deliveries& deliveries) {
    std::vector<PendingDeliveryBundle> made;
    for (const auto& delivery : deliveries)
        made.push_back(GrpcInventoryProtoMapper::MapPendingDeliveryBundle(delivery));
    return made;
}

SyncResponse GrpcInventoryProtoMapper::MapSyncResponse(const wire::InventorySyncResp& response) {
    return {ItemSetOf<Owned>(response.owned()), MapPendingDeliveries(response.pending_deliveries().purchases())};
}

std::vector<ItemType> GrpcInventoryProtoMapper::MapItemTypes(const wire::InventoryGetItemTypesResp& response) {
    std::vector<ItemType> types;
    for (const wire::InventoryItemType& type : response.item_types())
        types.push_back({type.id(), type.description(),
            SameAnswer(type.consumption_type(), ConsumptionType::NonConsumable, "consumptionType")});
    return types;
}

static void Fill(const PendingDeliveryBundle& delivery, wire::InventoryPendingDeliveryBundle& made) {
    MapItemSet(delivery.bundle, *made.mutable_bundle(), "bundle");
    made.set_source(SameArgument(delivery.source, wire::InventoryPendingDeliveryBundle::SOURCE_GIFT, "source"));
    made.set_source_reference_id(delivery.sourceReferenceId);
    made.set_ack_id(delivery.ackId);
    if (delivery.storeTransactionId) made.set_store_transaction_id(*delivery.storeTransactionId);
    Require(!delivery.bundle.IsEmpty(),
        "PendingDeliveryBundle.Bundle must contain at least one Consumables, Expiring, or Permanent item",
        "pendingDeliveryBundle");
}

wire::AddInventoryItemsDebugReq GrpcInventoryProtoMapper::MapAddInventoryItemsDebugReq(
    const std::string& installationId, const Owned& ownedItems,
    const std::vector<PendingDeliveryBundle>& pendingDeliveryBundles) {
    wire::AddInventoryItemsDebugReq request;
    request.set_installation_id(installationId);
    MapItemSet(ownedItems, *request.mutable_owned(), "owned");
    wire::InventoryPendingDeliveries& pending = *request.mutable_pending_deliveries();
    for (const PendingDeliveryBundle& delivery : pendingDeliveryBundles) Fill(delivery, *pending.add_purchases());
    Require(!ownedItems.IsEmpty() || !pendingDeliveryBundles.empty(),
        "ownedItems and pendingDeliveryBundles cannot both be empty: you should have at least 1 owned item or pending delivery",
        "ownedItems");
    return request;
}

wire::InventoryAddItemTypeDebugReq GrpcInventoryProtoMapper::MapInventoryAddItemTypeDebugReq(
    const std::vector<ItemType>& itemTypes) {
    Require(!itemTypes.empty(), "itemTypes cannot be null or empty", "itemTypes");
    wire::InventoryAddItemTypeDebugReq request;
    for (const ItemType& type : itemTypes) {
        Require(!type.id.empty(), "ItemType.Id cannot be null or empty", "inventoryItemType");
        wire::InventoryItemType& made = *request.add_item_types();
        made.set_id(type.id);
        made.set_description(type.description);
        made.set_consumption_type(SameArgument(
            type.consumptionType, wire::InventoryItemType::CONSUMPTION_TYPE_NON_CONSUMABLE, "consumptionType"));
    }
    return request;
}

// ---- Purchases

static wire::InAppPurchaseIntent MapInAppPurchaseIntent(const std::optional<InAppPurchaseIntent>& intent) {
    Require(intent.has_value(), "InAppPurchaseIntent cannot be null", "intent");
    const SubscriptionPurchaseData& subscription = intent->subscriptionPurchase;
    wire::InAppPurchaseIntent made;
    if (intent->kind == PurchaseKind::Subscription) {
        Require(intent->oneTimePurchase.IsEmpty(), "Subscription intent must not set OneTimePurchase", "intent");
        made.set_kind(wire::PURCHASE_KIND_SUBSCRIPTION);
        MapItemSet(
            subscription.renewableItems, *made.mutable_subscription_purchase()->mutable_renewable_items(), "items");
        MapItemSet(subscription.bonusItems, *made.mutable_subscription_purchase()->mutable_bonus_items(), "items");
        Require(!subscription.renewableItems.IsEmpty(), "SubscriptionPurchase must contain at least one RenewableItem",
            "intent");
    } else if (intent->kind == PurchaseKind::OneTime) {
        Require(subscription.renewableItems.IsEmpty() && subscription.bonusItems.IsEmpty(),
            "OneTime intent must not set SubscriptionPurchase", "intent");
        MapItemSet(intent->oneTimePurchase, *made.mutable_one_time_purchase()->mutable_items(), "items");
        Require(!intent->oneTimePurchase.IsEmpty(),
            "OneTimePurchase must contain at least one Consumables, Expiring, or Permanent item", "intent");
    } else throw ArgumentOutOfRangeException("intent", Format("Unsupported Kind: {0}", intent->kind));
    return made;
}

wire::InAppPurchaseData GrpcIapProtoMapper::MapInAppPurchaseData(const InAppPurchaseData& purchase) {
    Require(!purchase.productId.empty(), "ProductId cannot be null or empty", "purchase");
    wire::InAppPurchaseData made;
    made.set_store_product_id(purchase.productId);
    *made.mutable_intent() = MapInAppPurchaseIntent(purchase.intent);
    return made;
}

wire::StripePurchaseData GrpcIapProtoMapper::MapStripePurchaseData(const StripePurchaseData& purchase) {
    Require(!purchase.productId.empty(), "ProductId cannot be null or empty", "purchase");
    Require(!purchase.priceId.empty(), "PriceId cannot be null or empty", "purchase");
    wire::StripePurchaseData made;
    made.set_store_product_id(purchase.productId);
    made.set_price_id(purchase.priceId);
    *made.mutable_intent() = MapInAppPurchaseIntent(purchase.intent);
    return made;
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

wire::CheckoutSessionData GrpcIapProtoMapper::MapCheckoutSessionData(const CheckoutSessionData& checkoutSessionData) {
    wire::CheckoutSessionData made;
    made.set_purchase_trace_id(checkoutSessionData.purchaseTraceId);
    if (checkoutSessionData.verificationData)
        MapMetadataData(*checkoutSessionData.verificationData, *made.mutable_metadata());
    return made;
}

wire::InAppPurchasePlatform GrpcIapProtoMapper::MapInAppPurchasePlatform(InAppPurchasePlatform platform) {
    return SameArgument(platform, wire::PLATFORM_ANDROID, "platform");
}
wire::PurchaseKind GrpcIapProtoMapper::MapPurchaseKind(PurchaseKind kind) {
    return SameArgument(kind, wire::PURCHASE_KIND_SUBSCRIPTION, "kind");
}
GrpcIapProtoMapper::SimulatedStatus GrpcIapProtoMapper::MapSimulatedValidationStatus(SimulatedValidationStatus status) {
    return SameArgument(status, wire::InAppPurchaseValidateReceiptDebugReq::DELAYED, "status");
}

ValidationResponseData GrpcIapProtoMapper::MapValidationResponseData(const wire::ValidationResponseData* response) {
    if (!response)
        throw InvalidOperationException(
            "Server returned a receipt-validation response with no ValidationResponseData payload. This is a server contract violation and should never happen.");
    return {SameAnswer(response->status(), ValidationStatus::Delayed, "status"),
        MapPendingDeliveries(response->reward_data().pending())};
}

StripeCheckoutSessionResponse GrpcIapProtoMapper::MapCreateStripeCheckoutSessionResponse(
    const wire::CreateStripeCheckoutSessionResp& response) {
    return {response.checkout_session_id(), response.checkout_url()};
}

std::vector<StripeProductInfo> GrpcIapProtoMapper::MapStripeProducts(const wire::GetStripeProductsResp& response) {
    std::vector<StripeProductInfo> products;
    for (const wire::StripeProductInfo& product : response.products())
        products.push_back({product.sku(), product.price_id(), product.title(), product.description(),
            product.unit_amount(), product.currency()});
    return products;
}

}
