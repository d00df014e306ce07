#include "backend/accounts/commerce/CommerceServices.h"
#include "backend/identity/IdentityPackage.h"
#include "engine/base/Text.h"
#include "iap.pb.h"
#include "tests/backend/OnlineTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
using namespace Nakama::Commerce;
using enum InAppPurchasePlatform;
namespace wire = nakama::api;

namespace {
// Names the call that an Android checkout makes, both to find its recorded request and to replace
// its answer.
const char* const checkoutCall = "InAppPurchase/CreatePlayStoreCheckoutSession";

// The game as a build that buys through the backend would put it together.
struct CommerceTest : OnlineTest {
    // Both clients are registered before Connect. With false a test can look at the unconnected
    // state first, or connect to a server of its own; the player is signed in either way.
    explicit CommerceTest(bool connects = true) {
        server->RegisterClient<IIapClient>(iapClient);
        server->RegisterClient<IInventoryClient>(inventoryClient);
        if (connects) Connect();
        SignIn("ann");
    }
    // The default data holds a trace id because a checkout without one is refused before it is
    // sent. Android is fixed here so that Sent can find the request.
    IapTask<std::string> Checkout(InAppPurchaseIntent intent, CheckoutSessionData data = {.purchaseTraceId = "trace"}) {
        return iap.CreateCheckoutSession({"coins", std::move(intent)}, std::move(data), Android);
    }
    // Reads the latest Android checkout, so at least one must have reached the server before.
    wire::CreatePlayStoreCheckoutSessionReq Sent() const {
        wire::CreatePlayStoreCheckoutSessionReq request;
        request.ParseFromString(backend.Calls(checkoutCall).back().request);
        return request;
    }
    template <class Answer> void AnswerWith(const char* method, const Answer& answer) {
        // The bytes are made now and kept by value. Changing the message later has no effect until
        // AnswerWith is called again.
        backend.OnBytes(method, [bytes = answer.SerializeAsString()](const ReceivedCall&) { return bytes; });
    }

    // The clients stand before the services because members are built in this order, and each
    // service takes the same client that the constructor then registers.
    std::shared_ptr<IIapClient> iapClient = MakeIapClient();
    std::shared_ptr<IInventoryClient> inventoryClient = MakeInventoryClient();
    IapService iap{iapClient, IdentityPackage::IdentityService()};
    InventoryService inventory{inventoryClient, IdentityPackage::IdentityService()};
};

// The kind is left at its default, a one-time purchase.
const InAppPurchaseIntent someCoins{.oneTimePurchase = {.consumables = {{"coin", 100}}}};

// Puts code and message in one text, such as "InvalidParameter: PriceId cannot be null or empty",
// so that one comparison covers both.
template <class T> std::string Outcome(const Task<T>& task) {
    const T result = ResultOf(task);
    return result.IsSuccess() ? "ok" : EnumName(result.Error().Code()) + ": " + result.Error().Message();
}
}

TEST_CASE("a purchase waits as a delivery until it is acknowledged, and pays once though its answer was lost") {
    CommerceTest game;
    CHECK(Outcome(game.Checkout(
              {.oneTimePurchase = {{{"gem", 5}, {"coin", 100}}, {{"lives", 1, 3600}}, {{"no_ads"}}}})) == "ok");
    CHECK(game.Sent().installation_id() == IdentityPackage::IdentityService()->GetInstallationId());
    const auto validate = [&] { return game.iap.ValidatePlayStoreReceipt("receipt", "coins", PurchaseKind::OneTime); };
    // Only the first answer is lost: the same validation fails once and then succeeds, and must
    // not have made a second delivery.
    game.backend.LoseAnswer("InAppPurchase/ValidatePlayStoreReceipt");
    CHECK(Outcome(validate()).starts_with("RequestFailed"));
    const PendingDeliveryBundle delivery = ResultOf(validate()).Value().pending.at(0);
    // Gem was asked for first, yet the delivery lists coin first: the items come back ordered by
    // id.
    CHECK(delivery.bundle.consumables == std::vector<ConsumableItem>{{"coin", 100}, {"gem", 5}});
    // Until it is acknowledged an expiring item has a length, here 3600 seconds. Acknowledging
    // turns it into a point in time, which is checked below.
    CHECK(delivery.bundle.expiring.at(0).durationSeconds == 3600);
    CHECK(!delivery.storeTransactionId);
    CHECK(ResultOf(game.inventory.SyncInventoryAsync()).Value().pendingDeliveries.size() == 1);

    // The same id twice in one call must still pay once: the owned amounts checked below are 100
    // and 5, not 200 and 10.
    CHECK(Outcome(game.inventory.AcknowledgePendingDeliveryAsync({delivery.ackId, delivery.ackId})) == "ok");
    // A receipt that was already paid out still validates, but brings no new delivery.
    CHECK(ResultOf(validate()).Value().pending.empty());
    const SyncResponse synced = ResultOf(game.inventory.SyncInventoryAsync()).Value();
    CHECK(synced.pendingDeliveries.empty());
    CHECK(synced.owned.consumables == delivery.bundle.consumables);
    CHECK(synced.owned.expiring.at(0).expiresAtUnix > DateTime::UtcNow().UnixSeconds());
    CHECK(synced.owned.permanent.at(0).itemTypeId == "no_ads");
}

TEST_CASE("a stand-in server with a file still knows a checkout after its own restart") {
    // Left unconnected, since each visit connects to a server of its own.
    CommerceTest game(false);
    // Each visit starts a new server on the same file, so whatever it knows of earlier visits came
    // from there. The server object ends with the visit; that is why the call is passed as a
    // function, started only after sign-in, and waited for before returning.
    const auto visit = [&](auto call) {
        StandInBackend backend(game.SaveFolder() + "/server.json");
        game.server->PrepareForReinitialization();
        ResultOf(game.server->InitializeAsync(game.At(backend)));
        // The new server needs a new token. The device id stays the same, so that each visit looks
        // for the deliveries of the same player.
        game.player->token = ResultOf(game.Client<INakamaApiClient>()->AuthenticateDeviceAsync("phone", ""))->token;
        return ResultOf(call());
    };
    // The later visits have nothing to find if this one fails, so the case stops here.
    REQUIRE(visit([&] { return game.Checkout(someCoins); }).IsSuccess());
    // Two restarts, with no acknowledgement between them: the delivery has to stay pending and
    // must not multiply, so the sync afterwards finds one and not two.
    for (int i = 0; i < 2; i++)
        CHECK(visit([&] { return game.iap.ValidateAppStoreReceipt("jws"); }).Value().pending.size() == 1);
    CHECK(visit([&] { return game.inventory.SyncInventoryAsync(); }).Value().pendingDeliveries.size() == 1);
}

TEST_CASE("the other stores and the testers' calls reach the server too") {
    CommerceTest game;
    const CheckoutSessionData trace{.purchaseTraceId = "trace"};
    // A refused receipt is still a successful call: there is a value, and its status says Failure.
    // The same receipt text is accepted once a checkout has been made.
    CHECK(ResultOf(game.iap.ValidateAppStoreReceipt("jws")).Value().status == Commerce::ValidationStatus::Failure);
    ResultOf(game.iap.CreateCheckoutSession({"coins", someCoins}, trace, Ios));
    CHECK(ResultOf(game.iap.ValidateAppStoreReceipt("jws")).Value().pending.size() == 1);

    const StripeProductInfo product = ResultOf(game.iap.GetStripeProducts(Android)).Value().at(0);
    // Comparing the whole request shows that nothing else was sent along with the platform.
    CHECK(game.backend.Calls().back().request == "\x08\x01");
    // Sku and price id are taken from the product list, and the session id in the answer then
    // serves as the receipt.
    const StripeCheckoutSessionResponse web =
        ResultOf(game.iap.CreateStripeCheckoutSession({{product.sku, someCoins}, product.priceId}, trace, Ios)).Value();
    CHECK(web.checkoutUrl.ends_with(web.checkoutSessionId));
    // The simulated status comes back as the real one of the same name. It must not use up the
    // purchase, which the next check still finds pending.
    CHECK(ResultOf(game.iap.ValidateReceiptDebug(web.checkoutSessionId, SimulatedValidationStatus::Pending))
              .Value()
              .status == Commerce::ValidationStatus::Pending);
    CHECK(ResultOf(game.iap.ValidateStripeReceipt(web.checkoutSessionId)).Value().pending.size() == 1);

    // Coin is added and deleted again, so the first type that remains has to be the non-consumable
    // one.
    ResultOf(game.inventory.AddItemTypeDebug({{"coin"}, {"no_ads", "No ads", ConsumptionType::NonConsumable}}));
    ResultOf(game.inventory.DeleteItemTypeDebug({"coin"}));
    CHECK(ResultOf(game.inventory.GetItemTypes()).Value().at(0).consumptionType == ConsumptionType::NonConsumable);
    // Without owned items the call adds just the pending delivery, whose last text, the store
    // transaction id, is empty on purpose.
    ResultOf(
        game.inventory.AddItemsDebug(std::nullopt, {{{.permanent = {{"hat"}}}, Source::Gift, "friend", "ack", ""}}));
    CHECK(Outcome(game.inventory.UnlockPendingDeliveriesDebug("ann")) == "ok");
    // The purchases above were not acknowledged and are pending too, so the gift is taken from the
    // end of the list.
    const PendingDeliveryBundle gift = ResultOf(game.inventory.SyncInventoryAsync()).Value().pendingDeliveries.back();
    CHECK(gift.source == Source::Gift);
    // An empty id has to arrive as present and empty. A missing one, as in the first test case,
    // would not equal "".
    CHECK(gift.storeTransactionId == "");
}

TEST_CASE("item sets of purchases, owned items and bundles must be well formed, or nothing is sent") {
    const char* const oneList =
        "An item type id must appear in only one of the Consumables, Expiring, or Permanent lists";
    // Each case after the first breaks one rule. The first shows what is allowed: a consumable or
    // permanent id may repeat within its own list, while an expiring id may not. In the "too
    // large" case both amounts are valid alone, but INT64_MAX + 1 doesn't fit in 64 bits.
    const struct {
        Bundle items;
        // Empty when the items are to be accepted.
        std::string error;
    } cases[] = {{{{{"a", 2}, {"a", 3}}, {{"b", 1}}, {{"c"}, {"c"}}}, ""},
        {{.consumables = {{"", 1}}}, "Consumable.ItemTypeId cannot be null or empty"},
        {{.consumables = {{"a", 0}}}, "Consumable.Quantity must be greater than 0"},
        {{.consumables = {{"a", INT64_MAX}, {"a", 1}}}, "Consumable.Quantity is too large"},
        {{.expiring = {{"", 1}}}, "Expiring.ItemTypeId cannot be null or empty"},
        {{.expiring = {{"a", 0}}}, "Expiring.DurationSeconds must be greater than 0"},
        {{.expiring = {{"a", 1}, {"a", 1}}}, "Expiring.ItemTypeId must be unique within the Expiring items list"},
        {{.permanent = {{""}}}, "Permanent.ItemTypeId cannot be null or empty"}, {{{{"a", 1}}, {{"a", 0}}}, oneList},
        {{{{"a", 1}}, {}, {{"a"}}}, oneList}, {{{}, {{"a", 1}}, {{"a"}}}, oneList}};
    CommerceTest game;
    for (const auto& [items, error] : cases) {
        PurchaseItems bought{items.consumables, {}, items.permanent};
        Owned owned{items.consumables, {}, items.permanent};
        // Expiring items are copied one by one because their number means a duration in a purchase
        // or bundle but an end time in owned items. The end time 1 is long past and still
        // accepted, as only its sign is checked.
        for (const PendingExpiringItem& item : items.expiring) {
            bought.expiring.push_back({item.itemTypeId, 0, item.durationSeconds});
            owned.expiring.push_back({item.itemTypeId, item.durationSeconds});
        }
        const std::string expected = error.empty() ? "ok" : "InvalidParameter: " + error;
        CHECK(Outcome(game.Checkout({.oneTimePurchase = bought})) == expected);
        CHECK(Outcome(game.inventory.AddItemsDebug(std::nullopt, {{items}})) == expected);
        // Owned items follow the same rules under another field name: the duration 0 gives
        // "Expiring.ExpiresAtUnix must be greater than 0".
        CHECK(
            Outcome(game.inventory.AddItemsDebug(owned, {})) == Replace(expected, "DurationSeconds", "ExpiresAtUnix"));
    }
    // The one good case was sent by all three calls, and the ten bad ones by none.
    CHECK(game.backend.Calls().size() == 3);
}

TEST_CASE("a checkout sends empty texts as present and leaves unset blocks out; quantities add up in 64 bits") {
    CommerceTest game;
    // The two amounts add up to 4,000,000,000, beyond the 2,147,483,647 that a signed 32-bit
    // number can hold.
    ResultOf(game.Checkout({.kind = PurchaseKind::Subscription,
                               .subscriptionPurchase = {{{{"coin", 2'000'000'000}, {"coin", 2'000'000'000}}}}},
        {VerificationData{.price = 1}, "t"}));
    const wire::SubscriptionPurchaseData subscription = game.Sent().purchase().intent().subscription_purchase();
    CHECK(subscription.renewable_items().consumables().at("coin").quantity() == 4'000'000'000);
    // Within the chosen purchase even the empty bonus block is sent, while the block of the other
    // kind is left out.
    CHECK(subscription.has_bonus_items());
    CHECK(!game.Sent().purchase().intent().has_one_time_purchase());
    using namespace std::string_literals;
    // A text field reads as "" whether it is empty or absent, so the bytes are compared instead.
    // They contain zeros, and without the s suffix the expected text would end at the first one.
    CHECK(game.Sent().checkout_session_event_data().metadata().SerializeAsString() ==
          "\x0a\0\x15\0\0\0\0\x1a\0\x49\0\0\0\0\0\0\xf0\x3f"s);

    // The session block is all defaults and must still be sent with its empty texts.
    ResultOf(game.Checkout(someCoins,
        {VerificationData{.ombrelSessionData = OmbrelSessionData(), .context = AnyValue::Dict{{"level", 7}}}, "t"}));
    const wire::Metadata metadata = game.Sent().checkout_session_event_data().metadata();
    CHECK(metadata.ombrel_session_data().SerializeAsString() == "\x0a\0\x12\0\x1a\0\x22\0\x2a\0"s);
    // The whole number 7 arrives as a double, the one number type of a protobuf Struct value.
    CHECK(metadata.context().fields().at("level").number_value() == 7);
}

TEST_CASE("what is wrong with a commerce call is told by its code, and nothing is sent") {
    CommerceTest game(false);
    CHECK(Outcome(game.Checkout(someCoins)) ==
          "NotReady: IIapClient is not initialized. Call NakamaPackage.InitializeServerAsync() first.");
    CHECK(Outcome(game.inventory.GetItemTypes()).starts_with("NotReady: IInventoryClient is not initialized."));
    game.Connect();
    const CancellationSource giveUp;
    giveUp.Cancel();
    CHECK(Outcome(game.inventory.SyncInventoryAsync(giveUp.Token())).starts_with("Canceled"));
    // Checked before the wrong calls below: neither a missing connection nor a cancelled call is
    // logged as an error.
    CHECK(!Contains(game.Problems(), "Error "));

    // The calls run while this table is built. Some break two rules and so fix the order of the
    // checks: a missing intent is told before a missing trace id, and a block of the wrong kind
    // before an empty purchase.
    const std::pair<std::string, std::string> cases[] = {
        {Outcome(game.iap.CreateCheckoutSession({"coins"}, {}, Ios)), "Purchase data or intent cannot be null"},
        {Outcome(game.Checkout(someCoins, {})),
            "Checkout session event data cannot be null and must contain a valid purchase trace ID"},
        {Outcome(game.Checkout({})),
            "OneTimePurchase must contain at least one Consumables, Expiring, or Permanent item"},
        {Outcome(game.Checkout({PurchaseKind::Subscription})),
            "SubscriptionPurchase must contain at least one RenewableItem"},
        {Outcome(game.Checkout({PurchaseKind::Subscription, someCoins.oneTimePurchase})),
            "Subscription intent must not set OneTimePurchase"},
        {Outcome(game.Checkout({.subscriptionPurchase = {{}, someCoins.oneTimePurchase}})),
            "OneTime intent must not set SubscriptionPurchase"},
        {Outcome(game.iap.CreateStripeCheckoutSession({{"coins", someCoins}}, {{}, "t"}, Ios)),
            "PriceId cannot be null or empty"},
        {Outcome(game.iap.ValidatePlayStoreReceipt("receipt", "coins", PurchaseKind(2))), "Unsupported kind value: 2"},
        {Outcome(game.inventory.AcknowledgePendingDeliveryAsync({"a", ""})),
            "Ack IDs cannot contain a null or empty entry"},
        {Outcome(game.inventory.AddItemsDebug(std::nullopt, {})),
            "You should have at least 1 owned item or pending delivery"},
        {Outcome(game.inventory.AddItemTypeDebug({ItemType()})), "ItemType.Id cannot be null or empty"}};
    for (const auto& [outcome, message] : cases) CHECK(outcome == "InvalidParameter: " + message);
    // An unknown platform has an error code of its own, so it can't stand in the table.
    CHECK(Outcome(game.iap.GetStripeProducts(InAppPurchasePlatform(2))) ==
          "UnsupportedPlatform: Unsupported platform: 2");
    CHECK(game.backend.Calls().empty());
}

TEST_CASE("an answer that breaks the contract is a failed request, never a good receipt") {
    CommerceTest game;
    wire::ValidateStripeReceiptResp validation;
    game.AnswerWith("InAppPurchase/ValidateStripeReceipt", validation);
    CHECK(Outcome(game.iap.ValidateStripeReceipt("id"))
            .starts_with("RequestFailed: Server returned a receipt-validation response with no"));
    CHECK(Contains(game.Problems(), "Error validating stripe receipt"));
    // The cast makes a number that the enum doesn't name; it survives serializing and has to be
    // refused by the mapping.
    validation.mutable_validation_response_data()->set_status(wire::ValidationResponseData::ValidationStatus(4));
    game.AnswerWith("InAppPurchase/ValidateStripeReceipt", validation);
    CHECK(Outcome(game.iap.ValidateStripeReceipt("id")) == "RequestFailed: Unsupported status value: 4");
    game.AnswerWith(checkoutCall, wire::CreatePlayStoreCheckoutSessionResp());
    CHECK(Outcome(game.Checkout(someCoins)) == "RequestFailed: Empty checkout session id from server");

    wire::InventorySyncResp sync;
    // Indexing creates the map entry, here without an item inside. The reference points into sync,
    // so filling the entry below changes the next answer.
    wire::ConsumableInventoryItem& entry = (*sync.mutable_owned()->mutable_consumables())["key"];
    game.AnswerWith("Inventory/Sync", sync);
    CHECK(Outcome(game.inventory.SyncInventoryAsync())
            .starts_with("RequestFailed: Server returned a consumable inventory item with no"));
    entry.mutable_item()->set_item_type_id("coin");
    game.AnswerWith("Inventory/Sync", sync);
    // The id comes from the item itself and not from the map's key, which is "key" here.
    CHECK(ResultOf(game.inventory.SyncInventoryAsync()).Value().owned.consumables.at(0).itemTypeId == "coin");
}
