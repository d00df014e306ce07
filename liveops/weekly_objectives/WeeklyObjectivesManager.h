#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/weekly_objectives/MissionKinds.h"
#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"
#include "liveops/weekly_objectives/WeeklyRewards.h"

namespace WeeklyObjectives {

enum class OpenedBy : int32_t { Manual, Automatic };

// Runs the weekly missions: counts what the player does from Monday 00:00 UTC on, pays missions and chests, and pays
// what was left unclaimed when the next week begins. One for the run, in the scene Initializer.
class WeeklyObjectivesManager : public Component {
public:
    static constexpr const char* SAVE_KEY = "WeeklyObjectivesPlayerData";
    static constexpr const char* LevelInProgressKey = "WeeklyObjectivesLevelInProgress";

    static PerRun<Ref<WeeklyObjectivesManager>> instance;
    static PerRun<std::string> LastLoadSourceDescription;       // where the table came from, for testers
    static PerRun<Event<int /*day*/, int /*mission*/>> OnMissionProgressChanged;
    Event<const WeeklyObjectivesData&> onDataUpdate;            // after each SaveData

    std::shared_ptr<WeeklyObjectivesConfig> config = std::make_shared<WeeklyObjectivesConfig>();  // as a rule the hub's
    WeeklyObjectivesData currentData;
    DateTime cycleStartUtc;

    // ---- the week. One that has ended stays until somebody asks for the next.
    static DateTime GetStartOfWeekUtc(const DateTime& time);
    bool IsEventEnded() const;
    int GetCurrentDayIndex() const;  // 0 … 6
    int GetRemainTimeInSeconds() const;
    bool IsLocalCycleRollover() const;
    bool IsLockedByLevel() const;
    static int PlayerLevel();

    void RefreshConfig();  // takes the hub's settings
    void SaveData();
    void CheckCycleReset();
    void StartNewCycle();
    void JoinEvent();
    void CompleteTutorial();

    // ---- progress; days count from 1
    void UpdateMissionProgress(std::string_view missionType, int delta);  // such as "EARN_COINS"
    void UpdateMissionProgressToAbsolute(std::string_view missionType, int value);
    MissionProgressData& GetMissionProgress(int dayIndex, int missionIndex);  // adds a missing one; don't keep it
    const MissionProgressData* FindMissionProgress(int dayIndex, int missionIndex) const;
    void SetMissionProgress(int dayIndex, int missionIndex, int progress);  // any number, for testers
    void ResetMissionProgress() { currentData.ResetProgress(); }
    void InitializeMissionProgress();
    void ResetWinStreakMissions();
    void TrackDailyLogin();
    bool IsMilestoneClaimed(int milestoneIndex) const { return currentData.HasClaimed(milestoneIndex); }
    int CountClaimableMissions(int dayIndex) const;
    int GetClaimableCount() const;

    // ---- rewards. A claim pays and notes it in one save; one that can't be paid now stays open.
    bool CanClaimMission(int dayIndex, int missionIndex) const;
    bool ClaimMission(int dayIndex, int missionIndex);
    bool ClaimChest(const WeeklyMilestoneConfigData& chest);  // with an index below 0 it only pays
    void ClaimMilestone(int milestoneIndex);  // only notes it
    void GrantReward(std::string_view rewardType, int amount, const WeeklyPendingReward* historicalReward = nullptr);
    static bool IsLocalRewardReady(std::string_view rewardType);
    void TryDeliverLocalPendingRewards();
    int LocalPendingRewardCount() const { return pendingLocalRewardCount; }
    int LocalNeedsReviewRewardCount() const { return CountLocalRewards(WeeklyRewardDeliveryState::NeedsReview); }
    std::string LocalRewardDeliveryStatus() const;

    void TriggerImpression(OpenedBy trigger) const;

    // ---- the week as a server runs it
    static constexpr bool UsesSorvanConfig() { return false; }
    static PerRun<Event<>> OnSorvanRewardDeliveryChanged;
    bool HasVerifiedSorvanConfig() const { return sorvanConfigReady; }
    bool TryQueueSorvanMissionClaim(int /*dayIndex*/, int /*missionIndex*/) { return false; }
    bool TryQueueSorvanMilestoneClaim(int /*milestoneIndex*/) { return false; }

protected:
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override;

private:
    using Changes = std::vector<std::pair<int, int>>;  // days and missions

    // Keeps a flag up while it lives, however the work ends.
    struct RaisedFlag {
        explicit RaisedFlag(bool& flag) : flag(flag) { flag = true; }
        ~RaisedFlag() { flag = false; }
        bool& flag;
    };

    static bool IsTableReady();
    TimeSpan TimeLeft() const;
    void LoadData();
    void InitializeCycle();
    bool TryBeginWeek(const WeeklyObjectivesConfig* finishedTable);
    void PersistLocalRewardJournal();  // the whole record, and nobody is told

    bool IsCounting() const;
    template <class Rule> void Change(Kinds kinds, Changes& changes, const char* logLine, Rule newProgress);
    void Advance(Kinds kinds, int delta, Changes& changes);
    void SetTo(Kinds kinds, int value, Changes& changes);
    void BreakWinRows(Changes& changes);
    void Publish(const Changes& changes);
    void OnLevelComplete(bool isSuccess);
    void OnBoosterUsed(BoosterTypes booster);
    void OnSceneLoaded(Scene* scene);

    static bool CanPay(const WeeklyAmounts& amounts);
    void GrantAll(const WeeklyAmounts& amounts, const WeeklyPendingReward* historicalReward);
    WeeklyObjectivesConfig GetSourceCycleConfig() const;
    void CaptureRolloverRewards(const WeeklyObjectivesConfig& table);
    void AddLocalPendingReward(const char* rewardType, int amount, int maxMilestone);
    void GrantLocalReward(const WeeklyLocalPendingReward& entry);
    void OnDeliveryFailed(WeeklyLocalPendingReward& entry, const char* error);
    void ReviewLocalRewardJournal();
    int CountLocalRewards(WeeklyRewardDeliveryState state) const;

    void TrackEventJoined() const;
    void TrackEventCompleted(const WeeklyObjectivesConfig& table) const;
    void TrackMilestoneCompleted(int milestoneIndex) const;
    void TrackReward(EventRewardKind kind, int amount, const WeeklyPendingReward* historicalReward) const;

    bool localRolloverWaitingForConfig = false;
    bool isDeliveringHistoricalLocalCoinReward = false;  // such coins aren't earned in this week
    bool subscribedToBoosterManager = false;
    int pendingLocalRewardCount = 0;
    double nextLocalRewardRetryRealtime = 0;

    bool sorvanConfigReady = false;
};

}
