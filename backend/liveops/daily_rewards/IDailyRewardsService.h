// The server's daily rewards as the game sees them; DailyRewardsModule hands them out. Main thread.
#pragma once
#include "backend/liveops/common/LiveOpsEvent.h"
#include "backend/liveops/common/OrderedMap.h"
#include "backend/liveops/daily_rewards/DailyRewardData.h"
#include "backend/liveops/daily_rewards/DailyRewardsSettings.h"
#include "engine/async/Task.h"
#include "engine/base/DateTime.h"

namespace Nakama::DailyRewards {

// One container. Every action is the server's; its answer replaces the data, and the differences are raised as events.
class IDailyRewardContainer {
    static constexpr LogSource log = &DailyRewardsLogger::Service;

public:
    virtual ~IDailyRewardContainer() = default;
    virtual const std::string& ContainerId() const = 0;
    virtual bool IsInitialized() const = 0;     // it has data, if only from the cache
    virtual DailyRewardDataPtr CurrentData() const = 0;  // or none

    virtual Task<Outcome<DailyRewardDataPtr>> SyncAsync(CancellationToken token = {}) = 0;  // else from the cache
    virtual Task<Outcome<DailyRewardClaimResult>> ClaimAsync(
        std::string trackId, int stepNum, CancellationToken token = {}) = 0;
    virtual Task<Outcome<DailyRewardClaimAllPendingRewardsResult>> ClaimAllPendingRewardsAsync(
        CancellationToken token = {}) = 0;
    virtual Task<Outcome<DailyRewardForfeitResult>> ForfeitAsync(CancellationToken token = {}) = 0;
    virtual Task<Outcome<DailyRewardResurrectResult>> ResurrectAsync(CancellationToken token = {}) = 0;
    virtual Task<Outcome<DailyRewardConfig>> GetConfigsAsync(CancellationToken token = {}) = 0;
    bool autoSyncAfterAction = false;

    using GoalEvent = LiveOpsEvent<const std::string& /*trackId*/, const DailyRewardTrackGoal&>;
    LiveOpsEvent<const DailyRewardDataPtr&> onDataUpdated{log, "OnDataUpdated subscriber threw; continuing."};
    LiveOpsEvent<const DailyRewardStreakData&> onStreakStatusChanged{
        log, "OnStreakStatusChanged subscriber threw; continuing."};
    GoalEvent onGoalBecameClaimable{log, "OnGoalBecameClaimable subscriber threw; continuing."};
    // Also for a claim whose answer was lost. After a crash it may come twice: who grants remembers what was granted.
    GoalEvent onGoalClaimed{log, "OnGoalClaimed subscriber threw; continuing."};
    LiveOpsEvent<const std::string& /*trackId*/> onTrackCompleted{
        log, "OnTrackCompleted subscriber threw; continuing."};
};
using DailyRewardContainerPtr = std::shared_ptr<IDailyRewardContainer>;

// The bound containers. A call that finds no container, or several, fails its task.
class IDailyRewardsService {
    static constexpr LogSource log = &DailyRewardsLogger::Service;

public:
    virtual ~IDailyRewardsService() = default;

    // Every bind makes all containers anew: subscribe again after onContainersChanged.
    virtual OrderedMap<DailyRewardContainerPtr> Containers() = 0;
    virtual DailyRewardContainerPtr GetContainer(const std::string& containerId) = 0;  // or KeyNotFoundException
    virtual DailyRewardDataPtr CurrentData() = 0;  // of the first one; throws when there is none
    virtual Task<void> BindContainerIds(const std::vector<std::string>& containerIds) = 0;
    virtual bool IsInitialized() = 0;  // any of them

    virtual Task<Outcome<bool>> SyncAllAsync(CancellationToken token = {}) = 0;  // false: the bindings went meanwhile
    virtual void EnablePeriodicSync(float intervalSeconds) = 0;  // the first one after an interval
    virtual void DisablePeriodicSync() = 0;
    virtual bool IsPeriodicSyncActive() const = 0;

    // In the container that has this track.
    virtual Task<Outcome<DailyRewardClaimResult>> ClaimAsync(
        std::string trackId, int stepNum, CancellationToken token = {}) = 0;
    // Without an id, in the only container.
    virtual Task<Outcome<DailyRewardClaimAllPendingRewardsResult>> ClaimAllPendingRewardsAsync(
        std::string containerId = "", CancellationToken token = {}) = 0;
    virtual Task<Outcome<DailyRewardForfeitResult>> ForfeitAsync(
        std::string containerId = "", CancellationToken token = {}) = 0;
    virtual Task<Outcome<DailyRewardResurrectResult>> ResurrectAsync(
        std::string containerId = "", CancellationToken token = {}) = 0;

    // Whether a reward day has begun since that timing arrived.
    static bool IsNewDay(const std::optional<CycleTiming>& currentCycleTiming, int cycleDurationSecs,
        int elapsedSecondsSinceTimingCaptured);
    static bool IsNewDay(const std::optional<CycleTiming>& currentCycleTiming, int cycleDurationSecs,
        DateTime timingCapturedAtUtc, DateTime nowUtc);

    virtual Task<void> ShutdownAsync() = 0;

    LiveOpsEvent<> onInitialized{log, "OnInitialized subscriber threw; continuing."};  // once for a binding
    LiveOpsEvent<> onAllSynced{log, "OnAllSynced subscriber threw; continuing."};
    LiveOpsEvent<> onContainersChanged{log, "OnContainersChanged subscriber threw; continuing."};
};

}
