// The daily missions as a player meets them.
#include "app/startup/InitializeManager.h"
#include "engine/base/Json.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "liveops/foundation/missions/QuestManager.h"
#include "liveops/foundation/missions/QuestUI.h"
#include "tests/play/DailyGame.h"
#include "tests/play/Ledger.h"
#include <doctest/doctest.h>

// "1* 2 | 0": the wins of each mission and of the streak; a star for a claim.
static std::string Progress() {
    const auto text = [](const auto& goal) {
        return std::to_string(goal.levelWinsAchieved) + (goal.IsClaim ? "*" : "");
    };
    const QuestData& record = QuestManager::instance->playerQuestData.value();
    std::string all;
    for (const Quest& mission : record.Quests) all += text(mission) + " ";
    return all + "| " + text(record.Streak);
}

TEST_CASE("wins fill the missions; once all are claimed they fill the streak, which a loss empties until it is full") {
    DailyGame game;
    QuestManager& quests = **QuestManager::instance;
    game.EndLevel(true);
    CHECK(!quests.ClaimQuest(1));
    CHECK(!quests.ClaimQuest(2));
    CHECK(!quests.ClaimStreak());
    game.EndLevel(false);
    game.EndLevel(true);
    game.EndLevel(true);
    CHECK(Progress() == "1 2 | 0");
    CHECK(quests.ClaimQuest(0));
    CHECK(quests.ClaimQuest(1));
    game.EndLevel(true);
    CHECK(Progress() == "1* 2* | 1");
    CHECK(quests.IsStreakAtStake());
    game.EndLevel(false);
    CHECK(Progress() == "1* 2* | 0");
    CHECK_FALSE(quests.IsStreakAtStake());
    for (const bool isWon : {true, true, true, false}) game.EndLevel(isWon);
    CHECK_FALSE(quests.IsStreakAtStake());
    game.Kill();
    game.OpenMenu();
    CHECK(Progress() == "1* 2* | 2");
}

TEST_CASE("a reward that waits opens the missions, and pays once however often it is pressed or the game is killed") {
    DailyGame game;
    game.EndLevel(true);
    game.EndLevel(true);
    game.Do("scene MainMenu");
    game.Do("until text MissionsButton/Badge 2 within 1");
    game.Do("press Mission2/Claim");
    FindObject("Mission2")->Get<QuestItemUI>()->ClaimOnClick();
    CHECK(game.Is("coins 550"));
    game.Kill();
    game.OpenMenu();
    CHECK(game.Is("coins 550"));
    CHECK(!game.Is("visible Mission2/Claim"));
    game.Do("press Mission1/Claim");
    CHECK(game.RunUntil("visible Bonus/Streak/Title", 4));
    CHECK(game.Is("text Bonus/Streak/Bar \"0/2\""));

    game.EndLevel(true);
    game.EndLevel(true);
    game.Do("scene MainMenu");
    const int fills = BoosterManager::instance->GetBoosterCount(BoosterTypes::FillABucket);
    game.Do("press Bonus/Gift");
    game.Do("press MissionsBonus/Card/Close");
    game.Do("press Bonus/Gift");
    game.Do("press MissionsBonus/Card/Claim");
    FindFirst<QuestRewardUI>(true)->ClaimStreak();
    Ledger::Expect();
    game.Kill();
    game.OpenMenu();
    CHECK(game.Is("coins 770"));
    CHECK(BoosterManager::instance->GetBoosterCount(BoosterTypes::FillABucket) == fills + 2);
    CHECK(!game.Is("visible MissionsButton/Icon"));
    CHECK(!game.Is("visible Missions/Card"));
}

TEST_CASE("who goes for more coins from the missions' card sees the shop, and not the card") {
    DailyGame game;
    game.EndLevel(true);
    game.EndLevel(true);
    game.Do("scene MainMenu");
    REQUIRE(game.RunUntil("visible Missions/Card", 3));
    game.Wait(0.5f);
    game.Do("press TopBar/Coins/Plus");
    CHECK(game.RunUntil("not visible Missions/Card", 1));
    CHECK(game.RunUntil("visible LayoutB/Starter", 2));
}

TEST_CASE("more missions than the card has room for scroll to the one that waits, so that all can be claimed") {
    DailyGame game;
    QuestData goals = *QuestManager::instance->currentQuestData;
    goals.Quests.resize(9, goals.Quests[0]);
    QuestManager::instance->InitCurrentQuest(ToJson(goals));
    game.Do("press MissionsButton");
    CHECK(game.RunUntil("visible Mission1/Bar", 1));
    game.EndLevel(true);
    game.EndLevel(true);
    game.Do("scene MainMenu");
    game.Do("until visible Missions/Card within 3");
    for (int mission = 1; mission <= 9; mission++) {
        if (!game.RunUntil("visible Mission" + std::to_string(mission) + "/Claim", 0.5f)) {
            game.Do("press Missions/Card/Close");
            game.Wait(1);
            game.Do("press MissionsButton");
        }
        game.Do("press Mission" + std::to_string(mission) + "/Claim");
    }
    CHECK(game.RunUntil("visible Bonus/Streak/Title", 4));
}

TEST_CASE("a new day starts from nothing, whoever notices it first") {
    DailyGame game;
    game.EndLevel(true);
    QuestManager::instance->ClaimQuest(0);
    game.Do("press MissionsButton");
    game.Do("now 2039-01-06T00:00:05Z");
    SUBCASE("the timer") {
        FindFirst<QuestRewardUI>(true)->object->SetActive(true);  // yesterday's
        game.Wait(1.1f);
        CHECK(Progress() == "0 0 | 0");
        CHECK(game.Is("text Mission1/Bar \"0/1\""));
        CHECK(game.RunUntil("not visible MissionsBonus/Card/Claim", 1));
    }
    SUBCASE("the timer, while the menu's buttons keep their places") {
        game.Do("press Missions/Card/Close");
        game.Do("until visible MissionsButton/Icon within 1");
        game.Do("now 2039-01-06T23:59:58Z");
        CHECK_FALSE(game.RunUntil("not visible MissionsButton/Icon", 3));
    }
    SUBCASE("a level that ends before the timer") {}
    SUBCASE("the next start") {
        game.Kill();
        game.OpenMenu();
        CHECK(Progress() == "0 0 | 0");
    }
    game.EndLevel(true);
    CHECK(Progress() == "1 1 | 0");
    game.Do("now 2038-12-01T12:00:00Z");        // the clock was weeks ahead
    game.Wait(1.1f);
    CHECK(Progress() == "0 0 | 0");
}

TEST_CASE("a mission day may end after midnight, or leave the evening free") {
    DailyGame game;
    const auto open = [&](const char* start, const char* end) {
        QuestData goals = *QuestManager::instance->currentQuestData;
        goals.QuestStartTime = start;
        goals.QuestEndTime = end;
        QuestManager::instance->InitCurrentQuest(ToJson(goals));
    };
    game.Do("now 2039-01-06T01:00:00Z");
    open("08:00:00", "07:59:59");
    game.EndLevel(true);
    CHECK(Progress() == "1 1 | 0");
    CHECK(game.RunUntil("text MissionsButton/Timer \"6h 59m\"", 2));
    game.Do("now 2039-01-06T08:00:05Z");
    game.Wait(1.1f);
    CHECK(Progress() == "0 0 | 0");
    CHECK(game.Is("text MissionsButton/Timer \"23h 59m\""));

    open("04:00:00", "07:00:00");
    game.EndLevel(true);
    CHECK(Progress() == "0 0 | 0");
    CHECK(game.RunUntil("not visible MissionsButton/Icon", 2));
    game.Do("now 2039-01-07T04:00:05Z");
    CHECK(game.RunUntil("visible MissionsButton/Icon", 2));
}

TEST_CASE("what a mission has earned and nobody claimed by midnight is paid once, as soon as the game is open") {
    for (const std::string place : {"menu", "level", "next start", "killed"}) {
        CAPTURE(place);
        DailyGame game;
        game.EndLevel(true);
        game.EndLevel(true);
        CHECK(QuestManager::instance->ClaimableCount() == 2);
        if (place == "level") game.Do("scene SampleScene");
        if (place == "next start") game.End();
        game.Do("now 2039-01-06T00:00:05Z");
        if (place == "killed") game.Kill();
        if (place != "level") game.OpenMenu();
        CHECK_FALSE(game.Is("visible Missions/Card"));          // which would show yesterday's
        if (place == "level") {
            game.Wait(2);
            CHECK(game.Is("coins 500"));
            game.Do("scene MainMenu");
        }
        CHECK(game.RunUntil("visible \"Daily missions\"", 3));
        game.Wait(2);
        CHECK(game.Is("coins 570"));
        CHECK(Progress() == "0 0 | 0");
        Ledger::Expect();
        game.Kill();
        game.OpenMenu();
        game.Wait(2);
        CHECK(game.Is("coins 570"));
    }
}

TEST_CASE(
    "what was earned in missions that others have replaced overnight is paid once, and not before their day ends") {
    DailyGame game;
    game.EndLevel(true);
    game.EndLevel(true);
    QuestData others = *QuestManager::instance->currentQuestData;
    others.QuestName = "Weekend";
    const auto wait = [&] {
        QuestManager::instance->InitCurrentQuest(ToJson(others));
        game.Wait(2);
    };
    SUBCASE("in the same version") {}
    SUBCASE("together with an update of the game") { Preferences::DeleteKey("DailyMissions.Due"); }
    wait();
    CHECK(game.Is("coins 500"));
    game.Do("now 2039-01-06T00:00:05Z");
    for (int start = 0; start < 2; start++) {
        game.Kill();
        game.OpenMenu();
        wait();
        CHECK(game.Is("coins 570"));
        Ledger::Expect();
    }
}

TEST_CASE("other goals and missions that are off keep the day's progress, and a damaged record starts anew") {
    DailyGame game;
    QuestManager& quests = **QuestManager::instance;
    game.EndLevel(true);
    quests.ClaimQuest(0);
    QuestData goals = *quests.currentQuestData;
    goals.Quests.emplace_back();
    quests.InitCurrentQuest(ToJson(goals));
    CHECK(Progress() == "1* 1 0 | 0");
    game.EndLevel(true);
    goals.Quests.resize(1);                     // as the built-in ones may be, which come first at each start
    quests.InitCurrentQuest(ToJson(goals));
    goals.Quests.resize(3);
    quests.InitCurrentQuest(ToJson(goals));
    CHECK(Progress() == "1* 2 1 | 0");
    CHECK_THROWS(quests.InitCurrentQuest("{ broken"));
    CHECK(Progress() == "1* 2 1 | 0");
    InitializeManager::instance->enableQuest.QuestID = 0;       // as where the settings couldn't be fetched
    game.EndLevel(true);
    game.Wait(1.1f);
    CHECK(Progress() == "1* 2 1 | 0");
    Preferences::SetText("Daily Mission-1", "{ broken");
    quests.InitCurrentQuest(ToJson(goals));
    CHECK(Progress() == "0 0 0 | 0");
}

TEST_CASE("missions count nothing before their level, and their button says when they open") {
    DailyGame game;
    QuestManager::instance->currentQuestData->lockedByLevel = 40;
    game.EndLevel(true);
    CHECK(Progress() == "0 0 | 0");
    CHECK(game.RunUntil("text MissionsButton/Timer \"Lv. 40\"", 2));
    for (int press = 0; press < 2; press++) {
        game.Do("press MissionsButton");
        CHECK(game.RunUntil("visible \"Opens at level 40\"", 1));
        game.Wait(2);
    }
    InitializeManager::instance->enableQuest.QuestID = 2;
    CHECK(game.RunUntil("not visible MissionsButton/Icon", 2));
}

TEST_CASE("the missions' countdown names its two largest units") {
    for (const auto& [seconds, text] : std::initializer_list<std::pair<int, std::string>>{
             {90061, "1d 01h"}, {86400, "1"}, {3661, "1h 01m"}, {61, "1m 01s"}, {59, "59s"}, {-3, "0s"}})
        CHECK(QuestManager::FormatTimer(seconds) == text);
}
