#include "app/startup/InitializeManager.h"
#include "engine/base/LogWatch.h"
#include "engine/platform/Preferences.h"
#include "liveops/foundation/LiveOpsRewards.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferPopupScheduler.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/endless/EndlessOfferPurchaseIntentStore.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include "tests/play/FullDisk.h"
#include "tests/play/PurchaseTest.h"

using Chain = EndlessOfferStateStore;
using Intents = Zubrik::LiveOpsRewards::EndlessOfferPurchaseIntentStore;

namespace {
// On a Monday, whose window lasts three days; the next one opens on Thursday. Steps 0 and 1 are free, step 2 is paid.
struct EndlessTest : PurchaseTest {
    EndlessTest() { GoTo(0); }
    static OfferPopupConfig& Config() { return *InitializeManager::instance->offerPopupConfig; }
    bool GoTo(int day, int level = 25) {
        const int64_t now = DateTime::Parse("2026-01-05T08:00:00Z").AddDays(day).UnixSeconds();
        OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(now, "test");
        return Chain::TryGetCurrent(&Config(), now, level, event);
    }
    void ReachPaidStep() {
        REQUIRE(
            (Store().TryClaimEndlessFreeStep(event.eventId, 0) && Store().TryClaimEndlessFreeStep(event.eventId, 1)));
    }
    bool BuyStep() { return Store().TryBuyEndlessStep(event.eventId, 2); }
    void ComeBack(int day = 0) {
        KillAndReturn();
        Wait(0.1f);
        GoTo(day);
    }
    static int Cursor() { return Chain::Peek()->nextStepIndex; }
    EndlessOfferEventState event;
};
}

TEST_CASE("endless offer: a chain with any flaw is not offered") {
    EndlessTest game;
    const std::pair<void (*)(EndlessOfferDefinition&), const char*> flaws[] = {
        {[](EndlessOfferDefinition&) {}, ""},
        {[](EndlessOfferDefinition& chain) { chain.revision = " "; }, "revision is required."},
        {[](EndlessOfferDefinition& chain) { chain.startDurationHoursMondayToSunday[1] = 169; },
            "Weekly schedule values must be between 0 and 168 hours."},
        {[](EndlessOfferDefinition& chain) { chain.steps.pop_back(); }, "Catalog must contain exactly 26 steps."},
        {[](EndlessOfferDefinition& chain) { chain.steps[7].id = chain.steps[0].id; }, "Step ids must be unique."},
        {[](EndlessOfferDefinition& chain) { chain.steps[0].reward.extraSlot = -1; },
            "Every step needs a positive reward bundle without negative values."},
        {[](EndlessOfferDefinition& chain) { chain.steps[2].sku = OfferIapIds::Endless2; },
            "Paid steps must use sequential Endless1 through Endless6 SKUs."},
        {[](EndlessOfferDefinition& chain) { chain.steps[21] = {"x", "Free", "", {1}}; },
            "Catalog must contain exactly six paid steps."},
    };
    for (const auto& [spoil, problem] : flaws) {
        EndlessOfferDefinition chain = game.Config().endlessOffer;
        spoil(chain);
        std::string error;
        CHECK(chain.TryValidate(error) == !*problem);
        CHECK(error == problem);
    }
}

TEST_CASE("endless offer: over two weeks each window opens once") {
    EndlessTest game;
    std::string days;
    for (int day = 0; day < 14; day++) {
        if (day == 8) game.ComeBack(day);
        REQUIRE(game.GoTo(day));
        CHECK(OfferPopupStateStore::GetCampaignId(OfferCampaignTrack::Endless) == game.event.eventId);
        CHECK(OfferPopupStateStore::IsCampaignActive(OfferCampaignTrack::Endless));
        days += game.event.eventId.substr(20, 2) + ":" + std::to_string(game.event.nextStepIndex) + " ";
        CHECK(Chain::TryAdvanceDeliveredStep(game.event.eventId, 0));
    }
    CHECK(days == "05:0 05:1 05:1 08:0 08:1 08:1 08:1 12:0 12:1 12:1 15:0 15:1 15:1 15:1 ");
    CHECK_FALSE(game.GoTo(8));  // a clock that is turned back
    CHECK_FALSE(game.GoTo(14, 24));

    game.GoTo(13);
    game.Config().endlessOffer = {};
    CHECK(game.Config().GetPriority(5) == 35);  // the running event keeps its own rules
}

TEST_CASE("endless offer: a damaged save closes the chain until its next window, and no longer") {
    EndlessTest game;
    SUBCASE("of the event") { Preferences::SetText(Chain::StatePlayerPrefsKey, "{\"schemaV"); }
    SUBCASE("of the last start") { Preferences::SetText(Chain::MaximumActivatedStartPlayerPrefsKey, "?"); }
    SUBCASE("that has lost the last start") { Preferences::DeleteKey(Chain::MaximumActivatedStartPlayerPrefsKey); }
    SUBCASE("whose last start is years ahead") {
        Preferences::SetText(Chain::StatePlayerPrefsKey, "");
        Preferences::SetText(Chain::MaximumActivatedStartPlayerPrefsKey, "9767600000");
    }
    for (const int day : {1, 2}) CHECK_FALSE(game.GoTo(day));
    CHECK(game.GoTo(3));
    CHECK(game.Store().TryClaimEndlessFreeStep(game.event.eventId, 0));
}

TEST_CASE("endless offer: a damaged purchase blocks the chain until its next window, and no longer") {
    EndlessTest game;
    Preferences::SetText(Intents::SaveKey, "{\"eventId");
    CHECK_FALSE(game.Store().TryClaimEndlessFreeStep(game.event.eventId, 0));
    REQUIRE(game.GoTo(3));
    CHECK(game.Store().TryClaimEndlessFreeStep(game.event.eventId, 0));
}

TEST_CASE("endless offer: all steps are taken in order, each once") {
    EndlessTest game;
    const std::string id = game.event.eventId;
    CHECK_FALSE(game.Store().BuyProduct(OfferIapIds::Endless1));
    StandIns::Store().answerSeconds = StandInValidator::Get().answerSeconds = 0.02;
    int coins = 0;
    for (int i = 0; i < 26; i++) {
        const EndlessOfferStep& step = game.event.definition.steps[size_t(i)];
        coins += step.reward.coins;
        CHECK_FALSE(game.Store().TryClaimEndlessFreeStep(id, i + 1));
        CHECK(game.Store().TryClaimEndlessFreeStep(id, i) == step.IsFree());
        CHECK(game.Store().TryBuyEndlessStep(id, i) == step.IsPaid());
        REQUIRE(game.Settle());
        CHECK(game.CoinsGained() == coins);
    }
    CHECK(Chain::Peek()->IsComplete());
    CHECK_FALSE(OfferPopupStateStore::IsCampaignActive(OfferCampaignTrack::Endless));
    CHECK(Preferences::GetInt("EndlessAnalytics.v1.endless." + id + ".completed") == 1);
}

TEST_CASE("endless offer: a paid step comes once, however its purchase goes") {
    EndlessTest game;
    game.ReachPaidStep();
    SUBCASE("cancelled, then bought") {
        game.Do("payment cancel");
        CHECK(game.BuyStep());
        CHECK(game.Settle());
        CHECK(game.Store().CanRetryEndlessPurchase());
        CHECK(game.BuyStep());
    }
    SUBCASE("cancelled after the time-out") {
        game.Do("payment cancel");
        StandIns::Store().answerSeconds = 26;
        CHECK(game.BuyStep());
        CHECK_FALSE(game.Settle());
        game.Wait(10.5f);
        CHECK_FALSE(game.BuyStep());
        StandIns::Store().answerSeconds = 0.1;
        game.Wait(1);
        CHECK(game.BuyStep());
    }
    SUBCASE("at first on a full disk") {
        {
            const FullDisk disk;
            CHECK_FALSE(game.BuyStep());
        }
        CHECK(game.BuyStep());
    }
    SUBCASE("cancelled on a full disk, then bought") {
        game.Do("payment cancel");
        CHECK(game.BuyStep());
        {
            const FullDisk disk;
            CHECK(game.Settle());
        }
        CHECK(game.BuyStep());
    }
    SUBCASE("killed at the payment sheet") {
        CHECK(game.BuyStep());
        game.ComeBack();
        CHECK(game.BuyStep());
    }
    SUBCASE("put off, killed, and paid for later") {
        const auto mayPopUp = [&] {
            return (OfferPopupScheduler::ActiveCampaignMask(&game.Config()) & OfferBit(int(OfferPopupKind::Endless))) !=
                   0;
        };
        CHECK(mayPopUp());
        game.Do("payment defer");
        CHECK(game.BuyStep());
        game.Wait(1);
        game.ComeBack();
        CHECK_FALSE(game.BuyStep());
        CHECK_FALSE(mayPopUp());
        StandIns::Store().PayDeferred();
    }
    SUBCASE("killed after paying") {
        CHECK(game.BuyStep());
        CHECK(game.RunUntil("unconfirmed 1", 1));
        game.ComeBack();
        CHECK_FALSE(game.BuyStep());
    }
    SUBCASE("paid back before it could be delivered, then bought") {
        Intents::Intent bound;
        CHECK(game.BuyStep());
        CHECK(Intents::TryBindTransaction(OfferIapIds::Endless1, "refunded", bound));
        game.End(true);
        Files::Write(game.SaveFolder() + "/store.json", "[]");
        game.Arrive();
        game.Wait(0.1f);
        game.GoTo(0);
        CHECK(game.BuyStep());
    }
    SUBCASE("granted, but the cursor stayed behind") {
        CHECK(game.BuyStep());
        using Journal = Zubrik::LiveOpsRewards::LiveOpsRewardReceiptStore;
        Intents::Intent intent;
        REQUIRE(Intents::TryLoad(intent));
        auto receipt = Journal::Prepare(Chain::GetRewardScope(intent.eventId, 2), intent.rewardSnapshot);
        Journal::Confirm(receipt);
        Journal::TryGrant(receipt, [] { GameManager::instance->AddMoney(1000, false); });
    }
    CHECK(game.Settle());
    CHECK(game.CoinsGained() == 50 + 1000);
    CHECK(game.Cursor() == 3);
    CHECK_FALSE(game.Store().HasPendingEndlessPurchase());
}

TEST_CASE(
    "endless offer: a step that was given up or put off doesn't block the next chain, and still comes when paid late") {
    for (const char* answer : {"silent", "defer"}) {
        CAPTURE(answer);
        EndlessTest game;
        game.ReachPaidStep();
        game.Do("payment " + std::string(answer));
        CHECK(game.BuyStep());
        game.Wait(1);
        game.ComeBack(3);
        CHECK(game.Store().TryClaimEndlessFreeStep(game.event.eventId, 0));

        const LogWatch log;
        StandIns::Store().PayDeferred();
        for (int payments = 0; payments < 2; payments++) {  // the last one fits no intent
            if (game.CoinsGained() < 1000 || payments) StandIns::Store().Buy(OfferIapIds::Endless1);
            game.Wait(1);
            CHECK(game.CoinsGained() == 50 + 50 + 1000);
        }
        CHECK(game.Cursor() == 1);
        CHECK(log.Has("quarantined"));
        CHECK(game.Is("unconfirmed 1"));
        CHECK_FALSE(game.Is("purchasing"));
    }
}

TEST_CASE("endless offer: a step that is put off in two windows and paid for twice brings both rewards") {
    EndlessTest game;
    for (const int day : {0, 3}) {
        if (day) game.ComeBack(day);
        game.ReachPaidStep();
        game.Do("payment defer");
        CHECK(game.BuyStep());
        game.Wait(1);
    }
    game.ComeBack(7);
    CHECK(game.Store().TryClaimEndlessFreeStep(game.event.eventId, 0));
    StandIns::Store().PayDeferred();
    CHECK(game.Settle());
    CHECK(game.CoinsGained() == 2 * (50 + 1000) + 50);
}

TEST_CASE("endless offer: a step whose payment was put off and never comes can be bought again") {
    EndlessTest game;
    game.ReachPaidStep();
    game.Do("payment defer");
    CHECK(game.BuyStep());
    game.Wait(1);
    SUBCASE("the store says so") { StandIns::Store().CallOffDeferred(); }
    SUBCASE("the store says so after a restart") {
        game.ComeBack();
        StandIns::Store().CallOffDeferred();
    }
    SUBCASE("the store no longer lists it when the player comes back to the game") {
        game.Do("pause");
        StandIns::Store().CallOffDeferred(false);
        game.Do("resume");
    }
    SUBCASE("the store no longer lists it at the next start") {
        StandIns::Store().CallOffDeferred(false);
        game.ComeBack();
    }
    game.Wait(0.2f);
    CHECK(game.BuyStep());
    CHECK(game.Settle());
    CHECK(game.CoinsGained() == 50 + 1000);
}

TEST_CASE("endless offer: an intent takes one payment and no second") {
    TestGame game({.scene = ""});
    Intents::Intent intent{.eventId = "e", .productId = OfferIapIds::Endless1, .rewardSnapshot = "{}", .endUnix = 1},
        bound;
    CHECK(Intents::TrySave(intent));
    CHECK_FALSE(Intents::TrySave(intent));
    CHECK_FALSE(Intents::TryBeginSameIntentRetry(intent));
    CHECK_FALSE(Intents::TryBindTransaction(OfferIapIds::Endless2, "A", bound));
    CHECK(Intents::TryBindTransaction(OfferIapIds::Endless1, "A", bound));
    CHECK_FALSE(Intents::TryBindTransaction(OfferIapIds::Endless1, "B", bound));
    Intents::AllowSameIntentRetry(OfferIapIds::Endless1);
    CHECK_FALSE(Intents::TryBeginSameIntentRetry(intent));
    CHECK_FALSE(Intents::Remove("B"));
    CHECK(Intents::Remove("A"));
    CHECK_FALSE(Intents::HasPending());
}
