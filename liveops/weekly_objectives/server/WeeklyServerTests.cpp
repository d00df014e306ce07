// The weekly missions as a server runs them: the whole game, the real account and storage, the stand-in server.
#include "app/startup/InitializeManager.h"
#include "backend/core/NakamaApi.h"
#include "backend/standin/StandInAccounts.h"
#include "backend/standin/StandInCustomFeatures.h"
#include "backend/standin/StandInInstances.h"
#include "backend/standin/StandInStorage.h"
#include "engine/base/Json.h"
#include "engine/base/Random.h"
#include "engine/base/StoredJson.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Scenes.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "liveops/weekly_objectives/server/WeeklyObjectivesNakamaPackage.h"
#include "liveops/weekly_objectives/server/WeeklyObjectivesSorvanState.h"
#include "liveops/weekly_objectives/server/WeeklyStorage.h"
#include "sdk/DravikServices.h"
#include "tests/HistorySeeds.h"
#include "tests/backend/AccountTest.h"
#include "tests/play/FullDisk.h"
#include <doctest/doctest.h>

using namespace Nakama;
using namespace WeeklyObjectives;
using Delivery = WeeklyRewardDeliveryState;

namespace {

// The two records in a user's storage: the week itself, and the journal of the rewards that are
// owed or paid.
constexpr const char *ProgressKey = "glimraweeklyprogress", *RewardsKey = "glimraweeklyrewards";

// Marks the chests and missions as claimed without paying anything, so that this copy of the week
// has nothing left to owe when it closes.
void ClaimAll(WeeklyObjectivesData& week) {
    week.claimedMilestones = {1, 2, 3, 4};
    for (MissionProgressData& mission : week.missionProgress) mission.isClaimed = true;
}

struct ServerWeek : AccountTest {
    ServerWeek() : AccountTest({.scene = "Initializer"}) {
        Arrive();
        Assign("week-1");
    }

    static WeeklyObjectivesManager& Week() { return *WeeklyObjectivesManager::instance.Get(); }
    static std::shared_ptr<INakamaApiService> Api() { return DravikServices::Get<INakamaApiService>(); }
    static int Coins() { return DataManager::instance->money; }
    static int Progress(int day, int mission) { return Week().GetMissionProgress(day, mission).currentProgress; }
    static void Arrive() {
        REQUIRE(RunUntil(
            [] { return Scenes::ActiveName() == "MainMenu" && SyncedStorage() && Api()->IsInitFinished(); }, 30));
        RunUntil([] { return false; }, 1);      // the menu settles, and a new player gets the first coins
    }
    // Waits for the refresh itself and then for the progress write that may follow it, so a test
    // can look at the server's records right after. The answer is the status of the table, not
    // that of the progress.
    static std::string Refresh() {
        ResultOf(Week().RefreshSorvanConfigAsync());
        Settle();
        return Week().SorvanConfigStatus;
    }
    // Gives up after a second without failing: a test that has made the server refuse calls goes
    // on with the status still pending.
    static void Settle() {
        RunUntil([] { return !Week().SorvanProgressStatus.starts_with("Pending"); }, 1);
    }
    static void Deliver() { ResultOf(Week().DeliverPendingSorvanRewardsAsync()); }
    static void SignInAnew() {
        ResultOf(Api()->LogoutAsync({}, false, true));
        ResultOf(Api()->InitializeAsync());
        Arrive();
    }

    // The only week that runs from now on, with the built-in table.
    void Assign(const std::string& instanceId, int thirdChestCoins = 500) {
        StandInInstances& directory = backend.Service<StandInInstances>();
        // The running instances are cleared because two at once are refused. The tables aren't:
        // last week's table stays available after the next week has been assigned.
        directory.state.timed.clear();
        directory.Schedule(SorvanFeatureId, "weekly", instanceId, -3600, 7 * 86400);
        WeeklyObjectivesConfig table;
        table.PopulateDefaults();
        table.milestones[2].coins = thirdChestCoins;
        Tables()[instanceId] = {SorvanFeatureId, "1", "{\"schemaVersion\":1," + ToJson(table).substr(1)};
    }
    std::map<std::string, StandInCustomFeatures::VersionedConfig>& Tables() {
        return backend.Service<StandInCustomFeatures>().configs;
    }

    // Leaves the first week with 500 coins unclaimed, among other things.
    void OweCoins() {
        REQUIRE(Refresh() == "Ready");
        Week().JoinEvent();
        Week().CompleteTutorial();
        // The tokens are set directly instead of being earned. They have to be saved and sent
        // before week-2 is assigned, as the server's copy must know of them too; the game itself
        // stays in week-1 until its next refresh.
        Week().currentData.totalTokens = 1000;
        Week().SaveData();
        Settle();
        Assign("week-2");
    }

    // Looks up the user who is signed in now, so after a change of player it shows the new
    // player's record. A test that alters the result has to write it back through
    // WriteAsOtherDevice.
    JsonValue Cloud(const char* key) {
        return backend.Service<StandInStorage>().users[Api()->UserId()].records[key].data;
    }
    // The week is a JSON text inside the JSON record, so it is parsed a second time here.
    WeeklyObjectivesData CloudWeek() {
        return FromJson<WeeklyObjectivesData>(Cloud(ProgressKey)["DataJson"].AsText()).value();
    }
    // Looks at the first reward of the journal alone, which is enough where a test owes a single
    // one.
    std::string CloudDelivery() { return Cloud(RewardsKey)["Rewards"][0]["Delivery"].AsText(); }
    // Counts the write calls since the backend began, so tests compare it with an earlier count.
    size_t Writes() { return backend.Calls(StandInStorage::put).size(); }
    // Adds up the coins for which it isn't known whether they were paid: a delivery that was begun
    // and not confirmed, or one marked for review. It reads the journal on this device, not the
    // server's.
    static int CoinsInReview() {
        int coins = 0;
        const WeeklyJournal journal =
            ReadJournal(Preferences::GetText("WeeklyObjectivesRewards.v1.Production." + Api()->UserId()));
        for (const WeeklyPendingReward& reward : journal.rewards)
            if (reward.delivery == Delivery::Delivering || reward.delivery == Delivery::NeedsReview)
                coins += reward.coins;
        return coins;
    }
    void RunUntilHeld() {
        REQUIRE(RunUntil([&] { return backend.WaitingCalls() > 0; }, 5));
    }
};

}

TEST_CASE("the weekly package starts after the backend's, and nothing asks it for a table by itself") {
    ServerWeek game;
    // A second passes in the menu with the package already started; the table must still not have
    // been fetched.
    game.Pass(1);
    CHECK(game.backend.Calls(StandInCustomFeatures::getConfigs).empty());
    CHECK(game.Week().SorvanConfigStatus == "Not checked");

    const auto package = DravikServices::Get<IPackageRegistry>()->TryGetPackage<WeeklyObjectivesNakamaPackage>();
    package->Initialize();
    const auto service = DravikServices::Get<IWeeklyObjectivesSorvanConfigService>();
    CHECK(ResultOf(service->GetConfigsAsync("week-1")).at(0).id == "1");
    // The table is still stored under week-1, but a table of another feature is left out of the
    // answer.
    game.Tables()["week-1"].featureId = "another";
    CHECK(ResultOf(service->GetConfigsAsync("week-1")).empty());
    // A blank id is refused in the call itself, before there is a result to wait for.
    CHECK_THROWS_AS((void)service->GetConfigsAsync(" "), ArgumentException);

    package->Shutdown();
    // The package was shut down first, so this is a fresh start, and without the server's service
    // it has to fail loudly.
    DravikServices::Remove<INakamaServer>();
    CHECK_THROWS_AS(package->Initialize(), InvalidOperationException);
}

TEST_CASE("a server's week takes the local one over once, and an unchanged one writes nothing") {
    ServerWeek game;
    game.Week().JoinEvent();
    // These three wins go into the local week, as no server week has been fetched yet.
    game.Week().UpdateMissionProgress("WIN_LEVELS", 3);
    const std::string localWeek = Preferences::GetText(WeeklyObjectivesManager::SAVE_KEY);
    game.Week().OnSorvanApiRegistered(game.Api());
    game.Week().PollSorvanConfig();
    REQUIRE(RunUntil([&] { return game.Week().HasVerifiedSorvanConfig(); }, 5));
    CHECK(game.Progress(1, 3) == 3);
    CHECK(InitializeManager::instance->weeklyObjectives->isActive);

    // The server's week has taken over the 3 wins, so one more makes 4 in its record. The local
    // save must stay as it was, since from the takeover on progress is kept apart from it.
    game.Week().UpdateMissionProgress("WIN_LEVELS", 1);
    game.Settle();
    game.Week().CheckCycleReset();
    CHECK(game.CloudWeek().missionProgress[2].currentProgress == 4);
    CHECK(Preferences::GetText(WeeklyObjectivesManager::SAVE_KEY) == localWeek);

    game.Kill();
    game.Arrive();
    // After the kill the game is back in its local week, which rises from 3 to 7. Were it imported
    // again, the 7 would win over the 4 that the server's week holds.
    game.Week().UpdateMissionProgress("WIN_LEVELS", 4);     // the local week, which was imported before
    game.Pass(0.5);
    const size_t writes = game.Writes();
    CHECK(game.Refresh() == "Ready");
    CHECK(game.Refresh() == "Ready");
    CHECK(game.Progress(1, 3) == 4);
    CHECK(game.Writes() == writes);
}

TEST_CASE("a week that the server can't give switches the weekly missions off; a lost call doesn't") {
    ServerWeek game;
    game.Assign("week-1", 700);
    REQUIRE(game.Refresh() == "Ready");
    CHECK(game.Week().SorvanProgressStatus.starts_with("Cloud confirmed"));
    CHECK(game.Week().config->milestones[2].coins == 700);

    // A failed call says nothing about the week, so the table that was verified before stays in
    // use.
    game.backend.Refuse(StandInCustomFeatures::getConfigs, StatusCode::Internal);
    CHECK(game.Refresh().starts_with("Fetch failed: RpcException"));
    CHECK(game.Week().config->isActive);

    // Here the server does answer, but has no table for the running instance, and that switches
    // the missions off.
    game.Tables().clear();
    CHECK(game.Refresh() == "Config invalid: Expected one config for instance week-1; found 0.");
    CHECK_FALSE(game.Week().config->isActive);
    game.backend.Service<StandInInstances>().Schedule(SorvanFeatureId, "second", "week-9");
    CHECK(game.Refresh() == "More than one running Weekly Objectives instance was assigned.");

    // From here on the polling has to recover by itself: the week is put right below without
    // another refresh by hand, and must be active again within 31 seconds.
    game.Week().PollSorvanConfig();
    game.Pass(1);
    game.Assign("week-1");
    CHECK(RunUntil([&] { return game.Week().config->isActive; }, 31));
}

TEST_CASE("last week's rewards reach the server before the new week does, and are paid once") {
    ServerWeek game;
    game.OweCoins();
    const int coins = game.Coins();
    // The count of 99 is meant to outlast the retries. The journal is written first, so when that
    // fails the progress record must still hold week-1; otherwise the old week would be replaced
    // while its 500 coins were written down nowhere.
    game.backend.Refuse(StandInStorage::put, StatusCode::PermissionDenied, "", 99);
    CHECK(game.Refresh() ==
          "Fetch failed: InvalidOperationException: Weekly reward journal cloud write failed: LocalSavedRemoteFailed");
    CHECK(game.Cloud(ProgressKey)["InstanceId"].AsText() == "week-1");
    game.backend.Heal();

    CHECK(game.Refresh() == "Ready");
    CHECK(game.CloudDelivery() == "Pending");
    CHECK(game.CloudWeek().participationCount == 2);
    game.Deliver();
    CHECK(game.CloudDelivery() == "Delivered");
    CHECK(game.Week().SorvanRewardStatus.starts_with("Journal confirmed"));
    // The second delivery, after a kill, finds the reward marked as delivered and adds nothing to
    // the 500 of the first.
    game.Kill();
    game.Arrive();
    game.Refresh();
    game.Deliver();
    CHECK(game.Coins() == coins + 500);
}

TEST_CASE("a week that ends while its two copies differ owes what was earned on either and claimed on neither") {
    ServerWeek game;
    game.OweCoins();
    int owed = 0;
    // With the reads refused the changed week is saved on the device but doesn't get to the
    // server, so the two copies differ when the game ends.
    const auto endBeforeTheFlush = [&] {
        game.backend.Refuse(StandInStorage::get, StatusCode::PermissionDenied, "", 99);
        game.Week().SaveData();
    };
    SUBCASE("the server never heard of the claims") {
        ClaimAll(game.Week().currentData);
        endBeforeTheFlush();
    }
    SUBCASE("the server never heard of some claims") {
        // The third chest is the one left out, and it is the one that pays the 500 coins.
        game.Week().currentData.claimedMilestones = {1, 2, 4};
        endBeforeTheFlush();
        owed = 500;
    }
    SUBCASE("another device has claimed it all") {
        // The reverse case: the claims are in the server's copy, and this device still believes
        // that everything is open.
        WeeklyObjectivesData other = game.CloudWeek();
        ClaimAll(other);
        JsonValue record = game.Cloud(ProgressKey);
        record.Set("DataJson", ToJson(other));
        game.backend.Service<StandInStorage>().WriteAsOtherDevice(game.Api()->UserId(), ProgressKey, record);
    }
    const int coins = game.Coins();
    game.End(true);
    // The server is healed between the two runs, so the next run can read and merge both copies
    // before it closes the week.
    game.backend.Heal();
    game.Start();
    game.Arrive();
    REQUIRE(game.Refresh() == "Ready");
    game.Deliver();
    CHECK(game.Coins() == coins + owed);
    CHECK(game.Week().SorvanRewardReviewCount() == 0);
}

TEST_CASE("a kill at any write of a server's week never pays its reward twice") {
    // The writes in the order in which they reach the server; the value says how many come before
    // the one at which the game is killed.
    enum { Journal, Progress, Login, Reservation, Confirmation };
    for (int killedAt = Journal; killedAt <= Confirmation; killedAt++) {
        CAPTURE(killedAt);
        ServerWeek game;
        game.OweCoins();
        const int coins = game.Coins();
        const size_t before = game.Writes();
        // True once the chosen write has arrived. For Reservation, which is 3, that is the fourth
        // write after the start of the test, with its answer still held back.
        const auto isTime = [&] { return game.Writes() > before + size_t(killedAt); };
        // The answer of each write is let through by hand, until the one that the game doesn't live to hear.
        const auto runUntil = [&](Callback<bool()> isDone) {
            while (RunUntil([&] { return game.backend.WaitingCalls() > 0 || isDone(); }, 5) && !isTime() && !isDone()) {
                game.backend.Release();
                game.backend.HoldAnswer(StandInStorage::put);
            }
        };
        // Set before the refresh begins, or the answer to the first write would get through and
        // the kill at Journal couldn't be tried.
        game.backend.HoldAnswer(StandInStorage::put);
        const auto refreshing = game.Week().RefreshSorvanConfigAsync();
        runUntil([&] { return refreshing.IsCompleted() && game.Week().SorvanProgressStatus.starts_with("Cloud"); });
        // The first writes belong to the refresh. If the chosen one hasn't come by then, it
        // belongs to the delivery.
        if (!isTime()) {
            const auto delivering = game.Week().DeliverPendingSorvanRewardsAsync();
            runUntil([&] { return delivering.IsCompleted(); });
        }
        REQUIRE(isTime());
        game.End(true);
        game.backend.Heal();
        game.Start();
        game.Arrive();
        CHECK(game.Refresh() == "Ready");
        game.Deliver();
        // A kill at Reservation leaves the server with a delivery that was begun, and the next run
        // can't tell whether it was paid. It pays nothing and puts the reward up for review. At
        // the other four points the two runs together pay 500 once.
        CHECK(game.Coins() == coins + (killedAt == Reservation ? 0 : 500));
        CHECK(game.Week().SorvanRewardReviewCount() == (killedAt == Reservation));
    }
}

TEST_CASE("a second phone goes on with the server's week and pays what is owed; the first then doesn't") {
    ServerWeek game;
    game.OweCoins();
    // This refresh closes week-1 and puts its reward into the server's journal, without paying it.
    // That is how the second phone comes to know of it.
    REQUIRE(game.Refresh() == "Ready");
    game.Week().UpdateMissionProgress("WIN_LEVELS", 2);
    game.Settle();
    game.backend.Service<StandInAccounts>().newDevicesJoin = game.Api()->UserId();
    // Device 1 goes first and is paid the 500. Device 0, where the coins were earned, then finds
    // them delivered and gets 0.
    for (const auto& [device, paid] : {std::pair(1, 500), {0, 0}}) {
        game.SwitchTo(device);
        game.Arrive();
        REQUIRE(game.Refresh() == "Ready");
        CHECK(game.Progress(1, 3) == 2);
        const int coins = game.Coins();
        game.Deliver();
        CHECK(game.Coins() == coins + paid);
        CHECK(game.Week().SorvanRewardStatus.starts_with("Journal confirmed"));
    }
}

TEST_CASE("a phone that comes back after another has closed the week pays what that one left, and no more") {
    ServerWeek game;
    game.OweCoins();
    // Puts week-1 back, so that the second phone can join it and close it while the first still
    // holds its own copy with the third chest unclaimed.
    game.Assign("week-1");
    game.backend.Service<StandInAccounts>().newDevicesJoin = game.Api()->UserId();
    game.SwitchTo(1);
    game.Arrive();
    REQUIRE(game.Refresh() == "Ready");
    int owed = 0;
    SUBCASE("nothing") { ClaimAll(game.Week().currentData); }
    SUBCASE("one chest") {
        game.Week().currentData.claimedMilestones = {1, 2, 4};
        owed = 500;
    }
    game.Week().SaveData();
    game.Settle();
    game.Assign("week-2");
    // The second phone closes the week but never delivers, so what it left open is still there for
    // the first one to pay.
    REQUIRE(game.Refresh() == "Ready");

    game.SwitchTo(0);
    game.Arrive();
    REQUIRE(game.Refresh() == "Ready");
    const int coins = game.Coins();
    game.Deliver();
    CHECK(game.Coins() == coins + owed);
    CHECK(game.Week().SorvanRewardReviewCount() == 0);
}

TEST_CASE("of two devices that are owed one weekly reward only one pays it") {
    ServerWeek game;
    game.OweCoins();
    REQUIRE(game.Refresh() == "Ready");
    const int coins = game.Coins();
    // The pending reward is turned into one that another device has begun to deliver, with a token
    // that this device doesn't have.
    JsonValue journal = game.Cloud(RewardsKey);
    JsonValue& entry = journal.Find("Rewards")->ChangeItems().at(0);
    entry.Set("Delivery", "Delivering");
    entry.Set("DeliveryToken", "of the other device");
    game.backend.Service<StandInStorage>().WriteAsOtherDevice(game.Api()->UserId(), RewardsKey, journal);

    SUBCASE("it learns of the other as it reserves") {}
    SUBCASE("a synchronisation has told it before") { ResultOf(SyncedStorage()->ReSynchronizeAsync()); }
    // Delivery is tried twice, because a first attempt that holds back must not leave the reward
    // in a state in which the second would pay it.
    game.Deliver();
    game.Deliver();
    CHECK(game.Coins() == coins);
    CHECK(game.Week().SorvanRewardReviewCount() == 1);
}

TEST_CASE("weekly progress of two devices meets, and a change during a flush goes with the next refresh") {
    ServerWeek game;
    game.Week().JoinEvent();
    REQUIRE(game.Refresh() == "Ready");
    // The first win is on its way when the second is made. The write that is under way can carry
    // only the first, so the progress must not be taken for sent when it returns.
    game.backend.Hold(StandInStorage::put);
    game.Week().UpdateMissionProgress("WIN_LEVELS", 1);
    game.RunUntilHeld();
    game.Week().UpdateMissionProgress("WIN_LEVELS", 1);
    game.backend.Release();
    game.Settle();
    CHECK(game.Progress(1, 3) == 2);

    // The other device has raised a different mission, the fifth of day 1, to 90. After the merge
    // the server must hold that as well as the 2 wins made here.
    WeeklyObjectivesData other = game.CloudWeek();
    other.missionProgress[4].currentProgress = 90;
    JsonValue record = game.Cloud(ProgressKey);
    record.Set("DataJson", ToJson(other));
    game.backend.Service<StandInStorage>().WriteAsOtherDevice(game.Api()->UserId(), ProgressKey, record);
    // The new version makes the refresh want another table, but progress that isn't sent yet goes
    // first, so the status says twice that it waits.
    game.Tables()["week-1"].version = "2";
    for (int flush = 0; flush < 2; flush++)     // the first meets the conflict
        CHECK(game.Refresh() == "Waiting for previous weekly progress write");
    CHECK(game.Progress(1, 5) == 90);
    CHECK(game.CloudWeek().missionProgress[2].currentProgress == 2);
    CHECK(game.Refresh() == "Ready");
}

TEST_CASE("in a server's week the wins and purchases of two phones add up, and a lost or left level breaks a row") {
    ServerWeek game;
    game.Week().JoinEvent();
    REQUIRE(game.Refresh() == "Ready");
    const auto win = [&](int times) {
        while (times-- > 0) {
            BusSystem::CallOnLevelComplete(true);
            game.Pass(0.1);
        }
    };
    win(3);
    game.Settle();
    // Taken after the three wins have been sent, so the other phone's copy holds them too; its own
    // win is added to the same log.
    WeeklyObjectivesData other = game.CloudWeek();  // goes on there
    using namespace WeeklyObjectivesSorvanState;
    ApplyLevelOutcome(other, *game.Week().config, true, "Easy", "of the other phone", OfferPopupTime::UtcNow().Ticks());
    JsonValue record = game.Cloud(ProgressKey);
    record.Set("DataJson", ToJson(other));
    game.backend.Service<StandInStorage>().WriteAsOtherDevice(game.Api()->UserId(), ProgressKey, record);

    // Time passes so that the lost or left level stands after the other phone's win once the two
    // logs are put in order.
    game.Pass(1.1);
    SUBCASE("lost") { BusSystem::CallOnLevelComplete(false); }
    SUBCASE("left") {
        // A level that is marked as in progress while the menu is loaded counts as left. There is
        // no result for it, yet it has to break the row.
        Preferences::SetInt(WeeklyObjectivesManager::LevelInProgressKey, 1);
        Scenes::Load("MainMenu");
    }
    game.Pass(1);
    win(1);
    game.Week().CountPurchase("one");
    game.Week().CountPurchase("one");
    game.Settle();
    // As in the test before, the first refresh may meet the other phone's write, and the second
    // confirms the merged week.
    game.Refresh();
    game.Refresh();
    CHECK(game.Week().SorvanProgressStatus.starts_with("Cloud confirmed"));
    // Three wins here, one on the other phone and one more here make 5. The break came after the
    // first four, so the row is just 1.
    CHECK(game.Progress(1, 3) == 5);
    CHECK(game.Progress(3, 2) == 1);
}

TEST_CASE("the next week also begins where the last one has unsent progress, or is played while it is closed") {
    ServerWeek game;
    game.OweCoins();
    const int coins = game.Coins();
    SUBCASE("played on") {
        // The first write of the closing has arrived and its answer is held, so the win falls into
        // a week that is already being closed.
        game.backend.HoldAnswer(StandInStorage::put);
        const auto refreshing = game.Week().RefreshSorvanConfigAsync();
        game.RunUntilHeld();
        game.Week().UpdateMissionProgress("WIN_LEVELS", 1);
        game.backend.Release();
        REQUIRE(Ends(refreshing));
    }
    SUBCASE("unsent, and another phone is in the next week") {
        // The win stays on this device. By the time the server can be read again, its record
        // belongs to week-2, and there is nowhere left to send the win.
        game.backend.Refuse(StandInStorage::get, StatusCode::PermissionDenied, "", 99);
        game.Week().UpdateMissionProgress("WIN_LEVELS", 1);
        game.Settle();
        game.backend.Heal();
        JsonValue record = game.Cloud(ProgressKey);
        WeeklyObjectivesData next{.sorvanInstanceId = "week-2"};
        record.Set("DataJson", ToJson(next));
        // The instance id stands in the record and again in the week inside it, so both are moved
        // on.
        record.Set("InstanceId", "week-2");
        game.backend.Service<StandInStorage>().WriteAsOtherDevice(game.Api()->UserId(), ProgressKey, record);
        game.Refresh();
    }
    CHECK(game.Refresh() == "Ready");
    CHECK(game.Week().SorvanInstanceId() == "week-2");
    game.Deliver();
    // Neither the late win nor the unsent one may cost the player the third chest of the closed
    // week.
    CHECK(game.Coins() == coins + 500);
}

TEST_CASE("a weekly claim in a server's week pays once, and waits for a wallet that isn't there") {
    ServerWeek game;
    REQUIRE(game.Refresh() == "Ready");
    const int coins = game.Coins();
    WeeklyPendingReward claim = game.Week().NewSorvanClaimReward("week-1:milestone:3");
    // A currency that the rewards don't know is refused, so the claim can't hold something that
    // would never be paid.
    CHECK_FALSE(game.Week().TryAddSorvanRewardAmount(claim, "Gems", 1));
    game.Week().TryAddSorvanRewardAmount(claim, "Coins", 500);
    game.Week().TryAddSorvanRewardAmount(claim, "Life", 30);
    // The lives are taken away while the claim is made. It holds both coins and lives, so the
    // coins wait as well; paying just a part would leave the rest in doubt.
    const Ref<LifeSystem> lives = std::exchange(*LifeSystem::Instance, nullptr);
    game.Week().QueueSorvanClaimReward(claim);
    LifeSystem::Instance = lives;
    CHECK(game.Coins() == coins);

    game.Kill();
    game.Arrive();
    game.Refresh();
    game.Deliver();
    // The same id is queued once more after it has been paid, and must not bring another 500.
    game.Week().QueueSorvanClaimReward(claim);
    CHECK(game.Coins() == coins + 500);
    CHECK(game.CloudDelivery() == "Delivered");
}

TEST_CASE("another player gets nothing of a server's week, at whichever wait they sign in") {
    // The calls at which a refresh can be waiting. The first player leaves during that wait, and
    // what the refresh does after it must not touch the second player.
    for (const char* wait :
        {StandInInstances::list, StandInCustomFeatures::getConfigs, StandInStorage::put, StandInStorage::get}) {
        CAPTURE(wait);
        ServerWeek game;
        game.OweCoins();
        const std::string first = game.Api()->UserId();
        game.backend.Hold(wait);
        const auto refreshing = game.Week().RefreshSorvanConfigAsync();
        game.RunUntilHeld();
        ResultOf(game.Api()->LogoutAsync({}, true));
        game.backend.Release();
        game.SignInAnew();
        REQUIRE(Ends(refreshing));
        REQUIRE(game.Api()->UserId() != first);
        // The interrupted refresh must not have gone on to week-2 for a player who has left.
        CHECK(game.Week().SorvanInstanceId() == "week-1");

        CHECK(game.Refresh() == "Ready");
        // The first player had 1000 tokens, a finished tutorial and an owed chest; none of these
        // may show up in the new player's week.
        CHECK(game.Week().currentData.totalTokens == 0);
        CHECK_FALSE(game.Week().currentData.hasSeenTutorial);
        CHECK(game.Week().SorvanPendingRewardCount() == 0);
        CHECK(game.Cloud(ProgressKey)["UserId"].AsText() == game.Api()->UserId());
    }
}

TEST_CASE("what a local week owes is paid once, also when a server has taken that week over") {
    ServerWeek game;
    game.Week().JoinEvent();
    game.Week().CompleteTutorial();
    game.Week().currentData.totalTokens = 1000;
    game.Week().SaveData();
    // The server's week-1 takes over the local week with its 1000 tokens, so the third chest is
    // now earned in two saves.
    REQUIRE(game.Refresh() == "Ready");
    const int coins = game.Coins();
    game.Assign("week-2");
    // The clock moves on by a week, so the local week is over as well as the server's. Both could
    // owe the 500 coins, and they may be paid once.
    OfferPopupTime::DebugAddOffsetSeconds(7 * 86400);
    game.Kill();
    game.Arrive();
    CHECK(game.Refresh() == "Ready");
    game.Deliver();
    CHECK(game.Coins() == coins + 500);
}

TEST_CASE("with a full disk a server's week goes on, and what it owes waits") {
    ServerWeek game;
    game.OweCoins();
    REQUIRE(game.Refresh() == "Ready");
    const int coins = game.Coins();
    {
        const FullDisk disk;
        // Delivery has to be written down before it pays. With no room for that the coins stay
        // owed, and the next attempt, with space again, pays them.
        game.Deliver();
    }
    CHECK(game.Coins() == coins);
    game.Deliver();
    CHECK(game.Coins() == coins + 500);

    game.Settle();
    game.Restart();
    game.Arrive();
    {
        const FullDisk disk;
        CHECK(game.Refresh() == "Ready");
        WeeklyPendingReward claim = game.Week().NewSorvanClaimReward("week-2:milestone:1");
        claim.coins = 70;
        // A claim that the player makes is paid at once even though nothing can be saved: 500 from
        // before and 70 now make 570. The same sum must stand after the restart, neither lost nor
        // paid again.
        game.Week().QueueSorvanClaimReward(claim);
        CHECK(game.Coins() == coins + 570);
    }
    game.Restart();
    game.Arrive();
    CHECK(game.Refresh() == "Ready");
    game.Deliver();
    CHECK(game.Coins() == coins + 570);
    CHECK(game.Week().SorvanRewardReviewCount() == 0);
}

// ZUBRIK_HISTORIES=FIRST-LAST tries other seeds.
TEST_CASE("after any history a server's weeks have paid each chest once") {
    for (const int seed : HistorySeeds(1, 4)) {
        CAPTURE(seed);
        ServerWeek game;
        RandomStream random{uint64_t(seed)};
        REQUIRE(game.Refresh() == "Ready");
        game.backend.Service<StandInAccounts>().newDevicesJoin = game.Api()->UserId();
        int paid = 0, coins = game.Coins(), device = 0, week = 1;
        // Adds what the balance has gained since the last count and remembers the new balance:
        // from 100 to 600 it adds 500.
        const auto countCoins = [&] { paid += game.Coins() - std::exchange(coins, game.Coins()); };
        // The weeks that have earned the third chest, and those in which the player claimed it by
        // hand. As a set, the second shows a repeated claim, since the insertion then fails.
        std::set<std::string> reached, claimed;
        const char* methods[] = {
            StandInStorage::get, StandInStorage::put, StandInInstances::list, StandInCustomFeatures::getConfigs};
        const auto play = [&] {
            WeeklyObjectivesManager& manager = game.Week();
            if (!manager.HasVerifiedSorvanConfig()) return;
            const std::string id = manager.SorvanInstanceId();
            const int choice = random.Range(0, 4);
            if (choice == 0) {
                manager.JoinEvent();
                manager.CompleteTutorial();
                manager.currentData.totalTokens = 1000;
                // The other chests are marked as claimed, so a week can owe nothing but the 500
                // coins of the third. That makes the sum at the end easy to check.
                for (const int other : {1, 2, 4})
                    if (!manager.IsMilestoneClaimed(other)) manager.currentData.claimedMilestones.push_back(other);
                manager.SaveData();
                reached.insert(id);
            } else if (choice == 1 && manager.currentData.totalTokens >= 1000 && !manager.IsMilestoneClaimed(3)) {
                const int before = game.Coins();
                if (manager.ClaimChest(manager.config->milestones[2])) {
                    CHECK(game.Coins() == before + 500);
                    CHECK(claimed.insert(id).second);
                }
            } else {
                manager.UpdateMissionProgress("WIN_LEVELS", 1);
            }
        };
        const auto settle = [&] {
            game.backend.Heal();
            game.backend.Release();
            game.Pass(13);                      // longer than any call may take
            // Several rounds, because one refresh may have to send old progress or settle a
            // conflict before the next can move on to the running week.
            for (int tries = 0; tries < 4; tries++) game.Refresh();
            CHECK(game.Week().SorvanConfigStatus == "Ready");
            game.Deliver();
        };
        // Seven of the 24 choices play, and the others refresh, deliver, disturb or heal the
        // calls, change the week, restart or let time pass. Once week-4 runs, the choice that
        // would begin another week falls through to the restart.
        for (int step = 0; step < 60; step++) {
            const int choice = random.Range(0, 24);
            if (choice < 7) play();
            else if (choice < 10) game.Week().RefreshSorvanConfigAsync().Forget();
            else if (choice < 12) game.Week().DeliverPendingSorvanRewardsAsync().Forget();
            else if (choice < 15) game.backend.Disturb(methods[random.Range(0, 4)], random);
            else if (choice < 17) game.backend.Release();
            else if (choice < 18) game.backend.Heal();
            else if (choice < 19 && week < 4) game.Assign("week-" + std::to_string(++week));
            else if (choice < 20) {
                const bool isOther = random.Range(0, 3) == 0;
                if (isOther) settle();              // what a device never sent another can't know
                countCoins();
                game.End(random.Range(0, 2));
                // Calls that the ended run left behind are let go and the faults are removed, so
                // that the next run can get to the menu.
                game.backend.Release();
                game.backend.Heal();
                if (isOther) game.SwitchTo(device = 1 - device);
                else game.Start();
                game.Arrive();
                // The balance is read anew, so that a difference between the two runs or the two
                // devices doesn't count as a payment.
                coins = game.Coins();
            } else game.Pass(random.Range(0, 15) * 0.2);
        }
        settle();
        const std::string id = "week-" + std::to_string(week);
        CHECK(game.Week().SorvanInstanceId() == id);
        CHECK(game.Week().SorvanPendingRewardCount() == 0);
        // The last week is still running, so its chest is owed only if the player has claimed it.
        // If week-1 and week-2 earned theirs and week-3 is running unclaimed, 1000 coins are owed.
        if (!claimed.contains(id)) reached.erase(id);
        countCoins();
        const int owed = 500 * int(reached.size());
        // Never more than is owed; and what is missing has to be in review, where it can still be
        // found.
        CHECK(paid <= owed);
        CHECK(paid + game.CoinsInReview() >= owed);  // what may have been paid is in review, too
    }
}
