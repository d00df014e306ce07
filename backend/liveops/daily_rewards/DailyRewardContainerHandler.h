#pragma once
#include "backend/liveops/common/LiveOpsCaches.h"
#include "backend/liveops/daily_rewards/DailyRewardRecords.h"
#include "backend/liveops/daily_rewards/IDailyRewardsService.h"

namespace Nakama::DailyRewards {

class IDailyRewardsClient;

// Runs one container, from one bind of the service to the next. A claim stands in the journal before it is sent, and
// until the server's data show it or the server refuses it. One that was replaced still answers its callers, but
// leaves data and journal to its successor, who has subscribers to tell.
class DailyRewardContainerHandler final : public IDailyRewardContainer,
                                          public std::enable_shared_from_this<DailyRewardContainerHandler> {
public:
    DailyRewardContainerHandler(std::string containerId, std::shared_ptr<IDailyRewardsClient> client,
        Callback<bool()> isAuthenticated, Cached<DailyRewardDataCache> cache,
        Cached<PendingDailyRewardClaimsCache> pendingCache);

    const std::string& ContainerId() const override { return containerId; }
    bool IsInitialized() const override { return isInitialized; }
    DailyRewardDataPtr CurrentData() const override { return currentData; }
    Task<Outcome<DailyRewardDataPtr>> SyncAsync(CancellationToken token = {}) override;
    Task<Outcome<DailyRewardClaimResult>> ClaimAsync(
        std::string trackId, int stepNum, CancellationToken token = {}) override;
    Task<Outcome<DailyRewardClaimAllPendingRewardsResult>> ClaimAllPendingRewardsAsync(
        CancellationToken token = {}) override;
    Task<Outcome<DailyRewardForfeitResult>> ForfeitAsync(CancellationToken token = {}) override;
    Task<Outcome<DailyRewardResurrectResult>> ResurrectAsync(CancellationToken token = {}) override;
    Task<Outcome<DailyRewardConfig>> GetConfigsAsync(CancellationToken token = {}) override;

    void ProcessDataUpdate(DailyRewardDataPtr newData);
    Error<DailyRewardError> NotInitializedError() const;
    void ClearAllPendingClaimsForContainer(const DailyRewardData& unreported = {});  // those claimed in it stay
    void DebugClearLocalCache();
    void DebugClearLocalCacheIncludingPendingClaims();
    void Shutdown();

    // The first sync of its life, from the server or the cache.
    LiveOpsEvent<> onFirstInitialized{&DailyRewardsLogger::Service, "OnFirstInitialized subscriber threw; continuing."};

private:
    bool IsReplaced() const { return isShutDown || cache.Stored().IsGone(); }
    DailyRewardDataPtr CachedData() const;  // or none
    std::optional<Error<DailyRewardError>> TryGetOnlineNotReadyError() const;
    template <class T>
    Task<Outcome<T>> FetchAsync(const char* operation, const char* cancelledMessage, int attempts,
        CancellationToken token, Callback<Task<T>(CancellationToken)> attempt);
    template <class T>
    Task<Outcome<T>> ActAsync(const char* cancelledMessage, CancellationToken token, Callback<Task<T>()> action);
    Task<DailyRewardClaimResult> SendClaimAsync(PendingClaim claim, CancellationToken token);
    Task<DailyRewardClaimAllPendingRewardsResult> SendClaimAllAsync(CancellationToken token);
    Task<DailyRewardClaimResult> LogStreakChangeAsync(Task<DailyRewardClaimResult> call, const char* done);

    DailyRewardDataPtr KeepClaimsMadeMeanwhile(size_t claimsBefore, const DailyRewardDataPtr& answer) const;
    DailyRewardDataPtr ApplySyncedData(DailyRewardDataPtr data, const char* source);
    void UpdateTrack(const DailyRewardTrack& newTrack, const DailyRewardTrack* oldTrack);
    void ReportClaimed(const std::string& trackId, const DailyRewardTrackGoal& goal);
    void RecoverPendingClaims(const DailyRewardData& newData);
    void RemovePendingClaim(const PendingClaim& claim);
    void ForgetData();

    std::string containerId;
    std::shared_ptr<IDailyRewardsClient> client;
    Callback<bool()> isAuthenticated;
    Cached<DailyRewardDataCache> cache;
    Cached<PendingDailyRewardClaimsCache> pendingCache;
    DailyRewardDataPtr currentData;
    std::vector<PendingClaim> reportedClaims;  // since the bind
    bool isInitialized = false, initializedEventFired = false, isShutDown = false;
};
using DailyRewardHandlerPtr = std::shared_ptr<DailyRewardContainerHandler>;

}
