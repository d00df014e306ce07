#pragma once
#include "backend/liveops/battle_pass/BattlePassRecords.h"
#include "backend/liveops/battle_pass/IBattlePassService.h"
#include "backend/liveops/common/LiveOpsCaches.h"
#include "backend/liveops/instances/LiveOpsRetry.h"

class IConnectivityService;
class ITrustedTimeService;

namespace Nakama {
class IFeatureInstanceService;
}

namespace Nakama::BattlePass {

class BattlePassFeatureInstanceAssociationCache;
class BattlePassTrackerRegistry;
class IBattlePassClient;

struct BattlePassUnlockRetryPolicy {
    static constexpr int MaxInlineUnlockAttempts = 2;
    static constexpr int MaxRecoverAttemptsPerSync = 5;  // for one entry of the journal
    static constexpr TimeSpan RecoverBaseDelay{TimeSpan::TicksPerSecond}, RecoverMaxDelay{8 * TimeSpan::TicksPerSecond};
    static constexpr TimeSpan RecoverMaxElapsed{30 * TimeSpan::TicksPerSecond};  // all pauses of one recovery

    static bool IsTransient(const std::exception_ptr& failure) { return LiveOpsRetry::IsTransient(failure); }
    static TimeSpan GetInlineDelayBeforeAttempt(int attemptIndex) {
        return LiveOpsRetry::BackOffDelay(attemptIndex, RecoverBaseDelay, RecoverMaxDelay);
    }
    static TimeSpan GetRecoverDelayBeforeAttempt(int recoverAttemptIndex) {
        return GetInlineDelayBeforeAttempt(recoverAttemptIndex);
    }
};

// What the service and its handlers work with. All but the client may be none.
struct BattlePassDependencies {
    std::shared_ptr<IBattlePassClient> client;
    std::shared_ptr<IConnectivityService> connectivityService;
    std::shared_ptr<ITrustedTimeService> trustedTimeService;
    std::shared_ptr<BattlePassTrackerRegistry> trackerRegistry;
    std::shared_ptr<BattlePassFeatureInstanceAssociationCache> featureInstanceCache;
    std::shared_ptr<IFeatureInstanceService> featureInstanceService;
    Callback<TimeSpan(int attemptIndex)> delayBeforeAttempt = &BattlePassUnlockRetryPolicy::GetInlineDelayBeforeAttempt;

    // The log's words for it are "Sync failed for container 'a'" or "GetConfigs failed".
    LiveOpsRetry::Rules RetryRules(
        int attempts, const char* cancelledMessage, const std::string& operation, const std::string& target) const;
    Task<Outcome<BattlePassConfigs>> FetchConfigsAsync(
        std::vector<std::string> instanceIds, const std::string& target, CancellationToken token) const;
};

// Runs one container, from one bind of the service to the next. Its data are its entry of the shared cache. One that
// was replaced still answers its callers, but touches that entry only while it is its own season's and its own
// player's.
class BattlePassContainerHandler final : public IBattlePassContainer,
                                         public std::enable_shared_from_this<BattlePassContainerHandler> {
public:
    // What the service lends it.
    struct Owner {
        Cached<BattlePassDataCache> cache;
        Cached<BattlePassPendingUnlockCache> pendingUnlockCache;
        Callback<bool()> isOnlineReady;
        Callback<std::shared_ptr<IBattlePassPaymentProvider>()> getPaymentProvider;
        Callback<void(const BattlePassDiscardedUnlock&)> reportDiscardedPaidUnlock;
    };
    BattlePassContainerHandler(
        std::string containerId, std::string instanceId, Owner owner, BattlePassDependencies dependencies);

    const std::string& ContainerId() const override { return containerId; }
    const std::string& BackendInstanceId() const override { return instanceId; }
    bool IsInitialized() const override { return HasSyncedOnce() && CurrentData(); }
    bool HasSyncedOnce() const override;
    BattlePassDataPtr CurrentData() const override;

    Task<Outcome<BattlePassSyncResult>> SyncAsync(Amounts balance = {}, CancellationToken token = {}) override;
    BattlePassClaimResult ClaimReward(const std::string& trackId, int milestoneNum) override;
    bool CanClaim(const std::string& trackId, int milestoneNum) const override;
    Task<Outcome<BattlePassUnlockResult>> TryUnlockTrackAsync(
        std::string trackId, std::string productId, CancellationToken token = {}) override;
    Task<Outcome<BattlePassConfigs>> GetConfigsAsync(CancellationToken token = {}) override;
    bool TryGetSeasonTiming(FeatureInstanceTiming& timing) override;
    BattlePassClaimAllPendingResult ClaimAllPendingRewards() override;
    BattlePassInfiniteClaimResult ClaimInfiniteReward() override;

    Result<BattlePassError> ProcessDataUpdate(BattlePassSnapshot data) {
        return TryApplyServerSnapshot(std::move(data), false);
    }
    Task<Outcome<BattlePassDataPtr>> UnlockTrackInternalAsync(std::string trackId, CancellationToken token);  // unpaid
    void Shutdown();

    // For testers; these can take claims back.
    void DebugApplyLocalReset();
    void DebugApplyLocalSetTokens(const Amounts& balance);
    void DebugApplyLocalSetMilestoneStatus(
        const std::string& trackId, int milestoneNum, BattlePassMilestoneStatus status);
    void DebugApplyLocalSetTrackLocked(const std::string& trackId, bool locked);
    void DebugApplyLocalUnlockTrack(const std::string& trackId) { DebugApplyLocalSetTrackLocked(trackId, false); }
    void DebugApplyLocalSetInfiniteClaimCount(int infiniteClaimCount);

private:
    static constexpr const char* playerLeftMessage = "The player of this battle pass is no longer signed in.";
    bool OwnsCacheEntry() const;
    BattlePassSnapshot CachedData() const;  // none unless the entry is its own
    BattlePassSnapshot DataToChange() const { return isShutDown ? nullptr : CachedData(); }
    Amounts ClaimLocal(const std::string& trackId, int milestoneNum);
    void AfterLocalClaim();
    void Publish();
    void TryEmitLiveOpsStepReachedBattlePass();

    Task<BattlePassSnapshot> SendSync(const Amounts& balance, CancellationToken token) const;
    Outcome<BattlePassSyncResult> ReturnCachedSyncFallback(
        const std::string& logMessage, Error<BattlePassError> withoutCache);
    // Adds to an answer what the device knows better; before: its data when the call left, or none.
    void CatchUp(BattlePassData& answer, const BattlePassData* before, int reportedClaims) const;
    Result<BattlePassError> TryApplyServerSnapshot(BattlePassSnapshot serverData, bool isSyncAnswer);

    bool IsConnected() const;
    std::optional<PendingTrackUnlock> FindOwedUnlock(const std::string& trackId) const;
    void Settle(const PendingTrackUnlock& entry);
    Task<Outcome<BattlePassUnlockResult>> PayAndUnlockAsync(std::shared_ptr<IBattlePassPaymentProvider> provider,
        std::string trackId, std::string productId, CancellationToken token);
    Task<BattlePassUnlockResult> UnlockPaidTrackAsync(
        PendingTrackUnlock entry, std::string productId, CancellationToken token);
    Result<BattlePassError> ApplyUnlock(const BattlePassSnapshot& answer);
    Task<BattlePassSnapshot> SendUnlock(const std::string& trackId, CancellationToken token) const;
    Task<Outcome<BattlePassSnapshot>> TryUnlockTrackRpcAsync(const std::string& trackId, CancellationToken token);
    Task<void> FlushPendingUnlockCacheBestEffortAsync(std::string context, CancellationToken token);
    std::vector<BattlePassDiscardedUnlock> QuarantineForeignInstanceUnlocks();
    Task<void> RecoverPendingUnlocksAsync(CancellationToken token);
    Task<bool> ReplayPendingUnlocksAsync(CancellationToken token);
    Task<bool> ReplayAsync(PendingTrackUnlock entry, TimeSpan* waited, CancellationToken token);

    std::string containerId, instanceId, premiumId;
    Owner owner;
    BattlePassDependencies dependencies;
    BattlePassSnapshot lateAnswer;  // that came when the cache's entry wasn't its own any more
    bool isShutDown = false;  // until it applies data again
    bool isMissingDirectoryLogged = false;
};

}
