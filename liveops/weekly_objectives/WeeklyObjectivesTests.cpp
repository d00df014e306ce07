/*
 * Plays the weekly missions through whole sessions of the game: a case moves the clock, plays
 * levels, closes and reopens the game, and then compares the saved week, the wallet and the sent
 * events with what they should be. Time moves only when a case says so, which lets a rollover, a
 * wrong clock or a kill fall at a chosen moment. Several cases run their body once for each
 * SUBCASE, so the checks after the branches hold for every way of getting there. The managers are
 * shared through their static instances, and a case that takes one away puts it back before the
 * game goes on.
 */
#include "app/services/ads/AdsManager.h"
#include "engine/base/Format.h"
#include "engine/base/Json.h"
#include "engine/base/StoredJson.h"
#include "engine/base/Text.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/DataManager.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/weekly_objectives/WeeklyTest.h"
#include "sdk/standin/StandInAds.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/FullDisk.h"
#include "tests/play/TimeServer.h"

using namespace WeeklyObjectives;
using Manager = WeeklyObjectivesManager;
using Delivery = WeeklyRewardDeliveryState;

namespace {

// Counts the saves through onDataUpdate, which is raised after SaveData, to show that one deed
// doesn't save several times.
struct SaveCounter {
    void OnSaved(const WeeklyObjectivesData&) { count++; }
    int count = 0;
};

int Boosters(BoosterTypes type) { return BoosterManager::instance->GetBoosterCount(type); }

}

TEST_CASE("a week of missions runs from Monday to Monday, and the next begins only when it is asked for") {
    WeeklyTest game;
    CHECK(game.Data().cycleStartDateStr == "2026-01-05T00:00:00.0000000Z");
    CHECK(game.Data().participationCount == 1);
    CHECK(game.Progress(7, 1) == 1);            // today's login counts for all seven days
    game.Do("now 2026-01-11T23:59:58Z");
    game.Reopen();
    CHECK(game.Progress(7, 1) == 2);
    CHECK(game.Week().GetCurrentDayIndex() == 6);
    CHECK(game.Week().GetRemainTimeInSeconds() == 1);
    // This passes midnight without a visit to the menu. The win then belongs to no week: the old
    // one has ended and must not count it, and the new one hasn't been asked for yet.
    game.Wait(2);
    game.Win();
    CHECK(game.Week().IsEventEnded());
    CHECK(game.Progress(1, 3) == 0);

    // The menu is what asks for the next week. Having joined carries over, while the progress
    // starts anew with the login of that day.
    game.ReturnToMenu();
    CHECK(game.Data().cycleStartDateStr == "2026-01-12T00:00:00.0000000Z");
    CHECK(game.Data().participationCount == 2);
    CHECK(game.Data().isStarted);
    CHECK(game.Progress(7, 1) == 1);
    CHECK(game.Sent("live_ops_eventcompleted") == 1);
}

TEST_CASE("a game that stays open counts each day for the weekly logins") {
    WeeklyTest game;
    game.SkipDays(1);
    game.Frame();                               // the menu stands open at midnight
    CHECK(game.Progress(7, 1) == 2);
    // The second midnight is noticed on the return from the background instead of in a frame, so
    // both ways of seeing a new day are covered.
    game.SkipDays(1);
    game.Do("pause");
    game.Do("resume");
    CHECK(game.Progress(7, 1) == 3);
}

TEST_CASE("a game that stays open counts the first level of a new week, and pays on the menu what the old one owes") {
    WeeklyTest game;
    game.Complete(1, 4);
    const int coins = game.Coins();
    game.SkipDays(7);
    bool isBack = false;
    SUBCASE("the player comes back to the menu, and closes a card there") {
        // While a card lies over the menu, the rollover has to wait: the coins stay as they were
        // even after a second. Once the card is gone, a tenth of a second is enough.
        MainMenuPopupCollision::PushTransientModal("a card");
        game.Do("pause");
        game.Do("resume");
        game.Wait(1);
        CHECK(game.Coins() == coins);
        MainMenuPopupCollision::PopTransientModal();
        game.Wait(0.1f);
        isBack = true;
    }
    // Left empty on purpose: it gives the body a second run in which the old week is still in
    // place when the level is entered.
    SUBCASE("the player goes on with the next level") {}
    CHECK(game.Data().participationCount == (isBack ? 2 : 1));
    game.EnterLevel();
    // Without the visit to the menu the 50 coins are still owed here, though the win that follows
    // already counts for the new week.
    CHECK(game.Coins() == coins + (isBack ? 50 : 0));
    game.Win();
    CHECK(game.Progress(1, 3) == 1);
    game.ReturnToMenu();
    // Both runs end with the same sum. In the first the coins were there before, so this also
    // shows that the menu doesn't pay them again.
    CHECK(game.RunUntil([&] { return game.Coins() == coins + 50; }, 3));
    CHECK(game.Progress(1, 3) == 1);
    CHECK(game.Data().participationCount == 2);
}

TEST_CASE("days before the player joins the weekly missions count, too") {
    WeeklyTest game(false);
    CHECK(game.Data().loginDates.size() == 1);
    game.SkipDays(1);
    game.Reopen();
    game.Week().JoinEvent();
    CHECK(game.Progress(7, 1) == 2);
    // The dates noted belong to one week: after seven days the list holds the new login alone, not
    // three.
    game.SkipDays(7);
    game.Reopen();
    CHECK(game.Data().loginDates.size() == 1);
}

TEST_CASE("a start counts its login by the table that the publisher sent; another one counts from Monday on") {
    const TestFolder folder;
    // Writes a table with one day of two missions. The file is named after the first type, so the
    // second table doesn't overwrite the first.
    const auto send = [&](const char* first, const char* second) {
        const std::string file = folder.path + "/" + first + ".json";
        const std::string table = R"({ "RemoteWeeklyObjectivesConfig": { "jsonWeeklyObjectivesConfig": {
            "days": [{ "dayIndex": 1, "missions": [{ "missionIndex": 1, "type": "FIRST", "target": 8 },
                                                   { "missionIndex": 2, "type": "SECOND", "target": 3 }] }],
            "milestones": [{ "milestoneIndex": 1, "tokensRequired": 5 }] } } })";
        Files::Write(file, Replace(Replace(table, "FIRST", first), "SECOND", second));
        return file;
    };
    WeeklyTest game(true, 30, send("WIN_LEVELS", "LOGIN"));
    game.Win(3);
    game.SkipDays(1);
    game.Reopen();
    CHECK(game.Progress(1, 1) == 3);
    CHECK(game.Progress(1, 2) == 2);

    // The new table swaps the two types. The running week keeps its own: mission 1 stays at 3
    // wins, where counting logins would give 2. A week later the new table is in force, and the
    // same mission shows 1, the first login.
    game.Do("remote " + send("LOGIN", "WIN_LEVELS"));
    game.Reopen();
    CHECK(game.Progress(1, 1) == 3);
    game.SkipDays(7);
    game.Reopen();
    CHECK(game.Progress(1, 1) == 1);
}

TEST_CASE("each thing that the player does advances its weekly missions and no others") {
    WeeklyTest game;
    game.EnterLevel();
    LevelData level = *LevelManager::instance->selectedLevel;
    // The manager of levels now points at a local copy, so the difficulty can be changed without
    // touching the real level. The old pointer must go back before the copy goes out of scope.
    const LevelData* played = std::exchange(LevelManager::instance->selectedLevel, &level);
    const auto win = [&](LevelData::Difficulty difficulty, bool isTutorial = false) {
        level.difficulty = difficulty;
        level.hasTutorial = isTutorial;
        level.tutorialStages.resize(1);
        game.Win();
    };
    const auto use = [](BoosterTypes type) { BoosterManager::instance->OnBoosterUsedOnly(type); };
    const auto watch = [&](StandInAds::Answer answer) {
        StandIns::Ads().nextAnswer = answer;
        AdsManager::Instance->ShowRewardedVideo(nullptr, "coins");
        game.Wait(3);
    };
    using enum LevelData::Difficulty;
    // The expected text lists the missions that advance, in the order of the table below. A hard
    // level with a tutorial counts as a win but not as a hard one, and an ad closed early counts
    // for nothing. Earning 500 coins gives 100, because progress stops at the target.
    const std::pair<Callback<void()>, const char*> cases[] = {
        {[&] { win(Hard); }, "PLAY X LEVELS:1 WIN_LEVELS:1 WIN_ROW:1 WIN_HARD_LEVELS:1 "},
        {[&] { win(VeryHard); }, "PLAY X LEVELS:1 WIN_LEVELS:1 WIN_ROW:1 WIN_VERY_HARD:1 "},
        {[&] { win(Hard, true); }, "PLAY X LEVELS:1 WIN_LEVELS:1 WIN_ROW:1 "},
        {[&] { game.Lose(); }, "PLAY X LEVELS:1 "},
        {[&] { use(BoosterTypes::ExtraSlot); }, "USE_BOOSTERS:1 USE_ADD_SLOT:1 "},
        {[&] { use(BoosterTypes::MoveBlockedBucket); }, "USE_BOOSTERS:1 USE X BOOSTER 2:1 "},
        {[&] { use(BoosterTypes::FillABucket); }, "USE_BOOSTERS:1 USE_FILL_BOX:1 "},
        {[&] { use(BoosterTypes::Shuffle); }, "USE_BOOSTERS:1 "},
        {[&] { DataManager::instance->SetMoney(game.Coins() + 500); }, "EARN_COINS:100 "},
        {[&] { DataManager::instance->SetMoney(game.Coins() - 30); }, "SPEND X COINS:30 "},
        {[&] { watch(StandInAds::Answer::Closed); }, ""},
        {[&] { watch(StandInAds::Answer::Watched); }, "WATCH_RV:1 "},
    };
    std::vector<WeeklyMissionConfigData>& missions = game.Week().config->days[6].missions;
    missions.clear();
    // The type in small letters is a decoy: it appears in no expected text, so it would show up if
    // types were compared without regard to case.
    for (const char* type :
        {"PLAY X LEVELS", "WIN_LEVELS", "win_levels", "WIN_ROW", "WIN_HARD_LEVELS", "WIN_VERY_HARD", "USE_BOOSTERS",
            "USE_ADD_SLOT", "USE X BOOSTER 2", "USE_FILL_BOX", "EARN_COINS", "SPEND X COINS", "WATCH_RV"})
        missions.push_back({int(missions.size()) + 1, type, 100});
    SaveCounter saves;
    game.Week().onDataUpdate.Add(&saves, &SaveCounter::OnSaved);
    for (const auto& [deed, expected] : cases) {
        game.Week().ResetMissionProgress();
        saves.count = 0;
        deed();
        std::string advanced;
        for (const WeeklyMissionConfigData& mission : missions)
            if (const int progress = game.Progress(7, mission.missionIndex))
                advanced += Format("{0}:{1} ", mission.type, progress);
        CHECK(advanced == expected);
        // One save for a deed that advances something, however many missions it touches, and none
        // for a deed that advances nothing. The coin cases are left out of this check.
        if (!Contains(expected, "COINS")) CHECK(saves.count == !advanced.empty());
    }
    game.Week().onDataUpdate.Remove(&saves, &SaveCounter::OnSaved);
    LevelManager::instance->selectedLevel = played;
}

TEST_CASE("a loss, leaving a level and a kill break a weekly row, but not one that is complete") {
    WeeklyTest game;
    game.Win(5);
    SUBCASE("loss") { game.Lose(); }
    SUBCASE("leaving") {
        game.EnterLevel();
        game.ReturnToMenu();
    }
    SUBCASE("kill") {
        game.EnterLevel();
        game.Reopen();
    }
    // Two rows saw the same five wins. The first was complete at 5 and stays; the one on day 3
    // needs more and falls back to 0. The plain count of wins isn't touched by a loss.
    CHECK(game.Progress(1, 2) == 5);
    CHECK(game.Progress(3, 2) == 0);
    CHECK(game.Progress(1, 3) == 5);

    game.EnterLevel();
    game.Win();
    // Going back to the menu after a win is not leaving a level, so the row that has just begun
    // anew keeps its 1.
    game.ReturnToMenu();
    CHECK(game.Progress(3, 2) == 1);
}

TEST_CASE("what a week of missions still owes is paid once, by the table that it began with") {
    WeeklyTest game;
    game.Complete(1, 4);                        // 50 coins
    game.Complete(3, 2);                        // 100 coins; its 70 tokens would reach the last chest
    game.SetTokens(1950);
    game.Week().ClaimMilestone(1);
    // The changed table is stored with the week only, while the one in force still has its old
    // chest. Paying 700 coins for the third chest proves that the stored table is used.
    WeeklyObjectivesConfig table = *game.Week().config;
    table.milestones[2].coins = 700;
    game.Data().cycleConfigJson = ToJson(table);
    game.Week().SaveData();
    const int coins = game.Coins(), slots = Boosters(BoosterTypes::ExtraSlot),
              fills = Boosters(BoosterTypes::FillABucket);

    // The coins add up to 50 + 100 + 700 = 850. The 70 tokens of the unclaimed mission are not
    // added to the 1950, so the last chest stays out of reach and the highest milestone is 3. The
    // second start finds the entries marked as delivered and pays nothing.
    game.SkipDays(8);
    for (int start = 0; start < 2; start++) {
        game.Reopen();
        CHECK(game.Coins() == coins + 850);
        CHECK(Boosters(BoosterTypes::ExtraSlot) == slots + 1);
        CHECK(Boosters(BoosterTypes::FillABucket) == fills + 1);
        CHECK(game.Progress(1, 5) == 0);        // those coins weren't earned in this week
        CHECK(game.Data().totalTokens == 0);
        // The payment is reported under participation 1, the week that owed it, although the
        // player is in the second by now.
        CHECK(game.Print("reported live_ops_itemtransaction participation_count") == (start == 0 ? "1" : "none"));
    }
    const WeeklyLocalPendingReward& lives = game.Data().localPendingRewards.at(1);
    CHECK(lives.amount == 45);
    CHECK(lives.sourceMaxMilestone == 3);
    CHECK(lives.delivery == Delivery::Delivered);
}

TEST_CASE("an owed weekly reward is paid after a kill only if its delivery hadn't begun") {
    WeeklyTest game;
    // The amounts 1, 10 and 100 tell from the sum which entries were paid. An entry caught in
    // Delivering may or may not have reached the wallet, so it isn't paid again but kept for
    // review.
    for (const auto& [state, amount] :
        {std::pair(Delivery::Pending, 1), {Delivery::Delivering, 10}, {Delivery::Delivered, 100}}) {
        WeeklyLocalPendingReward& entry = game.Data().localPendingRewards.emplace_back();
        entry.rewardType = "Coins";
        entry.amount = amount;
        entry.delivery = state;
    }
    game.Week().SaveData();
    const int coins = game.Coins();
    game.Reopen();
    CHECK(game.Coins() == coins + 1);
    CHECK(game.Week().LocalRewardDeliveryStatus() == "Pending: 0, Needs review: 1");
}

TEST_CASE("with a full disk the old week stays, and a weekly reward is neither lost nor paid twice") {
    WeeklyTest game;
    game.Complete(1, 4);
    const int coins = game.Coins();
    SUBCASE("at a claim") {
        const FullDisk disk;
        game.Week().ClaimMission(1, 4);
        // The game ends while the disk is still full, since the guard lives to the end of the
        // block. What the claim did can't have been saved afterwards.
        game.End(true);
    }
    SUBCASE("at the rollover") {
        game.SkipDays(7);
        {
            const FullDisk disk;
            // If the old week can't be saved along with what it owes, nothing of the rollover may
            // show: no event, no entry, no coins.
            game.Week().CheckCycleReset();
        }
        CHECK(game.Sent("live_ops_eventcompleted") == 0);
        CHECK(Contains(game.Errors(), "old cycle retained"));
        CHECK(game.Week().IsEventEnded());
        CHECK(game.Data().localPendingRewards.empty());
        CHECK(game.Coins() == coins);
    }
    SUBCASE("at the delivery") {
        game.SkipDays(7);
        // Without a wallet the rollover can note the reward but not pay it. That leaves one
        // pending entry, whose delivery is then tried on a full disk.
        const Ref<DataManager> wallet = std::exchange(*DataManager::instance, nullptr);
        game.Week().CheckCycleReset();
        CHECK(game.Week().LocalPendingRewardCount() == 1);
        DataManager::instance = wallet;
        const FullDisk disk;
        game.Week().TryDeliverLocalPendingRewards();
        game.End(true);
    }
    game.Reopen();
    // After the first branch this claim pays the 50 coins. After the other two a new week has
    // begun, its mission isn't complete, and the coins come from the rollover. A sum of 0 would be
    // a loss, 100 a double payment.
    game.Week().ClaimMission(1, 4);
    CHECK(game.Coins() == coins + 50);
}

TEST_CASE("a weekly claim that can't be paid stays open") {
    WeeklyTest game;
    game.SetTokens(1000);
    const int coins = game.Coins();
    const WeeklyMilestoneConfigData chest = game.Week().config->milestones[2];
    // The chest holds more than coins. With the inventory missing, the claim must fail as a whole:
    // had its 500 coins been paid at the first try, the sum at the end would be 1000.
    const Ref<BoosterManager> inventory = std::exchange(*BoosterManager::instance, nullptr);
    CHECK_FALSE(game.Week().ClaimChest(chest));
    BoosterManager::instance = inventory;
    CHECK(game.Week().ClaimChest(chest));
    CHECK_FALSE(game.Week().ClaimChest(chest));
    CHECK(game.Coins() == coins + 500);
}

TEST_CASE("a clock that is set back for a while takes nothing from the week that it left") {
    WeeklyTest game;
    game.SetTokens(1000);
    const int coins = game.Coins();
    const auto goTo = [&](int days, const char* week) {
        game.SkipDays(days);
        game.Reopen();
        CHECK(game.Data().cycleStartDateStr == std::string(week) + "T00:00:00.0000000Z");
    };
    goTo(-1, "2025-12-29");
    CHECK(game.Data().totalTokens == 0);
    goTo(1, "2026-01-05");
    CHECK(game.Data().totalTokens == 1000);
    CHECK(game.Coins() == coins);

    // From 5 January the clock goes to 6 December and then to 29 November, which leaves two more
    // weeks behind. Another 47 days lead to 15 January, when the week with the 1000 tokens is over
    // and its chests fall due.
    goTo(-30, "2025-12-01");
    goTo(-7, "2025-11-24");
    goTo(47, "2026-01-12");                     // its days went by meanwhile
    CHECK(game.RunUntil([&] { return game.Coins() > coins; }, 3));
    CHECK(game.Sent("live_ops_eventcompleted") == 3);       // each of the three weeks, once
}

TEST_CASE("who joins the missions while the clock is wrong takes part in the right week, too") {
    WeeklyTest game(false);
    const auto goTo = [&](int days) {
        game.SkipDays(days);
        game.Reopen();
    };
    game.Week().UpdateMissionProgress("EARN_COINS", 10);
    const int earned = game.Progress(1, 2);
    goTo(-7);
    // The player joins in the earlier week only. On the return the joining has to be carried into
    // the week that was left, without replacing the progress it already had.
    game.Week().JoinEvent();
    game.Week().CompleteTutorial();
    goTo(7);
    CHECK(game.Data().isStarted);
    CHECK(game.Progress(1, 2) == earned);
    CHECK(game.Sent("live_ops_eventjoined") == 1);
}

TEST_CASE("a damaged week is set aside") {
    WeeklyTest game;
    // A text cut off in the middle can't be read. It is kept under a second key, and a new week
    // starts with its full set of progress records.
    Preferences::SetText(Manager::SAVE_KEY, "{\"totalTok");
    game.Reopen(false);
    CHECK(Preferences::GetText("WeeklyObjectivesPlayerData.damaged") == "{\"totalTok");
    CHECK(game.Data().missionProgress.size() == 35);
    CHECK(game.Data().participationCount == 1);
}

TEST_CASE("the start of a weekly reward's week is read in all its old forms") {
    using Converter = WeeklyRewardCycleStartUtcConverter;
    // All six name the same midnight. The one with an offset is converted, 01:00 at +01:00 being
    // 00:00 UTC, while those without a zone are taken as UTC already. Dots mean that the day comes
    // first, slashes the month.
    for (const char* text : {"2025-01-06T00:00:00Z", "2025-01-06T01:00:00+01:00", "2025-01-06T00:00:00",
             "2025-01-06 00:00:00", "06.01.2025 0:00:00", "1/6/2025 12:00:00 AM"})
        CHECK(Converter::WriteJson(Converter::ReadJson(text)).AsText() == "2025-01-06T00:00:00.0000000Z");
    CHECK(Converter::ReadJson(nullptr) == DateTime());
    CHECK_THROWS_AS(Converter::ReadJson(7), JsonSerializationException);
    CHECK_THROWS_AS(Converter::ReadJson("Monday"), JsonSerializationException);
}

TEST_CASE("weekly missions: a restart with a wrong clock begins no week once a server has told the time") {
    WeeklyTest game;
    game.SetTokens(30);
    const TimeServer server("Mon, 05 Jan 2026 09:00:00 GMT");
    // The steps add up: the clock is first 8 days ahead and then, after going back 16, 8 days
    // behind. By itself either would lead into another week, and the 30 tokens would be gone.
    for (int days : {8, -16}) {
        game.Skip(days * 24 * 60, false);
        game.Reopen();
        game.Wait(2);
        CHECK(game.Data().totalTokens == 30);
    }
}
