// The tournament on the real services and the stand-in server: 5 tokens a win, times 1, 2, 3; a milestone every 10
// tokens with 50, 100, … coins; 600 coins divided by the rank.
#include "app/services/cloud_save/CloudSaveTest.h"
#include "app/startup/BusSystem.h"
#include "backend/liveops/streak_tournament/StreakTournamentModule.h"
#include "backend/standin/StandInTournament.h"
#include "engine/platform/Preferences.h"
#include "engine/ui/Label.h"
#include "liveops/foundation/ui/GiftBox.h"
#include "liveops/tournament/server/SorvanRushBridge.h"
#include "liveops/tournament/ui/GlimraRushCanvasController.h"
#include "liveops/tournament/ui/GlimraRushRewardPopup.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/RushServerMode.h"
#include <climits>
#include <doctest/doctest.h>

namespace {

using namespace GlimraRush;
using namespace Nakama;

GlimraRushManager& Rush() { return *GlimraRushManager::instance.Get(); }
GlimraRushData& Data() { return Rush().currentData; }
SorvanRushBridge& Bridge() { return *Rush().Sorvan; }
SorvanRushRewardLedger& Ledger() { return *Rush().SorvanRewards; }

constexpr int Prize = 600 / 29;  // of 15 tokens, which beat one bot
const std::string syncCall = StandInTournament::Method("Sync"),
                  claimCall = StandInTournament::Method("ClaimLeaderboardReward");

// A player who has joined. Every start signs in and switches the mode on.
struct ServerRush : CloudSaveTest {
    ServerRush() {
        backend.tokenSeconds = 20 * 86400;
        RushServerMode::SetUp(backend);
        options.prepare = [usual = options.prepare] {
            usual();
            Tournament::StreakTournamentSettingsAsset::Load()->autoInitializeOnAuth = true;
        };
        Restart();
        startCoins = Coins();
        Rush().JoinEvent();
        REQUIRE(Data().isStarted);
        Data().hasSeenTutorial = true;
        Rush().SaveData();
    }
    void OnStarted() override {
        CloudSaveTest::OnStarted();
        REQUIRE(SignInAndSave());
        RushServerMode::SwitchOn();
        REQUIRE(RunUntil([] { return Bridge().Ready(); }, 40));
    }

    static void Win(int times) {
        while (times-- > 0) BusSystem::CallOnLevelComplete(true);
    }
    void Settle() {
        CHECK(RunUntil(
            [] { return !Bridge().HasUnconfirmedMutation() && !Bridge().IsBusy() && !Ledger().IsBusy(); }, 40));
        CHECK(ResultOf(Ledger().SynchronizeAsync()));
        CHECK(IsSaved());
    }
    void EndTheDay() {
        Settle();
        backend.clockOffset = TimeSpan::FromDays(1);
        CHECK(ResultOf(Bridge().SynchronizeAsync()));
        REQUIRE(RunUntil([] { return Data().isFinishedPendingClaim; }, 1));
    }
    bool ReachesNextCycle() {
        return RunUntil([this] { return Bridge().CycleId() == tournament.CurrentCycle() && Bridge().Running(); }, 70);
    }
    int Gain() const { return Coins() - startCoins; }
    StandInTournament::Race& Remote() { return tournament.races["user-1"][RushServerMode::container]; }
    static SorvanRushRewardLedger::Wallet CountingWallet(int& grants) {
        return {[](const RushPendingReward&) { return true; }, [&grants](const RushPendingReward&) { grants++; },
            [](const RushPendingReward&) { return true; }};
    }

    StandInTournament& tournament = backend.Service<StandInTournament>();
    int startCoins = 0;
};

}

TEST_CASE("a cycle of the server's tournament is played into the next, but not before its prize is paid and claimed") {
    ServerRush game;
    const int firstCycle = Bridge().CycleId();
    game.Win(2);
    CHECK(Data().tokens == 15);
    CHECK(Data().currentMultiplierIndex == 1);
    CHECK(Rush().GetClaimableMilestones().size() == 1);
    game.Pass(6);
    CHECK(game.Gain() == 0);  // nobody has asked
    CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::Granted);
    CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::NotReady);
    CHECK(game.Gain() == 50);
    CHECK(Data().HasClaimed(1));

    game.EndTheDay();
    CHECK(Rush().GetPlayerRank() == 29);
    game.backend.Refuse(claimCall, StatusCode::Unavailable, "", 100);
    CHECK(Bridge().QueueClaimIntent(true) == ClaimIntent::Granted);
    game.Pass(35);
    CHECK(Bridge().CycleId() == firstCycle);
    CHECK(Ledger().ServerClaimPendingCount() == 1);
    game.backend.Heal();
    CHECK(game.ReachesNextCycle());
    CHECK(game.Gain() == 50 + Prize);
    CHECK(!Data().isStarted);
    CHECK(Data().tokens == 0);
    CHECK(RunUntil(
        [&] {
            return !Preferences::HasKey(SorvanRushBridge::BuildLeaderboardClaimIntentKey(
                "Development", "user-1", RushServerMode::container, firstCycle));
        },
        6));
}

TEST_CASE("a tournament win during a sync is confirmed by the next one, and a level cut off breaks the streak") {
    ServerRush game;
    game.backend.HoldAnswer(syncCall);
    game.Win(1);
    REQUIRE(RunUntil([&] { return game.backend.WaitingCalls() == 1; }, 1));
    game.Win(1);
    CHECK(Bridge().SyncStatus() == "Rush result waiting for server confirmation");
    game.backend.Release();
    CHECK(RunUntil([] { return !Bridge().HasUnconfirmedMutation(); }, 1));
    CHECK(game.Remote().progress == 15);

    Bridge().SetLevelSession(true);
    game.Kill();
    game.Win(1);
    CHECK(Rush().lastLevelEarnedTokens == 5);
}

TEST_CASE("a wish for a tournament reward that the wallet can't take yet is granted after a restart") {
    ServerRush game;
    game.Win(2);
    game.Earn(INT_MAX - game.Coins());
    CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::Queued);
    game.Earn(game.startCoins - INT_MAX);
    game.Kill();
    CHECK(RunUntil([&] { return game.Gain() == 50; }, 6));
    game.Kill();
    game.Pass(6);
    CHECK(game.Gain() == 50);
}

TEST_CASE("the tournament's prize is paid once, wherever its claim is cut off") {
    const std::pair<std::string, bool> stops[] = {{StandInStorage::get, false}, {StandInStorage::put, false},
        {StandInStorage::put, true}, {claimCall, false}, {claimCall, true},
        {StandInTournament::Method("GetCurrentCycle"), true}};
    for (const auto& [method, isCarriedOut] : stops) {
        INFO(method, " ", isCarriedOut);
        ServerRush game;
        game.Win(2);
        game.EndTheDay();
        if (isCarriedOut) game.backend.HoldAnswer(method);
        else game.backend.Hold(method);
        CHECK(Bridge().QueueClaimIntent(true) == ClaimIntent::Granted);
        REQUIRE(RunUntil([&] { return game.backend.WaitingCalls() > 0; }, 20));
        game.End(true);
        game.backend.Heal();
        game.Start();
        CHECK(game.ReachesNextCycle());
        CHECK(game.Gain() == 50 + Prize);
        CHECK(Ledger().DeliveredCount() == 2);
        CHECK(Ledger().ReviewCount() == 0);
    }
}

TEST_CASE("two phones share the tournament's rewards, and each is paid on one of them") {
    ServerRush game;
    game.Win(2);
    game.Settle();
    game.backend.clockOffset = TimeSpan::FromDays(1);
    game.SwitchTo(1);  // has never seen the race
    REQUIRE(Data().isFinishedPendingClaim);
    game.backend.LoseAnswer(claimCall);
    CHECK(Bridge().QueueClaimIntent(true) == ClaimIntent::Granted);
    CHECK(game.ReachesNextCycle());
    CHECK(game.Gain() == 50 + Prize);
    game.Settle();

    game.SwitchTo(0);
    CHECK(game.ReachesNextCycle());
    CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::NotReady);
    CHECK(Bridge().QueueClaimIntent(true) == ClaimIntent::NotReady);
    CHECK(game.Gain() == 50 + Prize);  // by the cloud save
}

TEST_CASE("a tournament reward goes through the cloud once; one cut off while reserved waits for a person") {
    ServerRush game;
    game.Win(2);
    game.Settle();
    int grants = 0;
    CHECK(ResultOf(Ledger().DeliverPendingAsync(game.CountingWallet(grants), false)));
    CHECK(game.Stored("glimrarushrewards")["Rewards"][0]["Delivery"].AsText() == "Delivered");

    game.Win(1);
    game.Settle();
    game.backend.HoldAnswer(StandInStorage::put);
    Ledger().DeliverPendingAsync(game.CountingWallet(grants), false).Forget();
    REQUIRE(RunUntil([] { return Ledger().ReviewCount() == 1; }, 5));
    game.End(true);
    game.backend.Heal();
    game.Start();
    game.Settle();
    CHECK(!ResultOf(Ledger().DeliverPendingAsync(game.CountingWallet(grants), false)));
    CHECK(grants == 2);  // the first and the third
    CHECK(Ledger().Report().find(":2 | Delivering | SDK reserved=True") != std::string::npos);
    CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::NeedsReview);
}

TEST_CASE("the tournament's journal loses nothing when another phone writes under its flush") {
    ServerRush game;
    game.Win(2);
    game.Settle();
    JsonValue theirs = game.Stored("glimrarushrewards");
    theirs.Find("Rewards")->ChangeItems()[0].Set("CycleId", 1);
    game.backend.Hold(StandInStorage::put);
    game.Win(1);
    const auto syncing = Ledger().SynchronizeAsync();
    REQUIRE(RunUntil([&] { return game.backend.WaitingCalls() > 0; }, 5));
    game.server.WriteAsOtherDevice("user-1", "glimrarushrewards", theirs);
    game.backend.Release();
    CHECK(!ResultOf(syncing));
    CHECK(RunUntil([&] { return game.Stored("glimrarushrewards")["Rewards"].Count() == 4; }, 30));
    CHECK(Ledger().PendingCount() == 4);
}

TEST_CASE("the next player gets nothing of the tournament of the one before, even in the middle of a delivery") {
    ServerRush game;
    game.Win(2);
    game.Settle();
    int grants = 0;
    game.backend.HoldAnswer(StandInStorage::get);
    const auto delivering = Ledger().DeliverPendingAsync(game.CountingWallet(grants), false);
    REQUIRE(RunUntil([&] { return game.backend.WaitingCalls() > 0; }, 5));
    Ends(NakamaPackage::ApiService()->LogoutAsync());
    game.backend.Release();
    game.accounts.newDevicesJoin = "user-2";
    game.backend.RevokeTokens(StandInBackend::TokenUse::Refresh);
    game.accounts.state.accounts["user-1"].logins.clear();
    ResultOf(NakamaPackage::ApiService()->InitializeAsync());
    REQUIRE(NakamaPackage::ApiService()->UserId() == "user-2");
    REQUIRE(RunUntil([] { return Bridge().Ready(); }, 40));
    CHECK(!ResultOf(delivering));
    CHECK(grants == 0);
    CHECK(!Data().isStarted);
    CHECK(!Data().hasSeenTutorial);
    CHECK(Ledger().PendingCount() == 0);
    CHECK(Preferences::HasKey("SorvanRushRewards.v1.Development.user-1"));
}

TEST_CASE("the server's tournament goes on offline, and turns itself off with two containers or a damaged journal") {
    ServerRush game;
    StandIns::SetOnline(false);
    game.Win(2);
    CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::Granted);
    game.Pass(1);
    CHECK(Bridge().HasUnconfirmedMutation());
    CHECK(Bridge().LastError() == "Rush sync: OnlineRequired");
    StandIns::SetOnline(true);

    ResultOf(Tournament::StreakTournamentModule::Api()->BindContainerIds({"a", "b"}));
    game.Pass(0.1);
    CHECK(!Rush().config.isActive);
    CHECK(Rush().SorvanError() == "Multiple Rush containers; selection is ambiguous.");

    const char* key = "SorvanRushRewards.v1.Development.user-1";
    Ledger().Dispose();
    Preferences::SetText(key, "{ broken");
    Rush().SorvanRewards = std::make_shared<SorvanRushRewardLedger>();
    game.Pass(6);
    CHECK(!Ledger().IsReady());
    CHECK(Preferences::GetText(key) == "{ broken");
}

TEST_CASE("the tournament's gift screen closes by itself whatever the server mode answers") {
    ServerRush game;
    game.Win(2);
    GlimraRushCanvasController& popups = *GlimraRushCanvasController::Find();
    GiftBox& gift = *popups.rewardPopup->Get<GiftBox>();
    const auto closesWithin = [&](double seconds) {
        return RunUntil([&] { return !popups.IsGlimraRushUiOpen(); }, seconds);
    };
    popups.OpenRewardPopup();
    gift.onClaim();
    CHECK(gift.subtitleText->text == "Reward data is not ready. Closing shortly.");
    CHECK(closesWithin(3));

    const auto bridge = std::exchange(Rush().Sorvan, nullptr);  // the mode begins while the rewards fly off
    popups.OpenRewardPopup();
    gift.onClaim();
    Rush().Sorvan = bridge;
    game.Pass(1);
    CHECK(gift.subtitleText->text == "Reward not confirmed. Closing shortly; retry later.");
    CHECK(closesWithin(3));

    game.EndTheDay();
    game.Earn(INT_MAX - game.Coins());
    popups.OpenRewardPopup();
    gift.onClaim();
    CHECK(!closesWithin(1));  // it waits for room in the wallet
    game.Earn(game.startCoins - INT_MAX);
    CHECK(closesWithin(6));
    CHECK(game.Gain() == 50 + Prize);
}
