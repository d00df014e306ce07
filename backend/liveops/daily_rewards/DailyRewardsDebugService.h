/*
 * Declares test tools that change a container through debug requests or clear what is held
 * locally. The private helpers split the work by kind: RunRpcAsync takes a request, RunLocalAsync
 * a handler method, and AdvanceForTrackAsync a rule that turns a track into a number of steps. A
 * change yields the container's data or an error, while a local clear yields just success or an
 * error.
 */
#pragma once
#include "backend/liveops/daily_rewards/IDailyRewardsService.h"

namespace Nakama::DailyRewards {

class DailyRewardContainerHandler;
class IDailyRewardsDebugClient;
class IDailyRewardsServiceHooks;

// Lets testers change a container, always through the server, or forget what the device knows of it.
class DailyRewardsDebugService : public std::enable_shared_from_this<DailyRewardsDebugService> {
public:
    using Changed = Task<Outcome<DailyRewardDataPtr>>;
    using Done = Task<Result<DailyRewardError>>;
    DailyRewardsDebugService(std::shared_ptr<IDailyRewardsDebugClient> debugClient,
        std::shared_ptr<IDailyRewardsService> service, std::shared_ptr<IDailyRewardsServiceHooks> hooks);

    Changed ForceAdvanceAsync(std::string containerId, int stepCount, CancellationToken token = {});
    Changed ResetContainerAsync(std::string containerId, CancellationToken token = {});
    Changed SetStreakStatusAsync(std::string containerId, DailyRewardStreakStatus status, CancellationToken token = {});
    Done ClearLocalCacheAsync(std::string containerId, CancellationToken token = {});
    Done ClearLocalCacheIncludingPendingClaimsAsync(std::string containerId, CancellationToken token = {});

    // These advance the whole container, as far as that track needs; without an id, the only container.
    // Claims one step.
    Changed ForceClaimAsync(std::string trackId, std::string containerId = "", CancellationToken token = {});
    Changed SetCurrentStepAsync(
        std::string trackId, int stepNum, std::string containerId = "", CancellationToken token = {});
    Changed ForceCompleteTrackAsync(std::string trackId, std::string containerId = "", CancellationToken token = {});

private:
    using StepCount = Callback<Outcome<int>(const DailyRewardTrack&)>;
    // Takes the request as a callback, not as a running task, so the request begins when the
    // callback is invoked.
    Changed RunRpcAsync(std::shared_ptr<DailyRewardContainerHandler> handler, CancellationToken token,
        Callback<Task<DailyRewardDataPtr>()> call);
    // The id and token come by reference, so they must outlive any suspension that precedes their
    // use.
    Done RunLocalAsync(
        const std::string& containerId, const CancellationToken& token, void (DailyRewardContainerHandler::*action)());
    // stepCount can answer with an error instead of a number, for a track that cannot be advanced
    // as asked.
    Changed AdvanceForTrackAsync(
        std::string trackId, std::string containerId, CancellationToken token, StepCount stepCount);

    std::shared_ptr<IDailyRewardsDebugClient> debugClient;
    std::shared_ptr<IDailyRewardsService> service;
    // The module passes one object as both service and hooks; the hooks give the concrete handler.
    std::shared_ptr<IDailyRewardsServiceHooks> hooks;
};
using IDailyRewardsDebugService = DailyRewardsDebugService;  // its name in DravikServices

}
