#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "liveops/collection_bar/CollectionBarTest.h"
#include "liveops/collection_bar/MultiKeyDictionary.h"
#include "tests/play/FullDisk.h"
#include "tests/play/TimeServer.h"

namespace CollectionBar {
namespace {

constexpr double Day = 24 * 60;
using Indices = std::vector<int>;

CollectionBarConfig Fixed(int days) {
    CollectionBarConfig config;
    config.fixedDurationDays = days;
    return config;
}
// 0 days: that window is off.
CollectionBarConfig Weekly(int weekdays, int weekend) {
    CollectionBarConfig config;
    config.fixedDurationEnabled = false;
    config.weekdayEventEnabled = weekdays != 0;
    config.weekendEventEnabled = weekend != 0;
    config.weekdayDurationDays = weekdays;
    config.weekendDurationDays = weekend;
    return config;
}

}

TEST_CASE("the collection bar's calendar opens the right window") {
    const struct {
        CollectionBarConfig config;
        const char *now, *window;
    } cases[] = {{Fixed(4), "2026-01-03T12:00:00Z", "fixed Run-20260101 4"},
        {Fixed(4), "2026-01-04T23:59:59Z", "fixed Run-20260101 4"},
        {Fixed(4), "2026-01-05T00:00:00Z", "fixed Run-20260105 4"}, {Fixed(0), "2026-01-05T00:00:00Z", ""},
        {Fixed(-3), "2026-01-05T00:00:00Z", ""},
        {Fixed(2'000'000'000), "2026-01-05T00:00:00Z", "fixed Run-00010101 1000000"},
        {Weekly(3, 2), "2026-01-07T23:59:59Z", "weekday Run-20260105 3"}, {Weekly(3, 2), "2026-01-08T00:00:00Z", ""},
        {Weekly(3, 2), "2026-01-11T23:00:00Z", "weekend Run-20260110 2"}, {Weekly(3, 0), "2026-01-10T08:00:00Z", ""},
        {Weekly(3, 7), "2026-01-10T00:00:00Z", "weekend Run-20260110 2"}, {Weekly(3, 1), "2026-01-11T08:00:00Z", ""},
        {Weekly(0, 7), "2026-01-12T08:00:00Z", ""}, {Weekly(9, 2), "2026-01-11T08:00:00Z", "weekday Run-20260105 7"},
        {Weekly(-1, 0), "2026-01-05T08:00:00Z", "weekday Run-20260105 1"}};
    for (const auto& each : cases) {
        INFO(each.now);
        const CycleWindow window =
            CollectionBarScheduler::ResolveCycle(DateTime::TryParseIso(each.now).value(), &each.config);
        CHECK((window.isActive ? Format("{0} {1} {2}", window.eventType, window.runId,
                                     (window.endUnix - window.startUnix) / 86400)
                               : "") == each.window);
    }
}

TEST_CASE("the collection bar counts wins only once the season's start is confirmed, and by their difficulty") {
    BarTest game;
    game.Win();
    CHECK(game.Data().tokens == 0);
    game.ReturnToMenu();
    game.Join();
    game.Bar().JoinEvent();
    CHECK(game.Data().participationCount == 1);

    game.EnterLevel();
    LevelData level;
    const LevelData* played = std::exchange(LevelManager::instance->selectedLevel, &level);
    InitializeManager::instance->remoteDifficultyOrder.enabled = false;
    for (const auto& [difficulty, tokens] : {std::pair(0, 4), {1, 4}, {2, 8}, {3, 12}}) {
        level.difficulty = decltype(level.difficulty)(difficulty);
        game.Win();
        CHECK(game.Bar().lastLevelEarnedTokens == tokens);
    }
    PuzzleAnalytics::Instance->movesLeft = 0;
    PuzzleAnalytics::Instance->OnGameFinish();
    CHECK(game.Is("reported game_finish collection_bar_tokens_collected 12"));
    level.hasTutorial = true;
    level.tutorialStages.resize(1);
    game.Win();
    LevelManager::instance->selectedLevel = played;
    game.Lose();
    CHECK(game.Bar().lastLevelEarnedTokens == 0);
    CHECK(*CollectionBarManager::PendingTokenGainToShow == 32);
    game.Reopen();
    CHECK(game.Data().tokens == 32);
    CHECK(game.Data().pendingClaimMilestones == Indices{1, 2, 3, 4});
    CHECK(game.Bar().config.GetTokensForDifficulty(" SuperHard ") == 12);
}

TEST_CASE("the collection bar pays the tokens of missions only with a win") {
    BarTest game;
    game.Join();
    auto* tracker = Object::Create()->AddComponent<CollectionBarMissionTracker>();
    tracker->ReportAction("win_hard", 2);
    game.Lose();
    tracker->ReportAction("win_easy", 2);
    tracker->ReportAction("unknown", 5);
    game.Win();
    CHECK(game.Data().tokens == 4 + 8);
}

TEST_CASE("a new run of the collection bar starts from nothing, and the old one's end is reported once") {
    BarTest game;
    game.Join();
    game.Win(2);
    game.Bar().DEBUG_ForceEndCycle();
    game.EnterLevel();
    game.Skip(4 * Day, false);
    game.Win();
    CHECK(game.Data().runId == "Run-20260109");
    CHECK(game.Data().tokens == 0);
    CHECK(*CollectionBarManager::PendingTokenGainToShow == 0);
    CHECK(game.Data().pendingClaimMilestones.empty());
    game.Skip(4 * Day);
    CHECK(game.Sent("live_ops_eventcompleted") == 1);
    game.Reopen();
    CHECK(game.Data().participationCount == 1);
    CHECK(game.Data().hasSeenOnboardingTutorial);
}

TEST_CASE(
    "the collection bar keeps its progress over a bad length, settings that aren't there yet and another calendar") {
    BarTest game;
    game.Join();
    game.StandAt(15);
    CollectionBarConfig& config = game.Bar().config;

    config.fixedDurationDays = 0;
    game.Wait(1.5f);
    CHECK_FALSE(game.Bar().IsEventActive());
    CHECK_FALSE(game.Sees("Group1/CollectionBar"));
    config.fixedDurationDays = 4;
    CHECK(game.Sees("Group1/CollectionBar", 1.1f));

    const std::string source = std::exchange(*CollectionBarManager::LastLoadSourceDescription, "Not Loaded");
    game.Skip(7 * Day);
    CHECK(game.Data().runId == "Run-20260105");

    CollectionBarManager::LastLoadSourceDescription = source;
    config.fixedDurationEnabled = false;
    game.Wait(1.1f);
    CHECK(game.Data().runId == "Run-20260112");
    CHECK_FALSE(game.Bar().CanGainTokens());
    game.Join();
    CHECK(game.Data().tokens == 15);
    CHECK(game.Data().grantedMilestones == Indices{1, 2});
    CHECK(game.Data().participationCount == 1);
}

TEST_CASE("a milestone of the collection bar pays once") {
    BarTest game;
    game.Join();
    game.Bar().DEBUG_SetTokens(45);
    const int coins = game.Coins(),
              boosters = BoosterManager::instance->GetBoosterCount(BoosterOfReward(EventRewardKind::Booster1));
    const CollectionBarRewardData all = game.AllDue();
    const std::string run = game.Data().runId;

    SUBCASE("when a part of the claim was paid before") {
        game.Bar().ClaimRewardPopup(CollectionBarRewardData::FromMilestone(game.Bar().GetMilestoneByIndex(2)));
        CHECK(game.Coins() == coins + 25);
    }
    SUBCASE("when it couldn't be paid at first") {
        const Ref<BoosterManager> inventory = std::exchange(*BoosterManager::instance, nullptr);
        CHECK_FALSE(game.Bar().ClaimRewardPopup(all));
        CHECK(game.Coins() == coins);
        BoosterManager::instance = inventory;
    }
    SUBCASE("when its run has ended, and the new run keeps its own") { game.Skip(4 * Day); }
    SUBCASE("when another calendar has taken its run over") {
        game.Bar().config.fixedDurationEnabled = false;
        game.Skip(7 * Day);
    }
    SUBCASE("when another calendar takes the next run back to its days") {
        game.Skip(4 * Day);
        game.Bar().ConfirmSeasonStart();
        game.Bar().DEBUG_SetTokens(45);
        game.Bar().config.fixedDurationEnabled = false;
        game.Bar().config.weekdayDurationDays = 5;
        game.Wait(1.1f);
        CHECK(game.Data().runId == run);
        const CollectionBarRewardData older = game.Bar().RewardLeftBehind();
        CHECK(older.coins == all.coins);
        CHECK(older.runId != run);
    }
    const bool isSameRun = game.Data().tokens == 45;
    CHECK(game.Bar().ClaimRewardPopup(all));
    CHECK(game.Bar().ClaimRewardPopup(all));
    CHECK(game.Data().grantedMilestones.size() == (isSameRun ? 5 : 0));
    CHECK(game.Print("reported live_ops_itemtransaction run_id") == (isSameRun ? game.Data().runId : run));
    game.Reopen();
    CHECK_FALSE(game.Bar().HasPendingReward());
    CHECK(game.Coins() == coins + 75);
    CHECK(BoosterManager::instance->GetBoosterCount(BoosterOfReward(EventRewardKind::Booster1)) == boosters + 1);
    CHECK(std::abs(LifeSystem::Instance->RestOfTime() - 15 * 60) < 10);
}

TEST_CASE("a clock that was wrong for a while costs no progress in the collection bar, and pays nothing twice") {
    BarTest game;
    game.Join();
    game.StandAt(15);
    const int coins = game.Coins();
    for (int days : {-4, 4, 8, -8}) {
        game.Skip(days * Day);
        game.Reopen();
    }
    CHECK(game.Data().tokens == 15);
    CHECK(game.Data().grantedMilestones == Indices{1, 2});
    CHECK_FALSE(game.Bar().HasPendingReward());
    CHECK(game.Coins() == coins);
}

TEST_CASE("a clock that was changed while the player was away doesn't end the collection bar's run") {
    BarTest game;
    game.Join();
    const TimeServer server("Tue, 06 Jan 2026 09:00:00 GMT");
    SUBCASE("by a restart") {
        game.Skip(8 * Day, false);
        game.Reopen();
    }
    SUBCASE("in another app") {
        game.Reopen();
        for (int times = 0; times < 3; times++) {  // the event looks at the clock once a second
            game.Wait(1.4f);
            game.Do("pause");
            game.Skip(8 * Day, false);
            game.Do("resume");
        }
    }
    game.Wait(2);
    CHECK(game.Bar().IsEventActive());
    CHECK(game.Sent("live_ops_eventcompleted") == 0);
}

TEST_CASE("a win right after the player's return counts in the collection bar, whatever the phone's clock says") {
    BarTest game;
    game.Join();
    const TimeServer silent("");
    game.Reopen();
    game.Wait(2);
    game.Do("pause");
    game.Skip(8 * Day, false);
    const TimeServer answers("Tue, 06 Jan 2026 09:00:00 GMT");
    game.Do("resume");
    game.Win();
    game.Wait(2);
    CHECK(game.Data().runId == "Run-20260105");
    CHECK(game.Data().tokens == 4);
}

TEST_CASE("with a full disk the collection bar goes on into its next run, and the next save has all of it") {
    BarTest game;
    game.Join();
    game.StandAt(4);
    {
        const FullDisk disk;
        game.Skip(4 * Day, false);
        game.Bar().RefreshConfig();             // as the hub does, which must not fail by it
        CHECK(game.Data().runId == "Run-20260109");
        game.Join();
        game.Win();
        CHECK(game.Data().tokens == 4);
    }
    game.Win();
    game.Reopen();
    CHECK(game.Data().tokens == 8);
    CHECK(game.Data().participationCount == 2);
}

TEST_CASE("a damaged save of the collection bar is set aside, and the event goes on") {
    BarTest game;
    game.Join();
    Preferences::SetText(CollectionBarManager::SaveKey, "{\"tokens\": ");
    Preferences::Save();
    game.Reopen();
    CHECK(Preferences::GetText("CollectionBarPlayerData.damaged") == "{\"tokens\": ");
    game.Win();
    CHECK(game.Data().tokens == 4);
}

TEST_CASE("a dictionary of two keys makes inner maps only when it is indexed") {
    MultiKeyDictionary<int, int, int> table;
    table[1][2] = 3;
    CHECK(table.ContainsKey(1, 2));
    CHECK_FALSE(table.ContainsKey(2, 1));
    CHECK(table.size() == 1);
}

}
