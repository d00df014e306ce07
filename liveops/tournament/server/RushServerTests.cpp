// The tournament on the real services and the stand-in server: 5 tokens a win, times 1, 2, 3; a milestone every 10
// tokens with 50, 100, … coins; 600 coins divided by the rank.
#include "app/services/cloud_save/CloudSaveTest.h"
#include "backend/core/ScriptedCalls.h"
#include "backend/liveops/streak_tournament/StreakTournamentModule.h"
#include "backend/standin/StandInTournament.h"
#include "engine/async/Worker.h"
#include "engine/platform/Preferences.h"
#include "engine/ui/Label.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/BusSystem.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/ui/GiftBox.h"
#include "liveops/tournament/server/SorvanRushBridge.h"
#include "liveops/tournament/ui/GlimraRushCanvasController.h"
#include "liveops/tournament/ui/GlimraRushRewardPopup.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/FullDisk.h"
#include "tests/play/RushServerMode.h"
#include <climits>
#include <doctest/doctest.h>
#include <sqlite3.h>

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

// Keeps the phone's files and the server as they are just before each save of the preferences: all that a kill can
// leave behind. It must be there before the game starts.
class KillPoints {
public:
    KillPoints() { sqlite3_auto_extension(reinterpret_cast<void (*)()>(&Watch)); }
    ~KillPoints() { sqlite3_cancel_auto_extension(reinterpret_cast<void (*)()>(&Watch)); }

    // Plays once, then starts the game from each of the points.
    void Try(ServerRush& played, Callback<void()> play, Callback<void()> afterKill) {
        game = &played;
        recording = this;
        play();
        recording = nullptr;
        REQUIRE(points.size() > 3);
        for (size_t save = 0; save < points.size(); save++) {
            CAPTURE(save);
            game->End(true);
            Files::DeleteFolder(game->SaveFolder());
            for (const auto& [path, bytes] : points[save].files) Files::Write(path, bytes);
            game->server.Load(points[save].storage);
            game->tournament.Load(points[save].tournament);
            game->Start();
            afterKill();
        }
    }

private:
    struct Point {
        JsonValue storage, tournament;
        std::map<std::string, std::string> files;
    };

    static int Watch(sqlite3* database, char**, const sqlite3_api_routines*) {
        if (std::string_view(sqlite3_db_filename(database, "main")).ends_with("/preferences.db"))
            sqlite3_commit_hook(database, &BeforeSave, nullptr);
        return SQLITE_OK;
    }
    static int BeforeSave(void*) {
        if (recording) recording->Keep();
        return 0;
    }
    void Keep() {
        ScriptedCalls::Wait();
        Worker::WaitUntilIdle(20);
        points.push_back({game->server.Save(), game->tournament.Save()});
        KeepFiles(game->SaveFolder());
    }
    void KeepFiles(const std::string& folder) {
        for (const FileInfo& entry : Files::List(folder)) {
            const std::string path = folder + "/" + entry.name;
            if (entry.isFolder) KeepFiles(path);
            else if (!path.ends_with("-shm")) points.back().files[path] = Files::Read(path);
        }
    }

    static inline KillPoints* recording = nullptr;
    ServerRush* game = nullptr;
    std::vector<Point> points;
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

TEST_CASE("killed at any save of a win and its milestone, the tournament pays that one and the next ones once") {
    KillPoints kills;
    ServerRush game;
    game.Win(1);
    game.Settle();
    const auto play = [&] {
        game.Win(1);
        CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::Granted);
        game.Settle();
    };
    kills.Try(game, play, [&] {
        while (Data().tokens < 30) game.Win(1);
        Bridge().QueueClaimIntent(false);
        CHECK(game.Gain() == 50 + 100 + 150 + (Data().tokens < 40 ? 0 : 200));  // the streak's step may be lost
        CHECK(Ledger().ReviewCount() == 0);
    });
}

TEST_CASE("a milestone of the server's tournament that is reached on a full disk can still be claimed after a kill") {
    ServerRush game;
    {
        const FullDisk disk;
        game.Win(2);
        game.Pass(40);
    }
    CHECK(game.Remote().progress == 15);
    game.Kill();
    CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::Granted);
    CHECK(game.Gain() == 50);
}

TEST_CASE("killed at any save of its claim, the tournament's prize is paid once and the next cycle begins") {
    KillPoints kills;
    ServerRush game;
    game.Win(2);
    game.EndTheDay();
    const auto claim = [&] {
        Bridge().QueueClaimIntent(true);
        CHECK(game.ReachesNextCycle());
        CHECK(game.Gain() == 50 + Prize);
        CHECK(Ledger().DeliveredCount() == 2);
    };
    kills.Try(game, claim, [&] {
        claim();
        game.Settle();
        game.SwitchTo(1);  // a new phone each time
        CHECK(Bridge().QueueClaimIntent(true) == ClaimIntent::NotReady);
        CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::NotReady);
        CHECK(game.Gain() == 50 + Prize);
        game.End();
        Files::DeleteFolder(game.SaveFolder());
        game.SwitchTo(0);
    });
}

TEST_CASE("the server's tournament also pays boosters and endless lives") {
    ServerRush game;
    const auto owned = [] {
        const auto count = [](int place) {
            return BoosterManager::instance->GetBoosterCount(BoosterOfReward(BoosterRewardKind(place)));
        };
        return std::array{count(0), count(1), count(2), (std::max(LifeSystem::Instance->RestOfTime(), 0) + 30) / 60};
    };
    auto expected = owned();
    int milestone = 0;
    game.Win(1);
    for (const char* name : {"extra_slot", "move_blocked_bucket", "fill_bucket", "endless_lives_minutes"}) {
        INFO(name);
        game.tournament.rules.rewardName = name;
        Bridge().Lose();  // back to 5 tokens a win
        game.Settle();
        game.Win(1);
        Bridge().Lose();
        game.Win(1);
        CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::Granted);
        milestone++;
        expected[size_t(milestone - 1)] += 50 * milestone;
        CHECK(owned() == expected);
    }
    game.Kill();
    CHECK(owned() == expected);
    CHECK(game.Gain() == 0);
}

TEST_CASE("a stored wish for the prize is claimed on the server, and the new cycle's window is the server's") {
    ServerRush game;
    game.Win(2);
    game.EndTheDay();
    DateTime start, end;
    CHECK(!Bridge().TryGetServerVerifiedCycleWindow(start, end));
    CHECK(!ResultOf(Bridge().ClaimAsync(true)));  // nobody has asked
    Preferences::SetInt(SorvanRushBridge::BuildLeaderboardClaimIntentKey(
                            "Development", "user-1", RushServerMode::container, Bridge().CycleId()),
        1);
    CHECK(ResultOf(Bridge().ClaimAsync(true)));
    CHECK(game.Gain() == Prize);  // the milestone wasn't asked for
    REQUIRE(game.ReachesNextCycle());
    CHECK(!Bridge().TryGetServerVerifiedCycleWindow(start, end));  // the clock isn't trusted yet
    OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(game.backend.Now().UnixSeconds(), "test");
    REQUIRE(Bridge().TryGetServerVerifiedCycleWindow(start, end));
    CHECK((end - start).TotalSeconds() == 86400);
}

TEST_CASE("a paid prize whose race the server calls unfinished waits for a person") {
    ServerRush game;
    game.Win(2);
    game.EndTheDay();
    game.backend.Hold(claimCall);
    CHECK(Bridge().QueueClaimIntent(true) == ClaimIntent::Granted);
    REQUIRE(RunUntil([&] { return game.backend.WaitingCalls() > 0; }, 20));
    game.Remote().isFinished = false;
    game.backend.Release();
    CHECK(RunUntil([] { return Ledger().ReviewCount() == 1; }, 5));
    CHECK(Bridge().QueueClaimIntent(true) == ClaimIntent::NeedsReview);
    CHECK(game.Gain() == 50 + Prize);
}

TEST_CASE("a milestone that two phones pay before they hear of each other waits for a person") {
    ServerRush game;
    game.Win(2);
    game.Settle();
    game.SwitchTo(1);
    CHECK(RunUntil([] { return Data().hasSeenTutorial; }, 40));
    StandIns::SetOnline(false);
    CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::Granted);
    game.SwitchTo(0);
    CHECK(Bridge().QueueClaimIntent(false) == ClaimIntent::Granted);
    game.Settle();
    game.SwitchTo(1);
    game.Settle();
    CHECK(Ledger().ReviewCount() == 1);
    CHECK(game.Gain() == 100);  // the cloud save adds both up, and the review tells of it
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
