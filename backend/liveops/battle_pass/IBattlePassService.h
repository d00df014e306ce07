// The server's battle pass as the game sees it; BattlePassModule hands it out. Main thread.
#pragma once
#include "backend/liveops/battle_pass/BattlePassData.h"
#include "backend/liveops/battle_pass/BattlePassSettings.h"
#include "backend/liveops/common/LiveOpsEvent.h"
#include "backend/liveops/common/OrderedMap.h"
#include "backend/liveops/instances/FeatureInstance.h"
#include "engine/async/Task.h"

namespace Nakama::BattlePass {

// The game's way to take the money for a track.
class IBattlePassPaymentProvider {
public:
    virtual ~IBattlePassPaymentProvider() = default;
    virtual Task<bool> ProcessPaymentAsync(std::string productId, CancellationToken token) = 0;  // false: declined
};

// The pass of one container. Claims need no connection, only one earlier sync: they count at once, the next sync
// reports them, and no answer takes them back. They aren't checked against the balance; BattlePassDataInspection does
// that.
class IBattlePassContainer {
public:
    virtual ~IBattlePassContainer() = default;
    virtual const std::string& ContainerId() const = 0;
    virtual const std::string& BackendInstanceId() const = 0;
    virtual bool IsInitialized() const = 0;
    virtual bool HasSyncedOnce() const = 0;
    virtual BattlePassDataPtr CurrentData() const = 0;  // or none
    LiveOpsEvent<const BattlePassDataPtr&> onDataUpdated{
        &BattlePassLogger::Service, "OnDataUpdated subscriber threw; continuing."};

    // First sends the unlocks that are owed. Without the server it answers from the cache.
    virtual Task<Outcome<BattlePassSyncResult>> SyncAsync(Amounts balance = {}, CancellationToken token = {}) = 0;
    virtual BattlePassClaimResult ClaimReward(const std::string& trackId, int milestoneNum) = 0;
    virtual bool CanClaim(const std::string& trackId, int milestoneNum) const = 0;
    // Asks for no second payment while one for this track is under way or its unlock is owed.
    virtual Task<Outcome<BattlePassUnlockResult>> TryUnlockTrackAsync(
        std::string trackId, std::string productId, CancellationToken token = {}) = 0;
    virtual Task<Outcome<BattlePassConfigs>> GetConfigsAsync(CancellationToken token = {}) = 0;
    virtual bool TryGetSeasonTiming(FeatureInstanceTiming& timing) = 0;
    virtual BattlePassClaimAllPendingResult ClaimAllPendingRewards() = 0;
    virtual BattlePassInfiniteClaimResult ClaimInfiniteReward() = 0;
};
using BattlePassContainerPtr = std::shared_ptr<IBattlePassContainer>;

struct BattlePassContainerMapping {
    std::string containerId;
    std::optional<std::string> instanceId;  // none: the container's id; blank: the one it was last bound with
    bool operator==(const BattlePassContainerMapping&) const = default;
};
using BattlePassContainerMappings = std::vector<BattlePassContainerMapping>;

struct BattlePassUnclaimedMilestone {
    std::string trackId;
    int milestoneNum = 0;
    Amounts rewards;
};

// The bound containers, of which one is active. What names no container works on that one, and throws
// InvalidOperationException when there is none.
class IBattlePassService {
public:
    virtual ~IBattlePassService() = default;

    // A bind that changes anything makes all containers anew, without their subscribers.
    virtual OrderedMap<BattlePassContainerPtr> Containers() = 0;
    virtual BattlePassContainerPtr GetContainer(const std::string& containerId) = 0;  // or KeyNotFoundException
    virtual Task<void> BindContainerIds(const BattlePassContainerMappings& containerMappings) = 0;
    virtual void SetActiveContainerId(const std::string& containerId) = 0;
    virtual BattlePassDataPtr CurrentData() = 0;  // or none
    virtual std::string ActiveContainerId() = 0;  // or empty
    virtual bool IsInitialized() = 0;
    virtual bool HasSyncedOnce(const std::string& containerId) = 0;
    virtual bool CanClaim(const std::string& containerId, const std::string& trackId, int milestoneNum) = 0;

    // These answer NotReady while nobody is signed in.
    virtual Task<Outcome<BattlePassSyncResult>> SyncAsync(Amounts balance = {}, CancellationToken token = {}) = 0;
    virtual Task<Outcome<BattlePassSyncAllResult>> SyncAllAsync(CancellationToken token = {}) = 0;
    virtual Task<Outcome<BattlePassUnlockResult>> TryUnlockTrackAsync(
        std::string trackId, std::string productId, CancellationToken token = {}) = 0;
    virtual Task<Outcome<BattlePassConfigs>> GetConfigsAsync(
        std::vector<std::string> instanceIds, CancellationToken token = {}) = 0;

    virtual BattlePassClaimResult ClaimReward(const std::string& trackId, int milestoneNum) = 0;
    virtual std::vector<BattlePassUnclaimedMilestone> GetUnclaimedMilestones() = 0;
    virtual std::vector<BattlePassClaimResult> ClaimAllUnclaimed() = 0;  // one by one, the failed ones too
    virtual BattlePassClaimAllPendingResult ClaimAllPendingRewards() = 0;  // as one, without onRewardClaimed
    virtual BattlePassInfiniteClaimResult ClaimInfiniteReward() = 0;

    virtual bool HasPaymentProvider() const = 0;
    virtual void SetPaymentProvider(std::shared_ptr<IBattlePassPaymentProvider> provider) = 0;
    // Paid tracks whose season or container went first. Each stays until the game has made it good and says so.
    virtual Task<std::vector<BattlePassDiscardedUnlock>> GetDiscardedPaidUnlocksAsync() = 0;
    virtual Task<void> AcknowledgeDiscardedPaidUnlockAsync(BattlePassDiscardedUnlock discarded) = 0;

    virtual void NotifyFinishedBattlePassDetected() = 0;
    virtual Task<void> LastFlushTask() const = 0;  // of the data that claims have changed
    virtual Task<void> ShutdownAsync() = 0;

private:
    static constexpr LogSource log = &BattlePassLogger::Service;

public:
    // An update of the active container raises the first three in this order; the first two come once for a binding.
    LiveOpsEvent<> onInitialized{log, "OnInitialized subscriber threw; continuing."};
    LiveOpsEvent<> onActiveContainerReady{log, "OnActiveContainerReady subscriber threw; continuing."};
    LiveOpsEvent<> onSynced{log, "OnSynced subscriber threw; continuing."};  // not for an answer from the cache
    LiveOpsEvent<const std::string& /*trackId*/, int /*milestoneNum*/, const BattlePassClaimResult&> onRewardClaimed{
        log, "OnRewardClaimed subscriber threw; continuing."};
    LiveOpsEvent<const BattlePassInfiniteClaimResult&> onInfiniteRewardClaimed{
        log, "OnInfiniteRewardClaimed subscriber threw; continuing."};
    LiveOpsEvent<const std::string& /*trackId*/> onTrackUnlocked{log, "OnTrackUnlocked subscriber threw; continuing."};
    LiveOpsEvent<> onInstanceBound{log, "OnInstanceBound subscriber threw; continuing."};
    LiveOpsEvent<> onContainersChanged{log, "OnContainersChanged subscriber threw; continuing."};
    LiveOpsEvent<const BattlePassDiscardedUnlock&> onPendingUnlockDiscarded{log, ""};  // its label names the unlock
    LiveOpsEvent<const BattlePassDataPtr&> onFinishedBattlePassDetected{
        log, "OnFinishedBattlePassDetected subscriber threw; continuing."};
};

}
