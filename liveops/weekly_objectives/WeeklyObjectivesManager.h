#pragma once
#include "engine/async/Routine.h"
#include "engine/async/Task.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/weekly_objectives/MissionKinds.h"
#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"
#include "liveops/weekly_objectives/WeeklyRewards.h"

namespace Nakama {
class INakamaApiService;
class IStorageService;
struct FeatureInstanceTiming;
struct FlushResult;
struct NakamaInitEventArgs;
struct StorageObjects;
}

namespace WeeklyObjectives {

struct SorvanAssignment;
struct SorvanBinding;
struct WeeklyJournal;
struct WeeklyObjectivesRewardStorage;
struct WeeklyProgress;
struct WeeklyPurchaseIntent;
enum class OpenedBy : int32_t { Manual, Automatic };

// Runs the weekly missions: counts what the player does from Monday 00:00 UTC on, pays missions and chests, and pays
// what was left unclaimed when the next week begins. One for the run, in the scene Initializer.
class WeeklyObjectivesManager : public Component {
public:
    static constexpr const char* SAVE_KEY = "WeeklyObjectivesPlayerData";
    static constexpr const char* LevelInProgressKey = "WeeklyObjectivesLevelInProgress";
    static constexpr const char* LeftWeeksKey = "WeeklyObjectivesLeftWeeks";  // by a clock that was set back

    static PerRun<Ref<WeeklyObjectivesManager>> instance;
    static PerRun<std::string> LastLoadSourceDescription;       // where the table came from, for testers
    static PerRun<Event<int /*day*/, int /*mission*/>> OnMissionProgressChanged;
    Event<const WeeklyObjectivesData&> onDataUpdate;            // after each SaveData

    // The one in force; see TakeTable.
    std::shared_ptr<WeeklyObjectivesConfig> config = std::make_shared<WeeklyObjectivesConfig>();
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
    void CountPurchase(const std::string& transactionKey);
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

    // ---- The week as a server runs it (server/): table and times from the backend, the record in the synced storage,
    // every reward through a journal. No start switches it on; the manager leaves the local week at its first refresh.
    static constexpr bool UsesSorvanConfig() { return false; }
    static constexpr const char* LegacyMigrationOwnerKey = "WeeklyObjectivesSorvanLegacyOwner.v1";
    // Holds the start of the last week that was taken over.
    static constexpr const char* LegacyWeekKey = "WeeklyObjectivesSorvanLegacyWeek.v1";
    static PerRun<Event<>> OnSorvanRewardDeliveryChanged;

    // How it stands, for testers.
    std::string SorvanContainerId = "-", SorvanConfigVersion = "-", SorvanConfigStatus = "Not checked";
    std::string SorvanProgressStatus = NotLoaded, SorvanRewardStatus = NotLoaded;
    std::string SorvanInstanceId() const { return sorvanInstanceId.empty() ? "-" : sorvanInstanceId; }
    DateTime SorvanEndUtc() const { return sorvanEndUtc; }
    bool HasVerifiedSorvanConfig() const { return sorvanConfigReady; }
    int SorvanPendingRewardCount() const;
    int SorvanRewardReviewCount() const;

    // Finding the player's week. Of these tasks none fails: each tells a status instead.
    void OnSorvanApiRegistered(const std::shared_ptr<Nakama::INakamaApiService>& api);
    void OnSorvanStorageRegistered(const std::shared_ptr<Nakama::IStorageService>& storage);
    Routine PollSorvanConfig();
    Task<void> RefreshSorvanConfigAsync();  // one at a time
    Task<bool> RefreshSorvanAfterReconnectAsync(bool requireActiveConfig);

    // Progress; each save queues a flush. One that failed or was overtaken waits for the next.
    void QueueSorvanProgressFlush();
    Task<void> FlushSorvanProgressAsync();
    bool TrySaveSorvanReceiptState();
    void NotifyLevelOutcomeMissionsChanged(bool won, std::string_view difficulty);
    // Into the week's log, in which the levels and purchases of several devices add up.
    void LogSorvanLevel(bool won, const std::string& difficulty);
    void LogSorvanPurchase(const std::string& transactionKey);

    // Rewards
    WeeklyPendingReward NewSorvanClaimReward(const std::string& id) const;
    static bool TryAddSorvanRewardAmount(WeeklyPendingReward& entry, std::string_view rewardType, int amount);
    void QueueSorvanClaimReward(const WeeklyPendingReward& entry);  // pays at once, and once for each id
    Task<void> DeliverPendingSorvanRewardsAsync();

    // While the mode isn't selected there is no scope to replay levels and purchases in, no tick and no claim to queue.
    bool TryGetVerifiedPurchaseScope(std::string& environment, std::string& userId, std::string& instanceId) const;
    void RequestPendingLevelReceiptReplay() { ReplayPendingLevelReceipts(); }
    void ReplayPendingLevelReceipts() {}
    void ReplayPendingPurchaseIntents() {}
    bool ReplayPurchaseIntent(const WeeklyPurchaseIntent&) { return false; }
    void TickSorvanState() {}
    bool CanClaimSorvanReward() const { return true; }
    bool TryQueueSorvanMissionClaim(int /*dayIndex*/, int /*missionIndex*/) { return false; }
    bool TryQueueSorvanMilestoneClaim(int /*milestoneIndex*/) { return false; }

protected:
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override;
    void OnPause(bool isPaused) override;
    void OnDestroy() override;

private:
    using Changes = std::vector<std::pair<int, int>>;  // days and missions

    static bool IsTableReady();
    static bool CanBeginWeek();  // with the remote table, and by the right time
    TimeSpan TimeLeft() const;
    void TakeTable();
    void LoadData();
    void InitializeCycle();
    bool TryBeginWeek(const WeeklyObjectivesConfig* finishedTable);
    void BeginFreshWeek();
    void LeaveWeekAhead() const;
    bool ReturnToLeftWeek();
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

    void GrantAll(const EventReward& reward, const WeeklyPendingReward* historicalReward);
    WeeklyObjectivesConfig GetSourceCycleConfig() const;
    void CaptureRolloverRewards(const WeeklyObjectivesConfig& table);
    void AddLocalPendingReward(const char* rewardType, int amount, int maxMilestone);
    void GrantLocalReward(const WeeklyLocalPendingReward& entry);
    void OnDeliveryFailed(WeeklyLocalPendingReward& entry, const char* error);
    void ReviewLocalRewardJournal();
    int CountLocalRewards(WeeklyRewardDeliveryState state) const;

    void TrackEventJoined() const;
    static void TrackEventCompleted(const WeeklyObjectivesData& finished, const WeeklyObjectivesConfig& table);
    void TrackMilestoneCompleted(int milestoneIndex) const;
    void TrackReward(EventRewardKind kind, int amount, const WeeklyPendingReward* historicalReward) const;

    bool localRolloverWaitingForConfig = false;
    bool isDeliveringHistoricalLocalCoinReward = false;  // such coins aren't earned in this week
    bool subscribedToBoosterManager = false;
    int pendingLocalRewardCount = 0;
    int dayOfLogin = 0;  // of the week, when one was noted last
    double nextLocalRewardRetryRealtime = 0;

    // ---- server/
    using StorageService = std::shared_ptr<Nakama::IStorageService>;
    static constexpr const char* NotLoaded = "Not loaded / Yüklenmedi";
    static constexpr double SorvanTimeoutSeconds = 12;

    bool IsServerBacked() const { return !sorvanUserId.empty(); }
    bool IsCurrentSorvanUser(const std::string& userId) const;
    void StartSorvanRefresh();
    void FollowSorvanUser(const std::string& userId, const std::string& environment);
    Task<void> ResolveSorvanWeekAsync(std::string userId, CancellationToken token);
    bool IsInForce(const std::string& containerId, const std::string& instanceId) const;
    void SetVerifiedWeeklyReceiptContext(const std::string& userId, const std::string& environment,
        const std::string& instanceId, const Nakama::FeatureInstanceTiming& timing) const;
    void PutInForce(const SorvanAssignment& week);
    void SetSorvanUnavailable(const std::string& status);
    void NotifySorvanConfigChanged();
    void OnSorvanInitCompleted(const Nakama::NakamaInitEventArgs& result);
    void OnSorvanStorageSynced() { sorvanSyncRefreshRequested = true; }

    Task<bool> BindSorvanStateAsync(
        SorvanAssignment week, Task<Nakama::StorageObjects> preloaded, CancellationToken token);
    Task<void> SaveBindingAsync(StorageService storage, SorvanBinding binding, CancellationToken token);
    Task<Nakama::StorageObjects> LoadSharedRecordsAsync(
        StorageService storage, std::string userId, CancellationToken token);
    void Install(const SorvanAssignment& week, const SorvanBinding& binding);
    void DisposeSorvanState();
    std::string SorvanLocalSaveKey() const { return sorvanLocalSaveKey.empty() ? SAVE_KEY : sorvanLocalSaveKey; }

    Task<WeeklyObjectivesData> WriteProgressAsync(
        StorageService storage, WeeklyObjectivesData snapshot, CancellationToken token);
    Task<std::shared_ptr<WeeklyObjectivesRewardStorage>> LoadJournalRecordAsync(
        StorageService storage, CancellationToken token);
    Task<Nakama::FlushResult> FlushRewardJournalAsync(StorageService storage, CancellationToken token);
    Task<void> DeliverEachAsync(CancellationToken token);
    Task<void> ReserveAndGrantAsync(StorageService storage, std::string id, CancellationToken token);
    void AdoptRewards(const WeeklyJournal& shared);
    bool TryGrantSorvanRewardLocally(WeeklyPendingReward* entry);
    std::string SorvanLocalGrantIntentKey(const std::string& id) const {
        return sorvanLocalRewardsKey + ".localGrantIntent." + id;
    }
    void MarkSorvanRewardJournalDirty();
    void PersistSorvanRewardsLocally();
    void UpdateSorvanRewardStatus();

    std::shared_ptr<Nakama::INakamaApiService> sorvanApi;
    StorageService sorvanStorageSubscription;
    std::string sorvanUserId, sorvanEnvironment;  // whom the refresh works for
    bool sorvanConfigReady = false, sorvanRefreshInProgress = false, sorvanSyncRefreshRequested = false;
    bool legacyMigrationDeferred = false;

    // Of the bound week.
    std::shared_ptr<WeeklyProgress> sorvanCloudProgress;
    std::shared_ptr<WeeklyJournal> sorvanRewardJournal;
    std::string sorvanCloudUserId, sorvanInstanceId;
    std::string sorvanLocalSaveKey, sorvanLocalRewardsKey;
    DateTime sorvanEndUtc;

    // A write counts only if the revision is still the one that it began with.
    int sorvanProgressRevision = 0, sorvanRewardJournalRevision = 0;
    bool sorvanProgressDirty = false, sorvanRewardReservationDirty = false;
    bool sorvanProgressFlushRunning = false, sorvanRewardDeliveryRunning = false, sorvanStateBinding = false;
};

}
