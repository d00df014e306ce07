// What the live events owe: each alone, and all of them in one go.
#include "engine/platform/Preferences.h"
#include "game/flow/BusSystem.h"
#include "liveops/collection_bar/CollectionBarManager.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include "liveops/tournament/GlimraRushManager.h"
#include "liveops/tournament/server/SorvanRushBridge.h"
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "tests/play/DiskTrial.h"
#include "tests/play/Ledger.h"
#include "tests/play/RushServerMode.h"

// Trials of what each live event owes: a prepare function earns it, mostly by setting the
// managers' state directly, and a play function then claims it by pressing buttons by name. Trials
// with preparedAt and a later now put at least a day between the two. Some plays press nothing and
// wait for the reward to come by itself, as the one below does. The trials at the end reuse the
// functions of the single events, so a change to one of those also changes the combined trials.
static void WaitForWhatIsOwed(DiskPlayer& player) {
    player.Do("servertime");
    player.Wait(3);
}

// ---- season pass

static const char* const onlyThePass = R"({ "GrivletConfig": { "Boolean": false }, "RemotePassv225": {} })";
// Sets six keys, such as GlimraPass_InfoShown_1, for seasons 0 and 1. Without them the pass would
// put its introductions before the buttons that the plays look for.
static void KnowThePass(DiskPlayer& player) {
    for (int season = 0; season < 2; season++)
        for (const char* seen : {"SeasonStartOnboardingDone", "ShopInfoClosedOnboardingDismissed", "InfoShown"})
            player.Do("set GlimraPass_" + std::string(seen) + "_" + std::to_string(season) + " 1");
}

static void ClaimBothTracks(DiskPlayer& player) {
    player.Buy("glimrapass_zubrik");
    // Tops up to 12 instead of adding a fixed number: with 9 tickets it wins 3, with 12 or more
    // none. So a play that starts with tickets already saved doesn't pile up more.
    if (player.Ask("tickets") < 12) player.Do("wintickets " + std::to_string(12 - player.Ask("tickets")));
    player.Wait(2);
    player.Press("PassButton", 3);
    for (const char* tile : {"Tier1/Free", "Tier1/Premium", "Tier2/Free", "Tier2/Premium"}) player.Press(tile);
    player.Wait(1);
    player.Press("Tiers/Card/Close");
}
DISK_TRIAL(pass, .remote = onlyThePass, .level = 60, .play = &ClaimBothTracks, .prepare = &KnowThePass,
    .subjects = "premium; tickets; passtier");

// Buys the pass and earns tickets but presses no tile, so the rewards are still unclaimed when
// ClaimLeftOvers comes 15 days later.
static void EarnTiers(DiskPlayer& player) {
    KnowThePass(player);
    player.Buy("glimrapass_zubrik");
    player.Do("wintickets 30");
    player.Wait(3);
}
static void ClaimLeftOvers(DiskPlayer& player) {
    player.Press("Finished/Card/Continue", 3);
    player.Restart();                           // the next start offers them
    player.Come();
    player.Press("LeftOver/Card/Claim", 3);
    player.Wait(1);
}
DISK_TRIAL(pass_end, .remote = onlyThePass, .level = 60, .play = &ClaimLeftOvers, .prepare = &EarnTiers,
    .subjects = "premium; season", .now = "2026-01-20T08:00:00Z", .preparedAt = "2026-01-05T08:00:00Z");

// ---- tournament

static void JoinTournament(DiskPlayer&) {
    // The first star gets the reference out of instance, the second the manager itself. Nothing
    // checks for null, so the manager must exist before this runs.
    GlimraRush::GlimraRushManager& rush = **GlimraRush::GlimraRushManager::instance;
    rush.currentData.hasSeenTutorial = true;
    rush.JoinEvent();
    BusSystem::CallOnLevelComplete(true);
    rush.DEBUG_AddTokens(220);
}
static void ClaimMilestones(DiskPlayer& player) {
    player.Press("RushButton", 3);
    player.Press("Leaderboard/Card/Close", 6);
    player.Press("MilestoneGift/Claim", 5);
    player.Wait(1);
}
// The level is won here and not in ClaimMilestones, because ClaimEverything calls that one without
// playing a level.
static void WinAndClaimMilestones(DiskPlayer& player) {
    player.WinLevel(30);
    ClaimMilestones(player);
}
DISK_TRIAL(tournament, .remote = "tournament", .level = 30, .play = &WinAndClaimMilestones, .prepare = &JoinTournament,
    .isInSample = true);

static void ClaimRank(DiskPlayer& player) {
    player.Press("Finished/Card/Claim", 3);
    // It goes on until a press finds nothing. The bound of five ends it even if the button stays.
    for (int presses = 0; presses < 5 && player.Press("RankGift/Claim", 3); presses++) continue;  // it opens first
    player.Wait(2);
}
// The claim comes 25 hours after joining, when the tournament is over.
DISK_TRIAL(tournament_end, .remote = "tournament", .level = 30, .play = &ClaimRank, .prepare = &JoinTournament,
    .now = "2026-01-06T09:00:00Z", .preparedAt = "2026-01-05T08:00:00Z");

// ---- tournament on the server

static GlimraRush::GlimraRushManager& ServerRush(DiskPlayer& player) {
    GlimraRush::GlimraRushManager& rush = **GlimraRush::GlimraRushManager::instance;
    // The sign-in comes first, then the server mode, then the wait for the bridge.
    player.RunUntil("user user-1", 5);
    // Switched on only if there is no bridge yet, so both server plays can call this whatever
    // state the game is in. The next line uses Sorvan unchecked and relies on it being set by now.
    if (!rush.Sorvan) RushServerMode::SwitchOn();
    player.RunUntil([&] { return rush.Sorvan->Ready(); }, 10);
    return rush;
}
static void WinFirstMilestone(DiskPlayer& player) {
    GlimraRush::GlimraRushManager& rush = ServerRush(player);
    rush.JoinEvent();
    // Stops at 10 tokens or after four wins, whichever is first. If 10 are already there, nothing
    // is won and only the claim follows.
    for (int wins = 0; wins < 4 && rush.currentData.tokens < 10; wins++) {
        // It lives for one turn of the loop, so each win has its own.
        const SavesTogether saves;  // as in a level
        BusSystem::CallOnLevelComplete(true);
    }
    player.Wait(1);
    // With false the claim is for the milestone; ClaimServerRank passes true for the rank. The
    // claim is only queued, so the wait after it must stay.
    rush.Sorvan->QueueClaimIntent(false);
    player.Wait(6);
}
DISK_TRIAL(tournament_server, .remote = "tournament", .level = 30, .play = &WinFirstMilestone, .isOnline = true,
    .setUpServer = &RushServerMode::SetUp);

static void ClaimServerRank(DiskPlayer& player) {
    GlimraRush::GlimraRushManager& rush = ServerRush(player);
    // A claim for the rank makes sense only once the event is marked as finished, so this waits
    // for the mark before queueing.
    player.RunUntil([&] { return rush.currentData.isFinishedPendingClaim; }, 5);
    rush.Sorvan->QueueClaimIntent(true);
    player.Wait(40);
}
DISK_TRIAL(tournament_server_end, .remote = "tournament", .level = 30, .play = &ClaimServerRank,
    .prepare = &WinFirstMilestone, .now = "2026-01-06T09:00:00Z", .preparedAt = "2026-01-05T08:00:00Z",
    .isOnline = true, .setUpServer = &RushServerMode::SetUp);

// ---- race

static void WinRace(DiskPlayer& player) {
    // The race trials play at level 101, and from level 60 the pass would come first.
    player.Do("set GlimraPass_SeasonStartOnboardingDone_0 1");
    GlimraRace::GlimraRaceManager::instance->StartRace();
    for (int i = 0; i < 10; i++) BusSystem::CallOnLevelComplete(true);
}
static void ClaimRacePrize(DiskPlayer& player) {
    player.Press("RaceButton", 3);
    player.Press("RacePanel (Disable at start)/Tap", 5);
    // The two spaces belong to the object's name. With a single one the button isn't found.
    player.Press("PrizePanel  (Disable at start)/Claim", 3);
    player.Wait(3);
    player.Press("CooldownPopup (Disable at start)/Card/Close");
}
DISK_TRIAL(race, .remote = "built_in", .level = 101, .play = &ClaimRacePrize, .prepare = &WinRace);
// The same race as above, but nobody presses anything: 25 hours later the prize has to come by
// itself.
DISK_TRIAL(race_end, .remote = "built_in", .level = 101, .play = &WaitForWhatIsOwed, .prepare = &WinRace,
    .now = "2026-01-06T09:00:00Z", .preparedAt = "2026-01-05T08:00:00Z");

// ---- journey

static void GetNearTheGate(DiskPlayer& player) {
    using namespace GlimraJourney;
    GlimraJourneyData& data = Journey().currentData;
    data.hasSeenInfoPopup = data.hasSeenStage1Onboarding = data.hasSeenMiniGameOnboarding = true;
    player.Do("servertime");
    Journey().OptIn();
    // Three wins leave the stage one short. PassTheGate wins the fourth in a level, ReachTheCards
    // without one.
    for (int i = 0; i < 3; i++) Journey().DEBUG_WinLevel();
}
// The last win of a stage, its cards and its reward.
static void PassTheGate(DiskPlayer& player) {
    using namespace GlimraJourney;
    player.Do("servertime");
    player.Wait(1);
    // The stage may have been passed and saved already; then there is nothing left to claim.
    if (Journey().GetCurrentStage() > 1) return;
    // If the win was saved but the reward wasn't taken, only the cards remain and no further level
    // is played.
    if (!Journey().currentData.stagesCompleted.at(0)) player.WinLevel(30);
    player.Wait(3);
    // The cards may open by themselves after the win. If they don't within the wait, the button
    // opens them.
    if (!player.Sees("MiniGame", 3)) player.Press("JourneyButton");
    // Turns cards only until the reward shows, so it may need fewer than nine.
    for (int card = 0; card < 9 && !player.Sees("RewardClaim/Rewards"); card++)
        player.Press("Cards/Card" + std::to_string(card), 0.1f);
    player.Press("RewardClaim/Claim", 5);
    player.Wait(1);
}
DISK_TRIAL(journey, .remote = "journey", .level = 30, .play = &PassTheGate, .prepare = &GetNearTheGate);

static void ReachTheCards(DiskPlayer& player) {
    GetNearTheGate(player);
    GlimraJourney::Journey().DEBUG_WinLevel();
}
DISK_TRIAL(journey_end, .remote = "journey", .level = 30, .play = &WaitForWhatIsOwed, .prepare = &ReachTheCards,
    .now = "2026-01-09T08:00:00Z", .preparedAt = "2026-01-05T08:00:00Z");

// ---- collection bar

static void FillTheBar(DiskPlayer&) {
    CollectionBar::CollectionBarManager& bar = **CollectionBar::CollectionBarManager::instance;
    bar.MarkOnboardingCompletedForCurrentSeason();
    bar.ConfirmSeasonStart();
    bar.DEBUG_SetTokens(24);
}
// Ends at the first press that finds no gift, so it takes as many as are owed, also none.
static void TakeTreasures(DiskPlayer& player) {
    while (player.Press("TreasureGift/Tap", 8)) continue;
}
// Treasures that already wait are taken before the level, and those that the win adds after it.
static void WinTreasures(DiskPlayer& player) {
    TakeTreasures(player);
    player.WinLevel(16);
    TakeTreasures(player);
}
DISK_TRIAL(collection_bar, .remote = "collection_bar", .level = 16, .play = &WinTreasures, .prepare = &FillTheBar);
DISK_TRIAL(collection_bar_end, .remote = "collection_bar", .level = 16, .play = &TakeTreasures, .prepare = &FillTheBar,
    .now = "2026-01-13T08:00:00Z", .preparedAt = "2026-01-05T08:00:00Z");

// ---- weekly missions

static void JoinWeek(DiskPlayer&) {
    WeeklyObjectives::WeeklyObjectivesManager& week = **WeeklyObjectives::WeeklyObjectivesManager::instance;
    week.JoinEvent();
    week.CompleteTutorial();
    // Page 1 and mission 4 are the ones whose button ClaimMissionAndChests presses.
    week.SetMissionProgress(1, 4, 1000);
    week.currentData.totalTokens = 1000;
    // The tokens were written straight into currentData, so saving has to come after that line or
    // they might not reach the disk.
    week.SaveData();
}
static void ClaimMissionAndChests(DiskPlayer& player) {
    player.Press("WeeklyButton", 3);
    player.Press("Page1/Mission4/Done/Claim", 2);
    // All rewards of a chest are tapped away before the next chest is pressed.
    for (const char* chest : {"Chest1", "Chest2", "Chest3"}) {
        player.Press(chest);
        while (player.Press("WeeklyReward/Tap")) continue;
    }
}
DISK_TRIAL(weekly, .remote = "built_in", .level = 30, .play = &ClaimMissionAndChests, .prepare = &JoinWeek,
    .isInSample = true);
DISK_TRIAL(weekly_end, .remote = "built_in", .level = 30, .play = &WaitForWhatIsOwed, .prepare = &JoinWeek,
    .now = "2026-01-13T08:00:00Z", .preparedAt = "2026-01-05T08:00:00Z");

// ---- every day: the missions and their bonus, the box, and the win streak

static const char* const everyDay = R"({
        "RemoteEnableQuest": { "QuestID": 1 },
        "RemoteQuest": { "QuestDataJson": { "QuestEndDate": "2099-01-01",
            "Quests": [ { "levelWinsRequired": 1, "rewards": [{ "rewardAmount": 20 }] },
                { "levelWinsRequired": 2, "rewards": [{ "rewardType": 1, "rewardAmount": 50 }] } ],
            "Streak": { "levelWinsRequired": 1, "rewards": [{ "rewardAmount": 200 }, { "rewardType": 3, "rewardAmount": 2 }] } } },
        "DailyBonusConfig": { "isEnabled": true, "isReroll": false, "rewards": ["c_50", "c_50", "c_50", "c_50"] },
        "CoreStreakConfig": { "isEnabled": true, "unlockLevel": 25, "completeStep": 7, "rocketsPerStep": [3, 5, 7] },
        "GrivletConfig": { "Boolean": false } })";

// Presses that find nothing are passed over, so this can follow every win. The missions in
// everyDay need 1 and 2 wins: after the first win only Mission1 is due, after the second Mission2
// as well.
static void ClaimMissions(DiskPlayer& player) {
    for (const char* button :
        {"Mission1/Claim", "Mission2/Claim", "Bonus/Gift", "MissionsBonus/Card/Claim", "Missions/Card/Close"})
        player.Press(button);
}
static void TakeBox(DiskPlayer& player) {
    player.Do("servertime");
    player.Press("Box1", 3);
    player.Press("Prize", 3);
}
static void PlayTheDay(DiskPlayer& player) {
    TakeBox(player);
    // Three wins, at levels 30, 31 and 32, all past the unlockLevel of 25 that everyDay sets for
    // the streak.
    for (int level = 30; level < 33; level++) {
        player.WinLevel(level);
        ClaimMissions(player);
    }
}
DISK_TRIAL(daily, .remote = everyDay, .level = 30, .play = &PlayTheDay, .subjects = "streak");

// Two wins meet both missions, and nothing is claimed, so the rewards are still owed the next day.
static void ReachMissions(DiskPlayer&) {
    for (int wins = 0; wins < 2; wins++) BusSystem::CallOnLevelComplete(true);
}
static void ComeNextDay(DiskPlayer& player) {
    TakeBox(player);
    player.Wait(3);                             // what is owed comes once the boxes have gone
}
DISK_TRIAL(daily_end, .remote = everyDay, .level = 30, .play = &ComeNextDay, .prepare = &ReachMissions,
    .now = "2026-01-06T08:00:00Z", .preparedAt = "2026-01-05T08:00:00Z");

// ---- all at once, by a player who is signed in

static void EarnEverything(DiskPlayer& player) {
    KnowThePass(player);
    JoinTournament(player);
    FillTheBar(player);
    JoinWeek(player);
    // Last, because its ten results go out over the bus, where the events joined above can count
    // them too.
    WinRace(player);
}
static void ClaimEverything(DiskPlayer& player) {
    player.Buy("smallbundle_zubrik");
    // The list compiles only while all claims have the same signature, void(DiskPlayer&).
    for (const auto claim :
        {&ClaimMilestones, &TakeTreasures, &ClaimRacePrize, &ClaimMissions, &ClaimBothTracks, &ClaimMissionAndChests}) {
        // Clears what the last claim left on the screen before the next one looks for its button.
        player.Tidy();
        claim(player);
    }
    player.Tidy();
}
DISK_TRIAL(everything, .remote = "everything_on", .level = 130, .play = &ClaimEverything, .prepare = &EarnEverything,
    .subjects = "premium; tickets", .isOnline = true);

// One win ends the race, fills the bar and reaches two tiers of the pass.
static void StandBeforeGoals(DiskPlayer& player) {
    KnowThePass(player);
    player.Buy("glimrapass_zubrik");
    GlimraRace::GlimraRaceManager& race = **GlimraRace::GlimraRaceManager::instance;
    race.StartRace();
    while (race.currentData.completedLevels < race.TotalLevels() - 1) BusSystem::CallOnLevelComplete(true);
    // Only after the race's wins, as a win also counts for the bar. Set now, the 24 tokens are
    // what the last win meets.
    FillTheBar(player);
    // Nine tickets leave the second tier to the win in WinAtOnce. ClaimBothTracks adds some only
    // if there are still fewer than 12.
    player.Do("wintickets 9");
}
static void WinAtOnce(DiskPlayer& player) {
    player.Tidy();
    player.WinLevel(130);
    for (const auto claim : {&TakeTreasures, &ClaimRacePrize, &ClaimBothTracks}) {
        player.Tidy();
        claim(player);
    }
    player.Tidy();
}
DISK_TRIAL(goals, .remote = "everything_on", .level = 130, .play = &WinAtOnce, .prepare = &StandBeforeGoals,
    .subjects = "tickets; passtier");

// Who comes back after two weeks gets what all events owe, at one start.
static void StayAway(DiskPlayer& player) {
    // All events are earned, then the pass is bought and gets 30 tickets, as in EarnTiers, and
    // nothing is claimed.
    EarnEverything(player);
    player.Buy("glimrapass_zubrik");
    player.Do("wintickets 30");
}
static void TakeAllThatIsOwed(DiskPlayer& player) {
    WaitForWhatIsOwed(player);
    player.Tidy();
    // End and Come take the place of Restart here, so that the ledger is cleared while no game
    // runs.
    player.End();
    Ledger::Forget();                           // where the disk is full, all is owed again
    player.Come();                              // the next start offers what the pass left
    player.Tidy();
}
DISK_TRIAL(everything_end, .remote = "everything_on", .level = 130, .play = &TakeAllThatIsOwed, .prepare = &StayAway,
    .subjects = "premium; tickets; season", .now = "2026-01-20T08:00:00Z", .preparedAt = "2026-01-05T08:00:00Z");
