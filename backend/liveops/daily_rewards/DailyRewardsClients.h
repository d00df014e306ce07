/*
 * Describes the daily-reward calls to the server, for players and for testers, without showing
 * gRPC or protobuf types to their users. Calls return a task and take a token for cancelling, and
 * the two functions at the end make the gRPC versions.
 */
#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/liveops/daily_rewards/DailyRewardData.h"

namespace Nakama::DailyRewards {

// The server's daily rewards. An answer without data gives none; an epic failure fails the call.
class IDailyRewardsClient : public INakamaClient {
public:
    // An empty id names no container in the request.
    virtual Task<DailyRewardConfig> GetConfigsAsync(std::string containerId, CancellationToken token) = 0;
    virtual Task<DailyRewardDataPtr> SyncAsync(std::string containerId, CancellationToken token) = 0;
    // Success in the result is the server's decision; a failed task leaves the claim's outcome
    // open.
    virtual Task<DailyRewardClaimResult> ClaimAsync(
        std::string trackId, int stepNum, std::string containerId, CancellationToken token) = 0;
    virtual Task<DailyRewardClaimAllPendingRewardsResult> ClaimAllPendingRewardsAsync(
        std::string containerId, CancellationToken token) = 0;
    virtual Task<DailyRewardForfeitResult> ForfeitAsync(std::string containerId, CancellationToken token) = 0;
    virtual Task<DailyRewardResurrectResult> ResurrectAsync(std::string containerId, CancellationToken token) = 0;
};

// The same service's calls for testers.
class IDailyRewardsDebugClient : public INakamaClient {
public:
    virtual Task<DailyRewardDataPtr> ForceAdvanceAsync(
        std::string containerId, int stepCount, CancellationToken token) = 0;
    // Makes two requests, a reset and then a sync for the new data.
    virtual Task<DailyRewardDataPtr> ResetContainerAsync(std::string containerId, CancellationToken token) = 0;
    virtual Task<DailyRewardDataPtr> SetStreakStatusAsync(
        std::string containerId, DailyRewardStreakStatus status, CancellationToken token) = 0;
};

std::shared_ptr<IDailyRewardsClient> MakeDailyRewardsClient();
std::shared_ptr<IDailyRewardsDebugClient> MakeDailyRewardsDebugClient();

}
