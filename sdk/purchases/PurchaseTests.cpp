#include "engine/async/Task.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "sdk/Dravik.h"
#include "sdk/DravikServices.h"
#include "sdk/PhoneServices.h"
#include "sdk/SdkTest.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include "sdk/purchases/MavrinPurchasing.h"
#include "tests/play/DiskFaults.h"
#include <doctest/doctest.h>

using Answer = StandInStore::Answer;

namespace {
// Grants what was paid, and writes down what it hears.
class Shop : public Living, public IPurchaseListener {
public:
    // Writes the entry before it answers, so "paid" in the diary means that the payment was
    // offered, not that it was granted. With isWilling false it stays unconfirmed.
    bool OnPurchaseComplete(const ProductReceivedInfo& purchase) override {
        diary += (purchase.isRestorationPurchase ? "restored " : "paid ") + purchase.productId + " ";
        last = purchase;
        return isWilling;
    }
    void OnPurchaseFailure(
        MavrinPurchaseFailureReason reason, const ProductReceivedInfo& purchase, const std::string&) override {
        diary += EnumName(reason) + " " + purchase.productId + " ";
    }
    void OnPurchaseDeferred(const ProductReceivedInfo& purchase) override {
        diary += "later " + purchase.productId + " ";
    }
    void OnInitializeSuccess() override { diary += "open "; }
    void OnInitializeFailure(MavrinInitializationFailureReason reason) override { diary += EnumName(reason) + " "; }

    std::string Diary() { return std::exchange(diary, ""); }
    bool isWilling = true;
    ProductReceivedInfo last;

private:
    std::string diary;
};

class Validator final : public IPurchaseValidator {
public:
    explicit Validator(ValidationStatus status) : status(status) {}
    // Takes the purchase by value, so the coroutine has its own copy after the wait. The delay of
    // 1 second fits within the 2 that Buy lets pass.
    Task<ValidationResult> Validate(ProductReceivedInfo purchase) override {
        auto thinking = Delay(1);
        co_await thinking;
        co_return ValidationResult{
            .status = status, .originalTransactionId = purchase.transactionID, .failureReason = "forged"};
    }

private:
    ValidationStatus status;
};

struct OpenShop : SdkTest {
    OpenShop() { Open(); }
    // The first wait gives the store time to connect, so the shop registers as a latecomer; the
    // second lets the posted greeting arrive. It is called again after a restart, when the new run
    // knows no listeners.
    void Open() {
        Pass(0.2);
        Dravik::RegisterIAPListener(&shop);
        Pass(0.1);
    }
    // Returns what was heard within 2 seconds of the purchase. The diary must be empty beforehand,
    // or the check inside would take old entries for calls made during Purchase.
    std::string Buy(const std::string& product, std::shared_ptr<IPurchaseValidator> validator = nullptr) {
        Dravik::Purchase(Dravik::IAP::Bundle(product), std::move(validator));
        CHECK(shop.Diary() == "");              // never inside the call
        Pass(2);
        return shop.Diary();
    }
    Shop shop;
};
}

TEST_CASE("a purchase survives a kill between payment and confirmation, and is granted once") {
    OpenShop game;
    CHECK(game.shop.Diary() == "open ");
    game.shop.isWilling = false;                // paid, but the game can't grant it yet
    CHECK(game.Buy("coin1_zubrik") == "paid coin1_zubrik ");
    // Offered but declined, so neither confirmed nor counted.
    CHECK(UserPurchasedProducts::PurchaseCount() == 0);
    const std::string transaction = game.shop.last.transactionID;
    game.KillAndRestart();

    game.shop.isWilling = true;
    game.Open();
    CHECK(game.shop.Diary() == "open paid coin1_zubrik ");
    CHECK(game.shop.last.transactionID == transaction);
    CHECK(UserPurchasedProducts::PurchaseCount() == 1);
    // Must add nothing. A second grant would show in the next reading of the diary, after the
    // restart.
    Dravik::SendPendingPurchases(game.shop);
    game.KillAndRestart();
    game.Open();
    CHECK(game.shop.Diary() == "open ");        // not a second time
    CHECK(game.Buy("coin1_zubrik") == "paid coin1_zubrik ");        // but it can be bought again
}

TEST_CASE("a payment that waits to be granted keeps what it was for, whatever is tried meanwhile") {
    OpenShop game;
    Dravik::IAP::Bundle bundle("coin1_zubrik");
    bundle.rewards = {{"coins", 500, ""}};
    game.shop.isWilling = false;
    Dravik::Purchase(bundle);
    game.Pass(2);
    game.shop.Diary();
    // This bundle has no rewards. Had it replaced the record of the waiting payment, the 500 coins
    // checked below would be lost.
    CHECK(game.Buy("coin1_zubrik") == "ExistingPurchasePending coin1_zubrik ");
    game.shop.isWilling = true;
    Dravik::SendPendingPurchases(game.shop);
    REQUIRE(game.shop.last.rewards.size() == 1);
    CHECK(game.shop.last.rewards[0].quantity == 500);
    CHECK(UserPurchasedProducts::PurchaseCount() == 1);
}

TEST_CASE("what becomes of a payment is told once") {
    OpenShop game;
    game.shop.Diary();
    struct {
        Answer answer;
        const char* told;
    } const cases[] = {{Answer::Pay, "paid coin1_zubrik "}, {Answer::Cancel, "UserCancelled coin1_zubrik "},
        {Answer::Decline, "PaymentDeclined coin1_zubrik "}, {Answer::Silent, ""},
        {Answer::Defer, "later coin1_zubrik "}};
    // Defer comes last, because its payment has to be still open for PayDeferred below. Silent
    // leaves a transaction record that the next purchase simply replaces.
    for (const auto& [answer, told] : cases) {
        StandIns::Store().nextAnswer = answer;
        CHECK(game.Buy("coin1_zubrik") == told);
    }
    StandIns::Store().PayDeferred();
    CHECK(game.shop.Diary() == "paid coin1_zubrik ");
    CHECK(game.Buy("moon") == "ProductUnavailable moon ");
    // The transaction record can't be saved, so Purchase refuses before it reaches the store's
    // Buy.
    DiskFaults::Begin(game.folder.path, DiskFaults::Kind::Full, 1);
    CHECK(game.Buy("coin1_zubrik") == "PurchasingUnavailable coin1_zubrik ");       // and no money is taken
    DiskFaults::End();
    CHECK(game.Buy("coin1_zubrik") == "paid coin1_zubrik ");
}

TEST_CASE("a payment that the store tells of twice is granted and counted once") {
    OpenShop game;
    game.shop.Diary();
    game.shop.isWilling = false;
    CHECK(game.Buy("coin1_zubrik") == "paid coin1_zubrik ");
    game.shop.isWilling = true;
    // A copy, since the store drops its own entry when the first round confirms it.
    const StorePurchase payment = StandIns::Store().Unconfirmed().at(0);
    // The first call is granted and confirmed. The second finds the id no longer unconfirmed, and
    // Offer returns before asking the shop.
    for (int i = 0; i < 2; i++) StandIns::Store().onPaid(payment);
    CHECK(game.shop.Diary() == "paid coin1_zubrik ");
    CHECK(UserPurchasedProducts::PurchaseCount() == 1);
}

TEST_CASE("a payment that the store never tells of comes when the game asks for what is pending") {
    OpenShop game;
    game.shop.Diary();
    // Cuts the module off from the news of payments; the store still lists this one as
    // unconfirmed, and that is where SendPending finds it.
    StandIns::Store().onPaid.Clear();
    CHECK(game.Buy("coin1_zubrik") == "");
    Dravik::SendPendingPurchases(game.shop);
    CHECK(game.shop.Diary() == "paid coin1_zubrik ");
}

TEST_CASE("only a payment with a genuine receipt is granted") {
    OpenShop game;
    game.shop.Diary();
    // Each verdict gets a product of its own, because a payment that isn't accepted stays
    // unconfirmed and would stand in the way of buying the same product again.
    CHECK(game.Buy("coin1_zubrik", std::make_shared<Validator>(ValidationStatus::success)) == "paid coin1_zubrik ");
    CHECK(game.Buy("coin2_zubrik", std::make_shared<Validator>(ValidationStatus::failure)) ==
          "IAPValidationFailed coin2_zubrik ");
    CHECK(game.Buy("coin3_zubrik", std::make_shared<Validator>(ValidationStatus::pending)) == "");
    CHECK(UserPurchasedProducts::PurchaseCount() == 1);
}

// Outlives a single test case, so whoever listens has to clear it first.
static std::string reports;
static void Hear(const AnalyticsEvent& event) {
    // One line for each event: name, product, price and the property the game gave along. Without
    // that property the line ends in a space.
    reports += Format("{0} {1} {2} {3}\n", event.name, event.data["product_id"].AsText(),
        event.data["price"].AsDouble(), event.context["product_master"].AsText());
}

TEST_CASE("analytics hear of each purchase, its price and what the game gave along, also when it is granted later") {
    OpenShop game;
    reports.clear();
    Dravik::AnalyticsEvents().Add(&Hear);
    Dravik::IAP::Bundle bundle("coin1_zubrik");
    bundle.customAnalyticsProperties = JsonValue::Object({{"product_master", "coins"}});
    game.shop.isWilling = false;
    Dravik::Purchase(bundle, std::make_shared<Validator>(ValidationStatus::success));
    game.Pass(2);
    // No iap_rewarded yet, as the shop declined the payment after the receipt was accepted.
    CHECK(std::exchange(reports, "") == "iap_started coin1_zubrik 1.99 coins\niap_validated coin1_zubrik 1.99 coins\n");
    game.shop.isWilling = true;
    Dravik::SendPendingPurchases(game.shop);
    // Asked twice on purpose: the second call finds nothing unconfirmed, so one reward is
    // reported.
    Dravik::SendPendingPurchases(game.shop);
    CHECK(std::exchange(reports, "") == "iap_rewarded coin1_zubrik 1.99 coins\n");
    game.shop.Diary();
    StandIns::Store().nextAnswer = Answer::Cancel;
    // This bundle carries no properties, and the empty last column shows that those of the earlier
    // purchase aren't reused.
    game.Buy("coin1_zubrik");
    CHECK(reports == "iap_started coin1_zubrik 1.99 \niap_canceled coin1_zubrik 1.99 \n");
}

TEST_CASE("what the player owns for good can be restored and isn't sold twice") {
    OpenShop game;
    game.shop.Diary();
    CHECK(game.Buy("noads_zubrik") == "paid noads_zubrik ");
    CHECK(game.Buy("noads_zubrik") == "DuplicateTransaction noads_zubrik ");
    std::string result;
    // The callback arrives while time passes. The result is emptied after reading, so a callback
    // that never came would show as an empty text.
    const auto restore = [&] {
        Dravik::RestorePurchases([&](bool success, const std::string& error) { result = success ? "done" : error; });
        game.Pass(1);
        return std::exchange(result, "");
    };
    CHECK(restore() == "done");
    CHECK(game.shop.Diary() == "restored noads_zubrik ");
    // The store was already open, so the request still reaches it and the message is the store's
    // own, not the module's refusal for a store that isn't ready.
    StandIns::SetOnline(false);
    CHECK(restore() == "The store can't be reached.");
}

namespace {
// Sells one subscription, which ends when the test says so.
class Kiosk final : public IStore {
public:
    Task<std::vector<StoreProduct>> Connect() override {
        co_return std::vector{StoreProduct{.id = "monthly", .type = PurchaseProductType::Subscription}};
    }
    void Buy(const std::string& productId) override {
        // Has to be listed before onPaid is called, because Offer ignores a payment that isn't
        // among the unconfirmed ones.
        paid = {{.productId = productId, .transactionId = "1"}};
        // Passes a copy: the grant calls Confirm, which clears the list while the handlers are
        // still using the purchase.
        onPaid(StorePurchase(paid.front()));
    }
    std::vector<StorePurchase> Unconfirmed() override { return paid; }
    void Confirm(const std::string&) override {
        paid.clear();
        isRunning = true;
    }
    Task<std::vector<StorePurchase>> Restore() override { co_return std::vector<StorePurchase>(); }
    std::optional<StorePurchase> LastPurchase(const std::string&) override {
        // An empty purchase is enough, as the subscription check only asks whether there is one.
        return isRunning ? std::optional(StorePurchase()) : std::nullopt;
    }
    // Static, so the test can end the subscription without holding the store that it handed over.
    static inline bool isRunning = false;

private:
    std::vector<StorePurchase> paid;
};
}

TEST_CASE("a subscription keeps ads away until it ends") {
    SdkTest game("everything_on", [] { DravikServices::Add<IStore>(std::make_shared<Kiosk>()); });
    game.Pass(0.2);
    Shop shop;
    Dravik::RegisterIAPListener(&shop);
    CHECK_FALSE(Dravik::IsPremiumOrHasOngoingSubscriptions());
    // No time needs to pass: this store pays inside Buy, and without a validator the offer, the
    // confirmation and the entry in the book all happen before the call returns.
    Dravik::Purchase(Dravik::IAP::Bundle("monthly"));
    CHECK(Dravik::IsPremiumOrHasOngoingSubscriptions());
    // The book still lists the purchase, so it is the store's answer alone that changes the
    // result.
    Kiosk::isRunning = false;
    CHECK_FALSE(Dravik::IsPremiumOrHasOngoingSubscriptions());
}

TEST_CASE("a store that couldn't be reached opens when the network is back") {
    OpenShop game;
    StandInRemote::Choose("empty_offline");
    game.Restart();
    game.shop.Diary();
    game.Open();
    CHECK(game.shop.Diary() == "StoreDisconnected ");
    CHECK(Dravik::GetIAPStatus().iapInitializationState == IAPInitializationState::InitializationFailed);
    CHECK(game.Buy("coin1_zubrik") == "NotInitialized coin1_zubrik ");
    SUBCASE("at once") {
        StandIns::SetOnline(true);
        game.Pass(0.2);
    }
    SUBCASE("or a while later, when it needs longer") {
        auto& network = dynamic_cast<StandInConnectivity&>(*DravikServices::Get<IConnectivityService>());
        network.SetState(NetworkState::Connected);
        game.Pass(100);
        // The network's return starts one attempt at once, and its retry follows after 60 seconds;
        // the next would be due at about 120. The attempt from before gives up its own retry, or
        // there would be more entries.
        CHECK(game.shop.Diary() == "StoreDisconnected StoreDisconnected ");
        StandIns::Store().isReachable = true;
        // Takes the clock from 100 to 160 seconds, past the retry due at about 120, which now
        // finds the store.
        game.Pass(60);
    }
    // Both ways end here, with the diary emptied before the store opened, so the shop hears of the
    // opening exactly once.
    CHECK(game.shop.Diary() == "open ");
    CHECK(Dravik::GetLocalizedProductPrice("coin1_zubrik") == "€1.99");
    CHECK(Dravik::GetLocalizedProductPrice("moon") == "");
    CHECK(Dravik::GetProducts().size() > 30);
}
