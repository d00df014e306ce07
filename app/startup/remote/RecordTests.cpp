#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/remote/BoosterRecords.h"
#include "app/startup/remote/EventRecords.h"
#include "app/startup/remote/LevelListRecords.h"
#include "app/startup/remote/RemoteRecords.h"
#include "engine/base/DateTime.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Run.h"
#include "liveops/collection_bar/CollectionBarConfig.h"
#include "liveops/season_pass/PassRewardTable.h"
#include "liveops/tournament/GlimraRushConfig.h"
#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"
#include <doctest/doctest.h>

TEST_CASE("the cheapest price decides whether a player can buy anything") {
    CHECK_FALSE(BaseEconomy218().CanBuyAnything(900));
    CHECK(BaseEconomy218().CanBuyAnything(901));
}

TEST_CASE("the speed offer opens at its level while one of its switches is on") {
    const RemoteConveyor conveyor;
    const RemoteConveyorOffer offer, off{.isMechanicActive = false};
    CHECK(conveyor.IsConveyorSpeedOfferFeatureUnlocked(&offer, 130));
    CHECK_FALSE(conveyor.IsConveyorSpeedOfferFeatureUnlocked(&offer, 129));
    CHECK_FALSE(conveyor.IsConveyorSpeedOfferFeatureUnlocked(&off, 130));
    CHECK_FALSE(conveyor.IsConveyorSpeedOfferFeatureUnlocked(nullptr, 130));
}

TEST_CASE("difficulty digits repeat after the main levels and are 0 where they say nothing") {
    const RemoteDifficultyOrder order{.difficulties = "1234", .loopDifficulties = "23"};
    const int expected[] = {0, 1, 2, 3, 4, 2, 3, 2};
    for (int level = 0; level < 8; level++) CHECK(order.GetDifficulty(level) == expected[level]);
    CHECK(RemoteDifficultyOrder{.difficulties = "1x"}.GetDifficulty(2) == 0);
    CHECK(RemoteDifficultyOrder{.difficulties = "1"}.GetDifficulty(2) == 0);
}

TEST_CASE("what is stored and reported of a booster belongs to its place in the bar") {
    using enum BoosterTypes;
    RemoteBoosterConfig classic;
    classic.InitBoosters();
    int place;
    CHECK(classic.IsTutorialLevel(8, place));
    CHECK(place == 1);
    CHECK_FALSE(classic.IsTutorialLevel(7, place));
    CHECK_FALSE(classic.IsConfigB());
    CHECK(classic.GetEventBoosters() == "[booster_extra_slot, booster_move_blocked, booster_fill_a_bucket]");

    RemoteBoosterConfig other{.activeBoosters = {"shuffle", "picker", "vacuumbox", "nonsense"}, .unlockLevels = {5}};
    other.InitBoosters();
    CHECK(other.IsConfigB());
    CHECK(other.useNewMove);
    CHECK(other.useNewFill);
    CHECK(other.ToSaveBoosterType(Shuffle) == ExtraSlot);
    CHECK(other.GetBoosterUsedPlacement(Shuffle) == Placement::used_booster_1);
    CHECK(other.GetBoosterUsedPlacement(Mania) == Placement::debugger_booster_1);
    CHECK(other.GetUnlockLevel(Shuffle, 99) == 5);
    CHECK(other.GetUnlockLevel(FillABucket, 99) == 99);         // the list of levels is shorter
    BoosterTypes type;
    CHECK(other.TryGetBoosterAt(1, type));
    CHECK(type == MoveBlockedBucket);
    CHECK_FALSE(other.TryGetBoosterAt(3, type));                // an unknown name stands for nothing
}

TEST_CASE("placements keep the numbers that boosters count on from") {
    CHECK(int(Placement::buy_booster_1) == 25);
    CHECK(int(Placement::used_booster_1) == 32);
    CHECK(int(Placement::debugger_booster_1) == 38);
    CHECK(int(Placement::add_popup_booster_1) == 73);
    CHECK(int(Placement::rv_popup_booster_1) == 80);
    CHECK(int(Placement::weekly_missions) == 102);
}

TEST_CASE("a mission day that ends before it starts ends tomorrow") {
    Run run({.firstScene = "", .isHeadless = true, .startTicks = DateTime(2026, 3, 10, 12, 0, 0).Ticks()});
    const auto at = [](int day, int hour, int minute = 0, int second = 0) {
        return DateTime(2026, 3, day, hour, minute, second, DateKind::Utc).UnixSeconds();
    };
    QuestData quest;
    CHECK(quest.QuestEndOfDayInSeconds() == at(10, 23, 59, 59));
    quest.QuestStartTime = "20:00:00";
    quest.QuestEndTime = "04:00:00";
    CHECK(quest.QuestStartOfDayInSeconds() == at(10, 20));
    CHECK(quest.QuestEndOfDayInSeconds() == at(11, 4));
    quest.QuestIdDay = at(5, 1);
    CHECK(quest.QuestEndOfStoredDayInSeconds() == at(5, 4));
    quest.QuestEndDate = "2026-03-12";
    CHECK(quest.QuestEndDateInSeconds() == at(12, 4));
    quest.QuestEndTime = "4 o'clock";
    CHECK(quest.QuestEndOfDayInSeconds() == 0);
    CHECK(quest.QuestEndDateInSeconds() == 0);
}

TEST_CASE("the built-in prizes of the events are whole") {
    Run run({.firstScene = "", .isHeadless = true});
    CollectionBar::CollectionBarConfig bar{.unlockLevel = 7, .fixedDurationDays = 9};
    bar.PopulateDefaults();
    CHECK(bar.unlockLevel == 7);
    CHECK(bar.fixedDurationDays == 9);
    REQUIRE(bar.milestones.size() == 40);
    CHECK(bar.milestones.back().tokensRequired == 2059);
    CHECK(bar.milestones.back().isGrandPrize);
    CHECK(bar.GetTokensForWinMission(2) == 8);

    WeeklyObjectives::WeeklyObjectivesConfig week;
    week.PopulateDefaults();
    int tokens = 0;
    for (const WeeklyObjectives::WeeklyDayConfigData& day : week.days)
        for (const WeeklyObjectives::WeeklyMissionConfigData& mission : day.missions) tokens += mission.tokens;
    CHECK(tokens == 2410);
    CHECK(week.milestones.size() == 4);

    GlimraRush::GlimraRushConfig rush;
    rush.PopulateDefaults();
    CHECK(rush.milestones.size() == 10);
    CHECK(rush.leaderboardRewards.size() == 7);
    CHECK(rush.botNames.size() == 317);

    auto pass = *LoadAsset<GlimraPass::PassRewardTable>("SeasonPassRewards");
    REQUIRE(pass.TierCount() == 36);
    CHECK(pass.GetTier(36)->premiumRewards.size() == 5);
    pass.ApplyRemoteJson("{\"tiers\":[]}");
    pass.ApplyTier1PremiumOverride("no json");
    CHECK(pass.GetTier(1)->premiumRewards.size() == 2);
    pass.ApplyRemoteJson("{\"tiers\":[{\"tierNumber\":2},{\"tierNumber\":1}]}");
    CHECK(pass.GetTier(1)->tierNumber == 2);
    CHECK_FALSE(pass.GetTier(3));
}
