/*
 * Answers purchase and inventory calls from maps in memory, with handlers that the constructor
 * registers on the backend. A checkout call stores what is to be bought and by whom. A validation
 * call then ties a receipt to that checkout and turns its items into a pending delivery in the
 * buyer's inventory, and an acknowledgement moves that delivery into what the player owns. Each
 * step depends on the one before, while a sync may come at any point and returns the inventory as
 * it stands. The debug calls write to inventories directly, without a checkout, and item types
 * form a separate list that the other calls don't consult.
 */
#include "backend/standin/StandInBackend.h"
#include "backend/standin/StoredMessages.h"
#include "engine/base/StoredJson.h"
#include "iap.pb.h"

namespace wire = nakama::api;

namespace Nakama {

namespace {
// Purchases and inventories. Every receipt is good that meets an open checkout of its caller: what that was to
// give waits as a delivery, and is owned once it is acknowledged. A receipt pays once, however often it is shown.
class StandInCommerce final : public StandInService {
public:
    explicit StandInCommerce(StandInBackend& backend) : backend(backend) {
        AddCheckouts();
        AddValidations();
        AddInventory();
        AddItemTypes();
    }
    // Protobuf messages go through SaveMessages and the plain text maps through ToStoredJson. Load
    // reads the same keys, so a map that is added here has to be added there too.
    JsonValue Save() const override {
        return JsonValue::Object({{"inventories", SaveMessages(inventories)}, {"itemTypes", SaveMessages(itemTypes)},
            {"checkouts", SaveMessages(checkouts)}, {"buyers", ToStoredJson(buyers)},
            {"receipts", ToStoredJson(receipts)}});
    }
    void Load(const JsonValue& json) override {
        LoadMessages(json["inventories"], inventories);
        LoadMessages(json["itemTypes"], itemTypes);
        LoadMessages(json["checkouts"], checkouts);
        buyers = FromStoredJson<Texts>(json["buyers"]);
        receipts = FromStoredJson<Texts>(json["receipts"]);
    }
    // Only the inventory goes. The account's checkouts stay, because their number decides the next
    // checkout id, and so do the receipts that have paid them.
    void OnAccountDeleted(const std::string& userId) override { inventories.erase(userId); }

private:
    using Texts = std::map<std::string, std::string>;
    using Validation = wire::ValidationResponseData;

    // ---- Purchases

    template <class Request, class Answer> void OnCheckout(const std::string& method) {
        backend.On<Request, Answer>("InAppPurchase/" + method, [this](auto& request, auto& answer, auto& call) {
            // The number is taken from how many checkouts are stored, and none is ever removed, so
            // ids don't repeat, even after Load. With three stored, the next is checkout-4; had
            // the first been erased, the next would be checkout-3 and overwrite one that exists.
            const std::string id = "checkout-" + std::to_string(checkouts.size() + 1);
            checkouts[id].set_store_product_id(request.purchase().store_product_id());
            *checkouts[id].mutable_intent() = request.purchase().intent();
            buyers[id] = call.userId;
            answer.set_checkout_session_id(id);
            // The answers share no base with a URL field, so the field is tested for at compile
            // time and this line vanishes for answers without one.
            if constexpr (requires { answer.checkout_url(); }) answer.set_checkout_url("https://example.com/pay/" + id);
        });
    }

    void AddCheckouts() {
        OnCheckout<wire::CreateAppStoreCheckoutSessionReq, wire::CreateAppStoreCheckoutSessionResp>(
            "CreateAppStoreCheckoutSession");
        OnCheckout<wire::CreatePlayStoreCheckoutSessionReq, wire::CreatePlayStoreCheckoutSessionResp>(
            "CreatePlayStoreCheckoutSession");
        OnCheckout<wire::CreateStripeCheckoutSessionReq, wire::CreateStripeCheckoutSessionResp>(
            "CreateStripeCheckoutSession");
        backend.On<wire::GetStripeProductsReq, wire::GetStripeProductsResp>(
            "InAppPurchase/GetStripeProducts", [](auto&, auto& answer, auto&) {
                wire::StripeProductInfo& product = *answer.add_products();
                product.set_sku("coins");
                product.set_price_id("price-coins");
                product.set_title("Coins");
                product.set_description("A bag of coins");
                product.set_unit_amount(199);
                product.set_currency("eur");
            });
    }

    // The map leads from receipt to checkout, so the question in the other direction needs a walk
    // through its values.
    bool IsPaid(const std::string& checkoutId) const {
        for (const auto& [receipt, paid] : receipts)
            if (paid == checkoutId) return true;
        return false;
    }

    // The checkout that a store's receipt has paid, else an open one of that product; of any, when none is named.
    std::string CheckoutOf(const std::string& receipt, const std::string& userId, const std::string& productId) {
        // Looking here first leads a repeated receipt back to its own checkout, where it would
        // otherwise use up another open one. The buyer isn't compared at this point: Validate does
        // that, and so refuses a receipt that another user has paid with.
        if (receipts.contains(receipt)) return receipts[receipt];
        for (const auto& [id, purchase] : checkouts)
            if (buyers[id] == userId && !IsPaid(id) && (productId.empty() || purchase.store_product_id() == productId))
                return id;
        return "";
    }

    // Consumables add up when several lists name the same item, so 5 from one list and 2 from
    // another make 7. For an expiring item the duration of the last list replaces the earlier one,
    // and a permanent item is simply present.
    static void AddToBundle(const wire::PurchaseItems& items, wire::InventoryBundle& bundle) {
        for (const auto& [id, item] : items.consumables())
            AddQuantity((*bundle.mutable_consumables())[id], id, item.quantity());
        for (const auto& [id, item] : items.expiring()) {
            (*bundle.mutable_expiring())[id].set_item_type_id(id);
            (*bundle.mutable_expiring())[id].set_duration_seconds(item.duration_seconds());
        }
        for (const auto& entry : items.permanent())
            (*bundle.mutable_permanent())[entry.first].set_item_type_id(entry.first);
    }

    Validation Validate(const std::string& userId, const std::string& checkoutId, const std::string& receipt) {
        Validation result;
        // Nothing has been changed yet when this fails, so a checkout that is unknown or belongs
        // to someone else leaves neither a receipt nor an inventory behind.
        if (!buyers.contains(checkoutId) || buyers[checkoutId] != userId) {
            result.set_status(Validation::FAILURE);
            return result;
        }
        wire::InventoryPendingDeliveries& pending = *inventories[userId].mutable_pending_deliveries();
        // This block runs once for a checkout, because storing the receipt is what makes IsPaid
        // true. A later validation skips it and still succeeds.
        if (!IsPaid(checkoutId)) {
            receipts[receipt] = checkoutId;
            wire::InventoryPendingDeliveryBundle& delivery = *pending.add_purchases();
            delivery.set_source_reference_id(checkoutId);
            delivery.set_ack_id("ack-" + checkoutId);
            const wire::InAppPurchaseIntent& intent = checkouts[checkoutId].intent();
            // An intent without one of these parts yields an empty default message, so its list
            // adds nothing and the kind of purchase needn't be checked.
            AddToBundle(intent.one_time_purchase().items(), *delivery.mutable_bundle());
            AddToBundle(intent.subscription_purchase().renewable_items(), *delivery.mutable_bundle());
            AddToBundle(intent.subscription_purchase().bonus_items(), *delivery.mutable_bundle());
        }
        // The answer is read from the inventory, not from the block above, so a repeated
        // validation reports the delivery again while it waits. After the acknowledgement it
        // reports success with nothing pending.
        for (const wire::InventoryPendingDeliveryBundle& delivery : pending.purchases())
            if (delivery.source_reference_id() == checkoutId) *result.mutable_reward_data()->add_pending() = delivery;
        return result;
    }

    template <class Request, class Answer, class Decide> void OnValidation(const std::string& method, Decide decide) {
        backend.On<Request, Answer>("InAppPurchase/" + method, [decide](auto& request, auto& answer, auto& call) {
            *answer.mutable_validation_response_data() = decide(request, call.userId);
        });
    }

    void AddValidations() {
        OnValidation<wire::ValidateAppStoreReceiptReq, wire::ValidateAppStoreReceiptResp>(
            "ValidateAppStoreReceipt", [this](auto& request, auto& userId) {
                // This request is matched without a product, so the receipt pays an open checkout
                // of the caller whatever product it was for.
                return Validate(userId, CheckoutOf(request.jws_transaction(), userId, ""), request.jws_transaction());
            });
        OnValidation<wire::ValidatePlayStoreReceiptReq, wire::ValidatePlayStoreReceiptResp>(
            "ValidatePlayStoreReceipt", [this](auto& request, auto& userId) {
                return Validate(userId, CheckoutOf(request.purchase_token(), userId, request.store_product_id()),
                    request.purchase_token());
            });
        OnValidation<wire::ValidateStripeReceiptReq, wire::ValidateStripeReceiptResp>(
            "ValidateStripeReceipt", [this](auto& request, auto& userId) {
                // The session id serves as both checkout and receipt, so no search is needed and a
                // repeated call meets the same entry.
                return Validate(userId, request.checkout_session_id(), request.checkout_session_id());
            });
        OnValidation<wire::InAppPurchaseValidateReceiptDebugReq, wire::InAppPurchaseValidateReceiptDebugResp>(
            "ValidateReceiptDebug", [this](auto& request, auto& userId) {
                // Up to SUCCESS the debug call does a real validation with a delivery. Beyond it
                // nothing is stored, and the simulated status is lowered by one because the two
                // enums are offset by one.
                if (request.simulated_status() <= request.SUCCESS)
                    return Validate(userId, request.checkout_session_id(), request.checkout_session_id());
                Validation simulated;
                simulated.set_status(Validation::ValidationStatus(request.simulated_status() - 1));
                return simulated;
            });
    }

    // ---- Inventories

    static void AddQuantity(wire::ConsumableInventoryItem& entry, const std::string& id, int64_t quantity) {
        // A new map entry starts with quantity 0, so the same sum serves for a first item and for
        // more of one that is there.
        entry.mutable_item()->set_item_type_id(id);
        entry.mutable_item()->set_quantity(entry.item().quantity() + quantity);
    }

    // A template because it takes both a delivery's bundle and a debug request's owned items.
    // Expiring items are left to the callers, as a bundle gives them a duration and an owned item
    // a point in time.
    template <class Items> static void AddLasting(const Items& items, wire::InventoryOwned& owned) {
        for (const auto& [id, entry] : items.consumables())
            AddQuantity((*owned.mutable_consumables())[id], id, entry.item().quantity());
        for (const auto& entry : items.permanent())
            (*owned.mutable_permanent())[entry.first].set_item_type_id(entry.first);
    }

    void Deliver(const wire::InventoryBundle& bundle, wire::InventoryOwned& owned) const {
        AddLasting(bundle, owned);
        for (const auto& [id, item] : bundle.expiring()) {
            wire::OwnedExpiringInventoryItem& entry = (*owned.mutable_expiring())[id];
            entry.set_item_type_id(id);
            // Time that is left is extended, and time that has run out isn't counted. At 1000, an
            // item that expires at 1600 and gets 300 seconds more lasts until 1900; one that
            // expired at 400, or is new, lasts until 1300.
            entry.set_expires_at_unix(
                std::max(entry.expires_at_unix(), backend.Now().UnixSeconds()) + item.duration_seconds());
        }
    }

    void Acknowledge(wire::InventorySyncResp& inventory, const std::string& ackId) const {
        auto& pending = *inventory.mutable_pending_deliveries()->mutable_purchases();
        const auto delivery =
            std::find_if(pending.begin(), pending.end(), [&](auto& one) { return one.ack_id() == ackId; });
        if (delivery == pending.end()) return;
        // The items must be handed over before the erase, which invalidates the iterator. Because
        // the delivery is then gone, a second acknowledgement with the same id returns above and
        // adds nothing.
        Deliver(delivery->bundle(), *inventory.mutable_owned());
        pending.erase(delivery);
    }

    void AddInventory() {
        backend.On<wire::InventorySyncReq, wire::InventorySyncResp>(
            "Inventory/Sync", [this](auto&, auto& answer, auto& call) { answer = inventories[call.userId]; });
        backend.On<wire::InventoryAckDeliveryReq, wire::InventoryAckDeliveryResp>(
            "Inventory/AckDelivery", [this](auto& request, auto&, auto& call) {
                for (const std::string& ackId : request.ack_ids()) Acknowledge(inventories[call.userId], ackId);
            });
        backend.On<wire::AddInventoryItemsDebugReq, wire::AddInventoryItemsDebugResp>(
            "Inventory/AddInventoryItemsDebug", [this](auto& request, auto&, auto& call) {
                wire::InventorySyncResp& inventory = inventories[call.userId];
                // Consumables are added to what is owned, but the expiring items below replace
                // their entries, since they already carry an end time.
                AddLasting(request.owned(), *inventory.mutable_owned());
                for (const auto& [id, item] : request.owned().expiring())
                    (*inventory.mutable_owned()->mutable_expiring())[id] = item;
                // MergeFrom appends to the repeated purchases, so deliveries that were already
                // waiting are kept.
                inventory.mutable_pending_deliveries()->MergeFrom(request.pending_deliveries());
            });
        // This server never locks a delivery to an installation.
        backend.OnBytes("Inventory/UnlockPendingDeliveriesDebug", [](const ReceivedCall&) { return std::string(); });
    }

    void AddItemTypes() {
        backend.On<wire::InventoryGetItemTypesReq, wire::InventoryGetItemTypesResp>(
            "Inventory/GetItemTypes", [this](auto&, auto& answer, auto&) {
                for (const auto& [id, type] : itemTypes) *answer.add_item_types() = type;
            });
        backend.On<wire::InventoryAddItemTypeDebugReq, wire::InventoryAddItemTypeDebugResp>(
            "Inventory/AddInventoryItemTypeDebug", [this](auto& request, auto&, auto&) {
                // A type with a known id replaces the stored one.
                for (const wire::InventoryItemType& type : request.item_types()) itemTypes[type.id()] = type;
            });
        backend.On<wire::InventoryDeleteItemTypeDebugReq, wire::InventoryDeleteItemTypeDebugResp>(
            "Inventory/DeleteInventoryItemTypeDebug", [this](auto& request, auto&, auto&) {
                for (const std::string& id : request.item_type_ids()) itemTypes.erase(id);
            });
    }

    StandInBackend& backend;
    // Each value is the sync answer itself, with both the owned items and the pending deliveries.
    std::map<std::string, wire::InventorySyncResp> inventories;  // by user id
    std::map<std::string, wire::InventoryItemType> itemTypes;
    std::map<std::string, wire::InAppPurchaseData> checkouts;
    Texts buyers;    // user ids by checkout
    Texts receipts;  // the checkout that each has paid
};
}

static StandInServiceOf<StandInCommerce> entry("commerce");

}
