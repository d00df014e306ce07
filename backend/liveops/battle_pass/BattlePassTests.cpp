/*
 * Plays whole sessions of the game against a simulated server, disk and shop, and checks the
 * battle pass through its public interfaces. The fixture starts the game, subscribes to the events
 * and writes each one down as a letter or a word, so that a test can compare their order as text.
 * The server, the disk and the till outlive a kill, while the service is fetched again at each
 * start; that is how the tests tell what was stored from what was only in memory. Most cases sign
 * in first, then disturb one request, write or read and look at what the player is left with.
 */
#include "backend/liveops/battle_pass/BattlePassAnalytics.h"
#include "backend/liveops/battle_pass/BattlePassDebugService.h"
#include "backend/liveops/battle_pass/BattlePassModule.h"
#include "backend/liveops/battle_pass/BattlePassRecords.h"
#include "backend/standin/StandInBattlePass.h"
#include "engine/async/DelayClock.h"
#include "engine/async/MainThread.h"
#include "engine/base/LogWatch.h"
#include "sdk/standin/StandIns.h"
#include "tests/backend/LiveOpsTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
using namespace Nakama::BattlePass;

namespace {
constexpr const char* premium = "battlepass_premium";

// Counts a request before it answers, so a payment that is declined or still open counts too. All
// requests get the same task: one that isn't completed keeps each buyer waiting until the test
// completes it.
struct Till final : IBattlePassPaymentProvider {
    Task<bool> ProcessPaymentAsync(std::string, CancellationToken) override {
        asked++;
        return answer;
    }
    int asked = 0;
    Task<bool> answer = Task<bool>::FromResult(true);
};

// Keeps what the tracker is told, in order; of a step event only the parameters are kept.
struct Analytics final : IBattlePassEventTracker {
    void OnBattlePassImpression(const BattlePassImpressionEvent& event) override { impressions.push_back(event); }
    void OnLiveOpsStepReachedBattlePass(const BattlePassStepReachedEvent& event) override {
        steps.push_back(event.parameters);
    }
    std::vector<BattlePassImpressionEvent> impressions;
    std::vector<JsonValue> steps;
};

struct PassTest : LiveOpsTest {
    // Restart() has to run here and not in the base constructor: there a virtual call wouldn't
    // reach this class's OnStarted, and the members that it uses, such as till, wouldn't exist
    // yet.
    PassTest() : LiveOpsTest([] { BattlePassSettingsAsset::Load()->autoInitializeOnAuth = true; }) { Restart(); }
    // For the same reason the end is called here: once the base destructor runs, OnEnding below is
    // no longer reached and pass is gone.
    ~PassTest() override { End(); }
    void OnStarted() override {
        LiveOpsTest::OnStarted();
        pass = BattlePassModule::Api();
        // The same till is given to each new service, so its count runs on across a kill and shows
        // a payment that is asked for twice.
        pass->SetPaymentProvider(till);
        // The letter is a template argument, which gives each plain event a member function of its
        // own without any state.
        pass->onInitialized.Add(this, &PassTest::Hear<'I'>);
        pass->onActiveContainerReady.Add(this, &PassTest::Hear<'R'>);
        pass->onSynced.Add(this, &PassTest::Hear<'S'>);
        pass->onInstanceBound.Add(this, &PassTest::Hear<'B'>);
        pass->onContainersChanged.Add(this, &PassTest::Hear<'C'>);
        pass->onTrackUnlocked.Add(this, &PassTest::OnUnlocked);
        pass->onPendingUnlockDiscarded.Add(this, &PassTest::OnDiscarded);
        pass->onFinishedBattlePassDetected.Add(this, &PassTest::OnFinished);
    }
    void OnEnding() override {
        // Let go before the base ends the game, or this pointer would keep the old service alive
        // beyond it.
        pass = nullptr;
        LiveOpsTest::OnEnding();
    }
    // The inner braces make a string of that one letter.
    template <char letter> void Hear() { heard.push_back({letter}); }
    void OnUnlocked(const std::string&) { heard.push_back("unlocked"); }
    void OnDiscarded(const BattlePassDiscardedUnlock& lost) { heard.push_back("discarded " + lost.instanceId); }
    void OnFinished(const BattlePassDataPtr&) { heard.push_back("finished"); }
    void Cancel(const BattlePassDataPtr&) { source.Cancel(); }

    // Value() expects a success. A sync that the server fails can still be one, with fromCache
    // set, so the tests look at that flag.
    BattlePassSyncResult Sync(Amounts balance = {}) { return ResultOf(pass->SyncAsync(balance)).Value(); }
    BattlePassUnlockResult Buy() { return ResultOf(pass->TryUnlockTrackAsync(premium, "pass_product")).Value(); }
    void Bind(const BattlePassContainerMappings& mappings) { ResultOf(pass->BindContainerIds(mappings)); }
    // Gives the bindings as text in the order of the containers, such as "b=b pass=season-1"; an
    // empty text means that nothing is bound.
    std::string Bound() {
        std::vector<std::string> bound;
        for (const auto& [id, container] : pass->Containers())
            bound.push_back(id + "=" + container->BackendInstanceId());
        return Join(bound, " ");
    }
    // Neither this nor IsOpen() checks for null: the active container must have data, and the
    // milestone or track must exist.
    bool IsClaimed(int number) { return pass->CurrentData()->FindMilestone("free", number)->IsClaimed(); }
    bool IsOpen() { return !pass->CurrentData()->FindTrack(premium)->locked; }
    // Returns the record that the service itself works on, not a copy, so a test can also add
    // entries to it.
    auto Journal() {
        return ResultOf(DravikServices::Get<IStorageService>()->LoadAsync<BattlePassPendingUnlockCache>());
    }
    StandInBattlePass::PassProgress& OnServer() { return server.users[api->UserId()]["season-1"]; }

    std::shared_ptr<IBattlePassService> pass;
    std::shared_ptr<Till> till = std::make_shared<Till>();
    CancellationSource source;
    StandInBattlePass& server = backend.Service<StandInBattlePass>();
};
}

TEST_CASE("after a sign-in the pass is bound, synced and announced in order") {
    PassTest game;
    // Before a sign-in nothing is bound, and a sync ends with an error in its outcome and doesn't
    // throw.
    CHECK(ResultOf(game.pass->SyncAsync()).Error().Code() == BattlePassError::NotReady);
    game.Enter();
    CHECK(game.Bound() == "pass=season-1");
    // In order: containers changed, instance bound, initialized, active container ready, synced. A
    // listener to a later event may rely on the earlier ones.
    CHECK(game.Heard() == "C, B, I, R, S");
    CHECK(game.Problems() == "");
    FeatureInstanceTiming timing;
    CHECK(game.pass->GetContainer("pass")->TryGetSeasonTiming(timing));
    CHECK(timing.remaining.Days() == 27);
    // The end is counted from now backwards: below zero means that it still lies ahead, which fits
    // the 27 days remaining above.
    CHECK(ResultOf(game.pass->GetContainer("pass")->GetConfigsAsync()).Value().at("season-1").timing->endDeltaSeconds <
          0);
    // With the request refused, the known season is still answered, and the unknown id is left out
    // of the result without failing the call.
    game.backend.Refuse("BattlePass/BattlePassGetConfigs", StatusCode::Unavailable);
    CHECK(ResultOf(game.pass->GetConfigsAsync({"season-1", "unknown"})).Value().size() == 1);
}

TEST_CASE("a running season is the active one, a finished one only when there is no other") {
    PassTest game;
    game.instances.state.timed.clear();
    // With -9000 and 1000 this season is over. As the only one it is still bound and synced, and
    // the finished event comes last.
    game.instances.Schedule("battle_pass", "old", "spring", -9000, 1000);
    game.Enter();
    CHECK(game.Heard() == "C, B, I, R, S, finished");
    game.instances.Schedule("battle_pass", "later", "autumn", 9000);
    // Now one season is over, one is to come and one is running. The running one becomes active
    // although it was scheduled last, and no finished event is raised.
    game.instances.Schedule("battle_pass", "now", "summer");
    game.KillAndEnter();
    CHECK(game.pass->ActiveContainerId() == "now");
    CHECK(game.Heard() == "C, B, I, R, S");
    // The container gets a running instance besides its finished one, and the bind has to pick the
    // running one.
    game.instances.Schedule("battle_pass", "old", "second spring");
    game.KillAndEnter();
    CHECK(game.pass->GetContainer("old")->BackendInstanceId() == "second spring");
    game.instances.state.timed.clear();
    game.KillAndEnter();
    CHECK(game.Bound() == "");
    // The container was synced in an earlier session, but the sign-in with an empty schedule
    // dropped what was stored of it. Bound again, it counts as not synced.
    game.Bind({{"now", "summer"}});
    CHECK_FALSE(game.pass->HasSyncedOnce("now"));
}

TEST_CASE("a claim without the server outlives a kill, is never taken back, and is reported") {
    PassTest game;
    game.Enter();
    CHECK(game.pass->ClaimReward("free", 1).claimedRewards == Amounts{{"coin", 100}});
    CHECK_FALSE(game.pass->ClaimReward("free", 1).success);
    CHECK_FALSE(game.pass->ClaimReward(premium, 1).success);
    // A claim returns before it is on the disk. Without this wait the kill could come before the
    // write, and the test would fail by chance.
    Ends(game.pass->LastFlushTask());
    game.backend.Refuse(game.server.sync, StatusCode::Unavailable);
    game.Heard();
    game.KillAndEnter();
    // With the server down there is no S. The stored data makes the container ready, which here
    // comes before the initialization and not after it.
    CHECK(game.Heard() == "C, B, R, I");
    CHECK(game.IsClaimed(1));
    CHECK(game.OnServer().claimed["free"].empty());

    // The server has made its answer before the second claim, so the answer shows that milestone
    // as open. Taking it over as it is would let the player claim twice; the claim on the device
    // has to win.
    game.backend.HoldAnswer(game.server.sync);
    const auto syncing = game.pass->SyncAsync();
    REQUIRE(game.WaitsAtServer());
    CHECK(game.pass->ClaimReward("free", 2).success);
    game.backend.Release();
    CHECK_FALSE(ResultOf(syncing).Value().fromCache);
    CHECK(game.IsClaimed(2));
    game.Sync();
    CHECK(game.OnServer().claimed["free"] == std::set{1, 2});

    // Each of these makes one request go wrong: an answer that reports a failure, and one that
    // carries no data. Both leave the player with the stored pass and not with an error.
    for (int* quirk : {&game.server.epicFailures, &game.server.answersWithoutData}) {
        *quirk = 1;
        CHECK(game.Sync().fromCache);
    }
}

TEST_CASE("all open rewards are claimed at once, and the repeated one as long as the tokens last") {
    PassTest game;
    game.server.maxInfiniteClaims = 3;
    // Together the milestones give INT_MAX + 5 coins, more than an int can hold. The sum has to
    // stop at INT_MAX and not wrap round to a negative amount.
    game.server.tracks["free"].milestones = {{10, {{"coin", INT_MAX}}}, {20, {{"coin", 5}, {"chest", 1}}}};
    game.Enter();
    // doctest runs the whole case again for each subcase, with a new game, so the checks after
    // them hold for both ways of claiming.
    SUBCASE("as one") {
        CHECK(game.pass->ClaimAllPendingRewards().claimedRewards == Amounts{{"chest", 1}, {"coin", INT_MAX}});
    }
    SUBCASE("one by one") {
        CHECK(std::ranges::count(game.pass->ClaimAllUnclaimed(), true, &BattlePassClaimResult::success) == 2);
    }
    CHECK_FALSE(game.pass->ClaimAllPendingRewards().success);
    using enum BattlePassClaimInfiniteStatus;
    // A claim costs 100 tokens: 299 become 199, then 99, which is too little for a third.
    game.Sync({{"tokens", 299}});
    for (const auto expected : {Ok, Ok, InsufficientBalance})
        CHECK(game.pass->ClaimInfiniteReward().status == expected);
    CHECK(game.pass->CurrentData()->balance.at("tokens") == 99);
    // The 500 tokens would pay for five claims, but two of the allowed three are already used. So
    // one succeeds and the next is stopped by the limit, not by the balance.
    game.Sync({{"tokens", 500}});
    CHECK(game.OnServer().infiniteClaimCount == 2);
    for (const auto expected : {Ok, MaxClaimsReached}) CHECK(game.pass->ClaimInfiniteReward().status == expected);
}

TEST_CASE("a repeated reward that is claimed while a sync is on its way keeps its price") {
    PassTest game;
    game.Enter();
    game.Sync({{"tokens", 150}});
    game.backend.HoldAnswer(game.server.sync);
    // The answer on its way still says 150 tokens. The claim made meanwhile costs 100, so 50 must
    // remain after the merge; with 150 the reward could be had a second time.
    const auto syncing = game.pass->SyncAsync({{"tokens", 150}});
    REQUIRE(game.WaitsAtServer());
    CHECK(game.pass->ClaimInfiniteReward().success);
    game.backend.Release();
    CHECK_FALSE(ResultOf(syncing).Value().fromCache);
    CHECK(game.pass->CurrentData()->balance.at("tokens") == 50);
    CHECK_FALSE(game.pass->ClaimInfiniteReward().success);
}

TEST_CASE("buying the pass gives back no tokens that a repeated reward has cost") {
    PassTest game;
    game.Enter();
    game.Sync({{"tokens", 150}});
    CHECK(game.pass->ClaimInfiniteReward().success);
    // The server was last told of 150 tokens, before the claim. The data that comes back with the
    // unlock mustn't restore them.
    CHECK(game.Buy().success);
    CHECK(game.pass->CurrentData()->balance.at("tokens") == 50);
    CHECK_FALSE(game.pass->ClaimInfiniteReward().success);
}

TEST_CASE("however a purchase ends, what was paid stays owed until the track is open, and is paid once") {
    struct Case {
        const char* name;
        void (*prepare)(PassTest&);
        // isPaid is what the shop took, isOpened whether the track is open when the purchase
        // returns. Paid but not opened is the case that the journal is for.
        bool isPaid, isOpened;
    };
    const Case cases[] = {
        {"applied", [](PassTest&) {}, true, true},
        {"declined", [](PassTest& game) { game.till->answer = Task<bool>::FromResult(false); }, false, false},
        {"offline", [](PassTest&) { StandIns::SetOnline(false); }, false, false},
        {"one lost answer", [](PassTest& game) { game.backend.LoseAnswer(game.server.unlock); }, true, true},
        {"one lost answer, and no second unlock",
            [](PassTest& game) {
                // The lost answer belonged to an unlock that did take place. The second try is
                // then refused because the track is already open, and that must count as success.
                game.server.refusesOpenTracks = true;
                game.backend.LoseAnswer(game.server.unlock);
            },
            true, true},
        {"server down", [](PassTest& game) { game.backend.Refuse(game.server.unlock, StatusCode::Unavailable, "", 2); },
            true, false},
        {"refused track", [](PassTest& game) { game.server.refusedTracks = 1; }, true, false},
        {"no data", [](PassTest& game) { game.server.answersWithoutData = 1; }, true, false},
    };
    for (const Case& one : cases) {
        INFO(std::string(one.name));
        PassTest game;
        game.Enter();
        one.prepare(game);
        const BattlePassUnlockResult bought = game.Buy();
        CHECK(bought.paymentSucceeded == one.isPaid);
        CHECK(bought.success == one.isOpened);
        // Only the offline case never reaches the till. A declined payment was asked for, so it
        // doesn't tell the player to go online.
        CHECK(bought.onlineRequired == (game.till->asked == 0));
        // The bool becomes 0 or 1: one entry is owed exactly when the payment went through and the
        // track stayed closed.
        CHECK(game.Journal()->unlocks.size() == size_t(one.isPaid && !one.isOpened));
        // The obstacles are used up by now, so the sign-in can finish what is owed. The track must
        // be open just where it was paid for, with no further request to the till.
        game.KillAndEnter();
        CHECK(game.IsOpen() == one.isPaid);
        CHECK(game.Journal()->unlocks.empty());
        CHECK(game.till->asked <= 1);
    }
}

TEST_CASE("a second tap pays nothing, during the payment, while the unlock is owed or once the track is open") {
    PassTest game;
    game.Enter();
    // Heard() also empties the list, so what the sign-in raised doesn't count below.
    game.Heard();
    SUBCASE("during the payment") {
        // The shop answers only when told to. The short pass of time lets both calls get as far as
        // they can before the payment succeeds, and both must end well on the one payment.
        const TaskSource<bool> store;
        game.till->answer = store.Task();
        const auto first = game.pass->TryUnlockTrackAsync(premium, "pass_product");
        const auto second = game.pass->TryUnlockTrackAsync(premium, "pass_product");
        game.Pass(0.1);
        store.TrySetResult(true);
        CHECK(ResultOf(first).Value().success);
        CHECK(ResultOf(second).Value().success);
    }
    SUBCASE("while it is owed") {
        // Fails the unlock after the payment. The first call reports no success, and the second
        // finishes the owed unlock without asking the till.
        game.server.epicFailures = 1;
        CHECK_FALSE(game.Buy().success);
        CHECK(game.Buy().success);
    }
    SUBCASE("once it is open") {
        game.Buy();
        CHECK(game.Buy().success);
    }
    CHECK(game.till->asked == 1);
    CHECK(game.Heard() == "unlocked");
    CHECK(game.Journal()->unlocks.empty());
}

TEST_CASE("a sync's answer from before a purchase doesn't lock the track again, but a later one may") {
    PassTest game;
    game.Enter();
    game.backend.HoldAnswer(game.server.sync);
    const auto syncing = game.pass->SyncAsync();
    REQUIRE(game.WaitsAtServer());
    CHECK(game.Buy().success);
    game.backend.Release();
    CHECK_FALSE(ResultOf(syncing).Value().fromCache);
    CHECK(game.IsOpen());
    // The server forgets the purchase. A sync that starts after this speaks for the present, so
    // the device follows it and locks the track, unlike the held answer above, which was older
    // than the purchase.
    game.OnServer() = {};
    game.Sync();
    CHECK_FALSE(game.IsOpen());
}

TEST_CASE("a claim that the server hasn't heard of can't be made again after a sign-in on a busy disk") {
    PassTest game;
    game.Enter();
    CHECK(game.pass->ClaimReward("free", 1).success);
    Ends(game.pass->LastFlushTask());
    // Makes the reading of the stored pass fail. The server doesn't know of the claim and would
    // show the milestone as open, so claims have to be refused until the disk can be read again.
    game.disk->unreadable = "HasSyncedOnceByContainerId";
    game.KillAndEnter();
    CHECK_FALSE(game.pass->ClaimReward("free", 1).success);
    game.disk->unreadable = "";
    game.Sync();
    CHECK_FALSE(game.pass->ClaimReward("free", 1).success);
    CHECK(game.pass->ClaimReward("free", 2).success);
    game.Sync();
    CHECK(game.OnServer().claimed["free"] == std::set{1, 2});
}

TEST_CASE("the journal of payments outlives a disk that fails for a while") {
    PassTest game;
    game.server.tracks["gold"] = game.server.tracks[premium];
    game.Enter();
    // Enough for two refusals: one for the purchase and one for the retry that the later sync
    // makes. The track is then still closed, and only a journal that reached the disk can open it
    // after the kill.
    game.server.refusedTracks = 2;
    SUBCASE("it can't be written") {
        game.disk->unwritable = "Unlocks";
        game.Buy();
        game.disk->unwritable = "";
        game.Sync();
    }
    SUBCASE("it can't be read") {
        game.server.refusedTracks = 1;
        game.Buy();
        game.disk->unreadable = "Unlocks";
        game.KillAndEnter();
        // Without the journal nobody can tell whether this track was already paid for. So the call
        // fails before the till is asked, and the count stays at the one earlier payment.
        CHECK(ResultOf(game.pass->TryUnlockTrackAsync(premium, "pass_product")).IsFailure());
        CHECK(game.till->asked == 1);
        game.disk->unreadable = "";
    }
    CHECK_FALSE(game.IsOpen());
    game.KillAndEnter();
    CHECK(game.IsOpen());
}

TEST_CASE("a payment of the last season is announced once and stays until the game acknowledges it") {
    PassTest game;
    game.Enter();
    game.server.refusedTracks = 1;
    game.Buy();
    game.pass->ClaimReward("free", 1);
    Ends(game.pass->LastFlushTask());
    // Moves the start back by 28 days, so the same container has a new season at the next sign-in;
    // the other subcase replaces the container as well.
    SUBCASE("a new season") { game.instances.state.timed[0].startUnix -= 28 * 86400; }
    SUBCASE("a new container") {
        game.instances.state.timed[0] = {"battle_pass", "next", "other", game.backend.Now().UnixSeconds() - 10, 999};
    }
    game.Heard();
    game.KillAndEnter();
    CHECK(Contains(game.Heard(), "discarded season-1"));
    CHECK_FALSE(game.IsOpen());
    CHECK_FALSE(game.IsClaimed(1));
    game.KillAndEnter();
    // The announcement isn't repeated at the next start, but the entry remains until it is
    // acknowledged.
    CHECK_FALSE(Contains(game.Heard(), "discarded"));
    const auto owed = ResultOf(game.pass->GetDiscardedPaidUnlocksAsync());
    REQUIRE(owed == std::vector<BattlePassDiscardedUnlock>{{"pass", premium, "season-1"}});
    ResultOf(game.pass->AcknowledgeDiscardedPaidUnlockAsync(owed[0]));
    // A kill without a sign-in shows that the acknowledgement was stored and didn't just change
    // the list in memory.
    game.Kill();
    CHECK(ResultOf(game.pass->GetDiscardedPaidUnlocksAsync()).empty());
}

TEST_CASE("owed unlocks hold a sync back for thirty seconds at most") {
    PassTest game;
    game.Enter();
    // Entries put straight into the journal stand for payments whose unlock is still owed, without
    // five purchases.
    for (const char* track : {"a", "b", "c", "d", "e"}) game.Journal()->unlocks.push_back({"pass", track, "season-1"});
    game.backend.Refuse(game.server.unlock, StatusCode::Unavailable, "", 99);
    const double start = DelayClock::Now();
    CHECK_FALSE(game.Sync().fromCache);
    // The sum comes to 15 requests. The tracks share the thirty seconds, so the later ones get
    // fewer tries, and what stays closed remains in the journal. The sync itself still gets a
    // fresh answer.
    CHECK(game.Count(game.server.unlock) == 5 + 4 + 4 + 1 + 1);
    CHECK(std::abs(DelayClock::Now() - start - 30) < 0.7);
    CHECK(game.Journal()->unlocks.size() == 5);
}

TEST_CASE("a late answer of the last season doesn't reach the new one") {
    PassTest game;
    game.Enter();
    game.pass->ClaimReward("free", 1);
    const BattlePassContainerPtr old = game.pass->GetContainer("pass");
    game.backend.HoldAnswer(game.server.sync);
    const auto late = old->SyncAsync();
    REQUIRE(game.WaitsAtServer());
    // The bind replaces the handler while its answer is under way. The caller who holds the old
    // container still gets that answer, but the new season must neither count as initialized by it
    // nor inherit the claim.
    game.Bind({{"pass", "season-2"}});
    game.backend.Release();
    CHECK(ResultOf(late).Value().data->FindMilestone("free", 1)->IsClaimed());
    CHECK_FALSE(game.pass->IsInitialized());
    game.Sync();
    CHECK_FALSE(game.IsClaimed(1));

    game.server.refusedTracks = 1;
    game.Buy();
    // The journal now has an entry of the new season. The outdated container may neither remove it
    // nor claim or charge anything, so one payment and one entry remain.
    Ends(old->SyncAsync());
    CHECK_FALSE(old->ClaimReward("free", 2).success);
    CHECK(ResultOf(old->TryUnlockTrackAsync(premium, "pass_product")).Error().Code() == BattlePassError::NotReady);
    CHECK(game.till->asked == 1);
    CHECK(game.Journal()->unlocks.size() == 1);
}

TEST_CASE("a bind drops what names nothing, fills in known instances, and changes nothing twice") {
    PassTest game;
    game.Enter();
    const BattlePassContainerPtr first = game.pass->GetContainer("pass");
    game.Heard();
    // The first entry for pass wins, and its blank id is filled in with season-1, so "other" is
    // dropped as a duplicate. The entry without a container id is dropped, and new has no instance
    // to fill in. What is left equals the present binding, so the same container stays and no
    // event is raised.
    game.Bind({{"pass", " "}, {"pass", "other"}, {"", "x"}, {"new", ""}});
    CHECK(game.Heard() == "");
    CHECK(game.pass->GetContainer("pass") == first);
    // A missing instance id differs from a blank one: b without any is bound to an instance named
    // b, while the blank one for pass keeps season-1. The list did change, so the handlers are new
    // and the old container has lost its data.
    game.Bind({{"b", std::nullopt}, {"pass", ""}});
    CHECK(game.Bound() == "b=b pass=season-1");
    CHECK(game.pass->IsInitialized());
    CHECK_FALSE(first->CurrentData());
    // The active container is gone, and b doesn't take its place by itself. Calls that need an
    // active one now throw.
    game.Bind({{"b", "b"}});
    CHECK(game.pass->ActiveContainerId() == "");
    CHECK_THROWS_AS(game.pass->ClaimReward("free", 1), InvalidOperationException);
    CHECK_THROWS_AS(game.pass->SetActiveContainerId("pass"), KeyNotFoundException);
}

TEST_CASE("a sync of all containers goes on after one that fails") {
    PassTest game;
    game.Enter();
    game.Bind({{"a", "a"}, {"b", "b"}});
    game.pass->SetActiveContainerId("b");
    game.Heard();
    // The first call uses up two failures, one for each container, and so fails as a whole. The
    // third hits a in the second call, while b succeeds, which makes it a partial failure.
    game.server.epicFailures = 3;
    CHECK(ResultOf(game.pass->SyncAllAsync()).Error().Message() ==
          "Server returned an epic failure for the Battle Pass request.");
    const BattlePassSyncAllResult partly = ResultOf(game.pass->SyncAllAsync()).Value();
    CHECK(partly.status == BattlePassSyncAllStatus::PartialFailure);
    CHECK(partly.FailedContainerId() == "a");
    CHECK(game.Heard() == "I, R, S");

    game.Bind({{"b", "b"}, {"a", "a"}});
    // The token is cancelled as soon as b has its data, before a gets its turn. The call ends as
    // cancelled, yet the events for the synced b are still raised.
    game.pass->GetContainer("b")->onDataUpdated.Add(&game, &PassTest::Cancel);
    game.Heard();
    CHECK(ResultOf(game.pass->SyncAllAsync(game.source.Token())).Error().Code() == BattlePassError::Cancelled);
    CHECK(game.Heard() == "I, R, S");

    game.backend.HoldAnswer(game.server.sync);
    const auto syncing = game.pass->SyncAllAsync();
    REQUIRE(game.WaitsAtServer());
    // The logout drops the bindings while the first request waits. The call has to stop without
    // touching the next container, and the late answer mustn't raise a synced event.
    Ends(game.api->LogoutAsync());
    game.backend.Release();
    CHECK(ResultOf(syncing).Value().status == BattlePassSyncAllStatus::BindingsDropped);
    CHECK(game.Heard() == "C");
}

TEST_CASE("two players in turn each have a pass of their own") {
    PassTest game;
    game.Enter();
    for (const bool logsOut : {true, false}) {
        // The second round uses another milestone, because ada has already claimed the first one.
        const int milestone = logsOut ? 1 : 2;
        game.BecomePlayer("ada@example.com", logsOut);
        CHECK(game.pass->ClaimReward("free", milestone).success);
        game.Sync();
        game.BecomePlayer("bob@example.com", logsOut);
        CHECK_FALSE(game.IsClaimed(milestone));
        game.BecomePlayer("ada@example.com", logsOut);
        CHECK(game.IsClaimed(milestone));
    }

    // The payment is still open when the player changes. It was made for ada, so its end must
    // report the payment and announce the unlock as discarded, but not open the track for bob.
    const TaskSource<bool> store;
    game.till->answer = store.Task();
    const auto buying = game.pass->TryUnlockTrackAsync(premium, "pass_product");
    const BattlePassContainerPtr ofAda = game.pass->GetContainer("pass");
    game.BecomePlayer("bob@example.com");
    // A container of the earlier player must not send its balance under the new sign-in.
    CHECK(ResultOf(ofAda->SyncAsync({{"tokens", 77}})).IsFailure());
    CHECK(game.OnServer().balance.empty());
    game.Heard();
    store.TrySetResult(true);
    CHECK(ResultOf(buying).Value().paymentSucceeded);
    CHECK(game.Heard() == "discarded season-1");
    game.Sync();
    CHECK_FALSE(game.IsOpen());
}

TEST_CASE("a logout at any moment of a bind leaves the next player with a working pass") {
    // Each round stops the bind after one more pump of the main thread, from 0 to 5, so that the
    // logout falls between different steps of it. The stale mapping mustn't survive in any of
    // them.
    for (int steps = 0; steps < 6; steps++) {
        PassTest game;
        game.backend.Hold(game.instances.list);
        game.Enter();
        const auto binding = game.pass->BindContainerIds({{"stale", "x"}});
        for (int i = 0; i < steps; i++) MainThread::Pump();
        game.backend.Release();
        game.BecomePlayer("ada@example.com");
        CHECK(binding.IsCompleted());
        CHECK(game.Bound() == "pass=season-1");
        CHECK(game.pass->ClaimReward("free", 1).success);
    }
}

TEST_CASE("the last claims before the shutdown are stored, and a stopped service stays stopped") {
    PassTest game;
    game.Enter();
    SUBCASE("during a write") { game.pass->ClaimReward("free", 1); }
    SUBCASE("after a write that failed") { game.disk->unwritable = "DataByContainerId"; }
    game.pass->ClaimReward("free", 2);
    // Waits for the write to fail before the disk works again. In the other subcase there is no
    // wait, so that the second claim and the shutdown come while the first write may still be
    // running.
    if (!game.disk->unwritable.empty()) Ends(game.pass->LastFlushTask());
    game.disk->unwritable = "";
    ResultOf(BattlePassModule::Shutdown());
    // The test still holds the stopped service. A bind on it must do nothing, or it would start to
    // work beside the next one.
    game.Bind({{"pass", "season-1"}});
    CHECK(game.Bound() == "");
    CHECK_FALSE(DravikServices::IsRegistered<IBattlePassService>());
    game.KillAndEnter();
    CHECK(game.IsClaimed(2));
}

TEST_CASE("the log is told of a full disk once, and again after a write that succeeded") {
    PassTest game;
    game.Enter();
    LogWatch log;
    // Gives the number of log lines that one claim's write causes. Each call needs another
    // milestone, since a claim that is refused would have nothing to store.
    const auto claim = [&](int step, const char* unwritable) {
        game.disk->unwritable = unwritable;
        game.pass->ClaimReward("free", step);
        Ends(game.pass->LastFlushTask());
        return std::ranges::count(log.Take(), '\n');
    };
    const auto told = claim(1, "DataByContainerId");
    CHECK(told > 0);
    CHECK(claim(2, "DataByContainerId") == 0);
    // The write that succeeds logs nothing but ends the silence, so the next failure is told in
    // full again.
    CHECK(claim(3, "") == 0);
    CHECK(claim(4, "DataByContainerId") == told);
}

TEST_CASE("analytics hear of each new step once, and of impressions") {
    PassTest game;
    const auto analytics = std::make_shared<Analytics>();
    DravikServices::Get<IBattlePassTrackerRegistry>()->Register(analytics);
    const auto impressions = DravikServices::Get<IBattlePassImpressionApi>();
    impressions->TrackBattlePassImpression("", "");
    game.Enter();
    game.pass->ClaimReward("free", 1);
    // Four syncs make one event. The repeated 25 and the drop to 10 reach no new step, and 29 gets
    // no further than 25 did, so falling and climbing again isn't reported twice.
    for (const int tokens : {25, 25, 10, 29}) game.Sync({{"tokens", tokens}});
    REQUIRE(analytics->steps.size() == 1);
    CHECK(
        analytics->steps[0].ToText() ==
        R"({"name":"battle_pass","track_id":"free","current_step":1,"rewards":[{"item":"extra_slot","nb_units":1}],)"
        R"("balance":[{"item":"tokens","nb_units":25}],"is_last_step":false,"is_track_payer":false,"feature_instance_id":"season-1",)"
        R"("tracks":"{\"tracks\":[{\"track_id\":\"free\",\"participation_count\":0,\"current_step\":1}]}","completed_rewards":0})");
    // The purchase opens another track, whose step is new and makes the second event.
    game.Buy();
    CHECK(analytics->steps.size() == 2);

    impressions->TrackBattlePassImpression("unbound", "shop", "click");
    impressions->TrackBattlePassImpression("", "Click");
    // Of the three calls only the last is recorded: the first came before the sign-in, and the
    // second names something unbound. The empty argument ends up as main_menu, and "Click" in
    // lower case.
    REQUIRE(analytics->impressions.size() == 1);
    const BattlePassImpressionEvent& shown = analytics->impressions[0];
    CHECK((shown.placement == "main_menu" && shown.impressionTriggerType == "click" &&
           *shown.attributes.Find("is_track_payer") == "true"));
    CHECK(shown.tracksJson == R"([{"track_id":"battlepass_premium","participation_count":0,"current_step":0},)"
                              R"({"track_id":"free","participation_count":0,"current_step":1}])");
    // The list is taken out of an object and written without spaces. An object whose tracks is no
    // list, or text that can't be parsed, gives an empty list, while a valid list is kept as it
    // stands, even with its leading space.
    for (const auto& [given, kept] :
        {std::pair{R"({"tracks": [1, 2]})", "[1,2]"}, {R"({"tracks":{}})", "[]"}, {"[1", "[]"}, {" [1]", " [1]"}})
        CHECK(*BattlePassImpressionEvent("", "", "", "", false, "", given).attributes.Find("tracks") == kept);
}

TEST_CASE("the token gate is the requirement of that name in any case, or the only one") {
    struct Case {
        Amounts requirements;
        int threshold, balance;
    };
    // Tokens win over gems, giving 10 and 12. "Tokens" matches as a requirement, but the balance
    // is looked up under that exact spelling and gives 0. A lone gems counts as the gate, with 5
    // and 3; two others without tokens give no gate, so both are 0.
    for (const Case& one : {Case{{{"gems", 1}, {"tokens", 10}}, 10, 12}, Case{{{"Tokens", 10}}, 10, 0},
             Case{{{"gems", 5}}, 5, 3}, Case{{{"gems", 5}, {"keys", 1}}, 0, 0}}) {
        CHECK(BattlePassDataInspection::GetTokenRequirementThreshold(one.requirements) == one.threshold);
        CHECK(BattlePassDataInspection::GetBalanceForRequirementKey({{"tokens", 12}, {"gems", 3}}, one.requirements) ==
              one.balance);
    }
}

TEST_CASE("testers change the pass on both sides, or on the device alone") {
    PassTest game;
    game.Enter();
    const auto debug = DravikServices::Get<IBattlePassDebugService>();
    const auto inspection = DravikServices::Get<IBattlePassDataInspection>();
    Ends(debug->SetTokensAsync({{"tokens", 15}}));
    Ends(debug->SetMilestoneStatusAsync("free", 2, BattlePassMilestoneStatus::Claimed));
    // The reasons are collected and not cut off at the first, so one call shows each obstacle.
    CHECK(
        Join(inspection->ListBlockingReasonsForClaim("free", 2), " ") ==
        "Milestone already claimed. Insufficient tokens (balance 15, required 20). Earlier milestone 1 is still unclaimed (heuristic; server rules may differ).");
    Ends(debug->SetInfiniteClaimCountAsync(4));
    Ends(debug->UnlockTrackAsync(premium));
    const StandInBattlePass::PassProgress changed = game.OnServer();
    CHECK((changed.balance.at("tokens") == 15 && changed.claimed.at("free").contains(2) &&
           changed.infiniteClaimCount == 4 && !changed.locked.at(premium)));
    CHECK(ResultOf(debug->SetMilestoneStatusAsync("free", 77, {})).Error().Message() ==
          "Milestone 77 not found on track 'free'.");

    // Clears the device alone, so the server's claim comes back with the next sync. The reset
    // after it clears both sides.
    CHECK(ResultOf(debug->ClearLocalCacheAsync()).IsSuccess());
    CHECK_FALSE(game.IsClaimed(2));
    game.Sync();
    CHECK(game.IsClaimed(2));
    CHECK(ResultOf(debug->ResetAsync()).IsSuccess());
    CHECK_FALSE(game.IsClaimed(2));
    CHECK_FALSE(game.IsOpen());
    // When the server fails the request, the change is still made on the device: 7 tokens here,
    // none there.
    game.server.epicFailures = 1;
    CHECK(ResultOf(debug->SetTokensAsync({{"tokens", 7}})).Value()->balance.at("tokens") == 7);
    CHECK(game.OnServer().balance.empty());
}
