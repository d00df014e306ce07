// What the live events owe.
#include "liveops/collection_bar/CollectionBarManager.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/tournament/GlimraRushManager.h"
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "app/startup/BusSystem.h"
#include "tests/play/DiskTrial.h"

static const char* const onlyThePass = R"({ "GrivletConfig": { "Boolean": false }, "RemotePassv225": {} })";
static void KnowThePass(DiskPlayer& player) {
    for (int season = 0; season < 2; season++)
        for (const char* seen : {"SeasonStartOnboardingDone", "ShopInfoClosedOnboardingDismissed", "InfoShown"})
            player.Do("set GlimraPass_" + std::string(seen) + "_" + std::to_string(season) + " 1");
}

// Premium is bought, and tiers are claimed on both tracks.
DISK_TRIAL(
    pass, .remote = onlyThePass, .level = 60,
    .play =
        [](DiskPlayer& player) {
            player.Buy("glimrapass_zubrik");
            if (player.Ask("tickets") < 12) player.Do("wintickets " + std::to_string(12 - player.Ask("tickets")));
            player.Wait(2);
            player.Press("PassButton", 3);
            for (const char* tile : {"Tier1/Free", "Tier1/Premium", "Tier2/Free", "Tier2/Premium"}) player.Press(tile);
            player.Wait(1);
        },
    .prepare = &KnowThePass, .subjects = "premium; tickets; passtier");

// A season ends with tiers unclaimed.
DISK_TRIAL(
    pass_end, .remote = onlyThePass, .level = 60,
    .play =
        [](DiskPlayer& player) {
            player.Press("Finished/Card/Continue", 3);
            player.Restart();                           // the next start offers what was left over
            player.Come();
            player.Press("LeftOver/Card/Claim", 3);
            player.Wait(1);
        },
    .prepare =
        [](DiskPlayer& player) {
            KnowThePass(player);
            player.Buy("glimrapass_zubrik");
            player.Do("wintickets 30");
            player.Wait(3);
        },
    .subjects = "premium; season", .now = "2026-01-20T08:00:00Z", .preparedAt = "2026-01-05T08:00:00Z");

static void JoinTournament(DiskPlayer&) {
    GlimraRush::GlimraRushManager& rush = **GlimraRush::GlimraRushManager::instance;
    rush.currentData.hasSeenTutorial = true;
    rush.JoinEvent();
    BusSystem::CallOnLevelComplete(true);
    rush.DEBUG_AddTokens(220);
}
DISK_TRIAL(
    tournament, .remote = "tournament", .level = 30,
    .play =
        [](DiskPlayer& player) {
            player.WinLevel(30);
            player.Press("RushButton", 3);
            player.Press("Leaderboard/Card/Close", 6);
            player.Press("MilestoneGift/Claim", 5);
            player.Wait(1);
        },
    .prepare = &JoinTournament, .isInSample = true);
DISK_TRIAL(
    tournament_end, .remote = "tournament", .level = 30,
    .play =
        [](DiskPlayer& player) {
            player.Press("Finished/Card/Claim", 3);
            player.Press("RankGift/Claim", 5);
            player.Wait(3);
        },
    .prepare = &JoinTournament, .now = "2026-01-06T09:00:00Z", .preparedAt = "2026-01-05T08:00:00Z");

DISK_TRIAL(
    race, .remote = "built_in", .level = 101,
    .play =
        [](DiskPlayer& player) {
            player.Press("RaceButton", 3);
            player.Press("RacePanel (Disable at start)/Tap", 5);
            player.Press("PrizePanel  (Disable at start)/Claim", 3);
            player.Wait(3);
        },
    .prepare =
        [](DiskPlayer& player) {
            player.Do("set GlimraPass_SeasonStartOnboardingDone_0 1");
            GlimraRace::GlimraRaceManager::instance->StartRace();
            for (int i = 0; i < 10; i++) BusSystem::CallOnLevelComplete(true);
        });

// The last win of a stage, its cards and its reward.
DISK_TRIAL(
    journey, .remote = "journey", .level = 30,
    .play =
        [](DiskPlayer& player) {
            using namespace GlimraJourney;
            player.Do("servertime");
            player.Wait(1);
            if (Journey().GetCurrentStage() > 1) return;
            if (!Journey().currentData.stagesCompleted.at(0)) player.WinLevel(30);
            player.Wait(3);
            if (!player.Sees("MiniGame", 3)) player.Press("JourneyButton");
            for (int card = 0; card < 9 && !player.Sees("RewardClaim/Rewards"); card++)
                player.Press("Cards/Card" + std::to_string(card), 0.1f);
            player.Press("RewardClaim/Claim", 5);
            player.Wait(1);
        },
    .prepare =
        [](DiskPlayer& player) {
            using namespace GlimraJourney;
            GlimraJourneyData& data = Journey().currentData;
            data.hasSeenInfoPopup = data.hasSeenStage1Onboarding = data.hasSeenMiniGameOnboarding = true;
            player.Do("servertime");
            Journey().OptIn();
            for (int i = 0; i < 3; i++) Journey().DEBUG_WinLevel();
        });

DISK_TRIAL(
    collection_bar, .remote = "collection_bar", .level = 16,
    .play =
        [](DiskPlayer& player) {
            const auto takeGifts = [&] {
                while (player.Press("TreasureGift/Tap", 8)) {
                }
            };
            takeGifts();
            player.WinLevel(16);
            takeGifts();
        },
    .prepare =
        [](DiskPlayer&) {
            CollectionBar::CollectionBarManager& bar = **CollectionBar::CollectionBarManager::instance;
            bar.MarkOnboardingCompletedForCurrentSeason();
            bar.ConfirmSeasonStart();
            bar.DEBUG_SetTokens(24);
        });

// A mission and a chest; then a week that ends with both unclaimed.
static void JoinWeek(DiskPlayer&) {
    WeeklyObjectives::WeeklyObjectivesManager& week = **WeeklyObjectives::WeeklyObjectivesManager::instance;
    week.JoinEvent();
    week.CompleteTutorial();
    week.SetMissionProgress(1, 4, 1000);
    week.currentData.totalTokens = 1000;
    week.SaveData();
}
DISK_TRIAL(
    weekly, .remote = "built_in", .level = 30,
    .play =
        [](DiskPlayer& player) {
            player.Press("WeeklyButton", 3);
            player.Press("Page1/Mission4/Done/Claim", 2);
            for (const char* chest : {"Chest1", "Chest2", "Chest3"}) {
                player.Press(chest);
                while (player.Press("WeeklyReward/Tap")) {
                }
            }
        },
    .prepare = &JoinWeek, .isInSample = true);
DISK_TRIAL(
    weekly_end, .remote = "built_in", .level = 30, .play = [](DiskPlayer& player) { player.Wait(3); },
    .prepare = &JoinWeek, .now = "2026-01-13T08:00:00Z", .preparedAt = "2026-01-05T08:00:00Z");

// The missions and their bonus, the box of the day, and the win streak.
DISK_TRIAL(
    daily, .remote = R"({
    "RemoteEnableQuest": { "QuestID": 1 },
    "RemoteQuest": { "QuestDataJson": { "QuestEndDate": "2099-01-01",
        "Quests": [ { "levelWinsRequired": 1, "rewards": [{ "rewardAmount": 20 }] },
            { "levelWinsRequired": 2, "rewards": [{ "rewardType": 1, "rewardAmount": 50 }] } ],
        "Streak": { "levelWinsRequired": 1, "rewards": [{ "rewardAmount": 200 }, { "rewardType": 3, "rewardAmount": 2 }] } } },
    "DailyBonusConfig": { "isEnabled": true, "isReroll": false, "rewards": ["c_50", "c_50", "c_50", "c_50"] },
    "CoreStreakConfig": { "isEnabled": true, "unlockLevel": 25, "completeStep": 7, "rocketsPerStep": [3, 5, 7] },
    "GrivletConfig": { "Boolean": false } })",
    .level = 30,
    .play =
        [](DiskPlayer& player) {
            player.Do("servertime");
            player.Press("Box1", 3);
            player.Press("Prize", 3);
            for (int level = 30; level < 33; level++) {
                player.WinLevel(level);
                player.Press("Mission1/Claim");
                player.Press("Mission2/Claim");
                player.Press("Bonus/Gift");
                player.Press("MissionsBonus/Card/Claim");
                player.Press("Missions/Card/Close");
            }
        },
    .subjects = "streak");
