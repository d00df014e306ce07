#pragma once
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/async/Routine.h"
#include "engine/async/Task.h"
#include "engine/base/DateTime.h"
#include "engine/base/Event.h"
#include "liveops/foundation/ui/EventReward.h"
#include "liveops/tournament/GlimraRushConfig.h"
#include "liveops/tournament/GlimraRushData.h"

namespace GlimraRush {

class SorvanRushBridge;
class SorvanRushRewardLedger;
struct RushPendingReward;

using ImpressionTrigger = PuzzleAnalytics::ImpressionTrigger;

template <class Row> Row RowOf(const EventReward& reward, Row row) {
    row.coins = reward.coins;
    row.lives = reward.lifeMinutes;
    row.booster1 = reward.booster1;
    row.booster2 = reward.booster2;
    row.booster3 = reward.booster3;
    return row;
}

// Runs the daily tournament: wins in a row bring ever more tokens, against simulated players. A season ends at UTC
// midnight; one that the player had joined then waits until its reward is claimed. One for the run.
class GlimraRushManager : public Component {
public:
    static PerRun<Ref<GlimraRushManager>> instance;
    static constexpr const char* SaveKey = "GlimraRushPlayerPrefs";

    GlimraRushConfig config;  // its own copy of the hub's
    GlimraRushData currentData;  // replaced by every load: keep no reference into it
    Event<int> onTimerUpdate;  // each second: the seconds left
    Event<const GlimraRushData&> onDataUpdate;

    // ---- seasons
    void RefreshConfig();  // takes the hub's settings
    bool SourceResolved() const { return isSourceResolved; }
    bool IsLockedByLevel() const;
    bool IsActiveEventRunning() const;
    bool IsInCooldown() const;
    bool CanStartNewSeason() const;
    bool RemainTimeInSeconds(int& seconds) const;  // negative after the end
    static int64_t CurrentTimeStampUTCNow();
    static int64_t GetNextUTCMidnightUnix();
    DateTime GetRunDate() const;
    static int ParticipateCount();
    void JoinEvent();
    void EndEventSeason();
    void CheckAndStartNewSeason();
    void StartNewSeason();  // whatever became of the present one
    void SaveData();
    void TriggerImpression(ImpressionTrigger trigger) const;

    // ---- the server-backed mode: server/GlimraRushManager.Server.cpp. The game never switches it on.
    std::shared_ptr<SorvanRushBridge> Sorvan;  // both or neither; whoever sets them ticks them
    std::shared_ptr<SorvanRushRewardLedger> SorvanRewards;
    bool UsesSorvan() const { return Sorvan != nullptr; }
    std::string SorvanError() const;
    std::string LastSeenTokensKey() const;
    std::string FinishedPopupDismissedKey() const;  // 1 once the player has closed this season's last popup
    bool IsTutorialStateResolved() const;  // false until the account has said whether it was seen elsewhere
    Task<bool> ClaimSorvanPendingRewardsAsync(bool includeLeaderboard);
    // Never throws.
    bool TryGrantSorvanRewardsLocally(const RushPendingReward* finalized, bool includeLeaderboard, bool& grantedNow,
        std::string containerId = "", int cycleId = -1);
    static bool CanGrantSorvanReward(const RushPendingReward& reward);
    static void GrantSorvanReward(const RushPendingReward& reward);

    // ---- level results and the ladder: GlimraRushManager.Levels.cpp
    void OnLevelComplete(bool isWin);
    void OnLevelFailed();  // the player leaves a lost or running level
    void OnLevelFailedTryAgain();
    bool ResetWinStreakMultiplierIfEligible(const std::string& reason);
    int GetMaxMultiplierIndex() const { return int(config.multipliers.size()) - 1; }
    int GetMultiplierValue(int index) const;
    int GetMaxMultiplierReached() const;
    static int MaxWinStreakEver();  // the highest step, from 1
    bool HasStreakAtOrAboveX5() const;
    bool ShouldHoldMultiplierOnWin() const;
    void EnsureMultipliersConfig();
    void ClampMultiplierIndexToConfig();
    static void ClearPendingTokenGain() { PendingTokenGainToShow = 0; }

    static PerRun<int> PendingTokenGainToShow;  // of the last win, until they have flown on the menu
    int lastLevelEarnedTokens = 0;
    int LastActiveMultiplierIndexBeforeWin = 0, LastActiveMultiplierIndexBeforeReset = 0;

    // ---- simulated players: GlimraRushManager.Leaderboard.cpp
    void InitializeLeaderboard();
    void UpdateBotScores(bool finalize);  // by the share of the season that is over
    void UpdatePlayerScoreInLeaderboard();
    int GetPlayerRank() const;  // from 1

    // ---- rewards: GlimraRushManager.Rewards.cpp
    int GetCumulativeBoundary(int milestoneIndex) const;
    int ReachedMilestone() const;  // the highest index; 0: none
    std::vector<MilestoneData> GetClaimableMilestones() const;
    void ClaimMilestone(int milestoneIndex);
    void AutoClaimUnclaimedMilestones();
    std::optional<LeaderboardRewardData> GetLeaderboardRewardForRank(int rank) const;
    EventReward CalculateCumulativeReward(int rank) const;  // of that rank alone
    void ClaimLeaderboardReward();  // starts the next season: claim the milestones before

    // ---- for testers
    void DEBUG_ForceEndSeason();
    void DEBUG_AddTokens(int amount);
    void DEBUG_ResetAllData();
    void DEBUG_ResetLeaderboard();

protected:
    void OnWake() override;
    void OnStart() override;

private:
    static constexpr const char* AnalyticsName = "glimra_rush";
    static constexpr const char* ParticipateCountKey = "GlimraRushParticipateCount";
    static constexpr const char* MaxWinStreakKey = "GlimraRushMaxWinStreak";

    void LoadData();
    void CloseSeasonIfOver();
    Routine Tick();

    void OnActiveSceneChanged(Scene* scene);
    void CountWin();
    void CountSorvanWin();
    void ResetParticipation();
    void CheckStaleLevelSession();
    void EndLevelSession();

    void AddBots(const std::vector<std::string>& names, int nameStartIdx, const BotBand& band);
    void SortLeaderboard();

    void CheckMilestonesOnWin(int tokensEarned) const;
    void GrantRewards(const EventReward& reward) const;
    void LogBoosterTransaction(const std::string& itemName, int count) const;

    // What every analytics event tells.
    PuzzleAnalytics::LOGeneral General() const;
    PuzzleAnalytics::LOProgression Progression(int milestoneLevel) const;
    PuzzleAnalytics::LOMultipliers Multipliers() const;
    static PuzzleAnalytics::LOCurrency Currency();

    bool isSourceResolved = false;
};

}
