/*
 * Gives testers calls that move a container's progress on the server or clear what the device
 * keeps of it. The server calls meet in RunRpcAsync, which checks that container and client are
 * ready, sends the request and passes the data to the container's handler. The track shortcuts
 * first work out a number of steps and then use ForceAdvanceAsync. The local calls talk to the
 * handler directly and finish at once.
 */
#include "backend/liveops/daily_rewards/DailyRewardsDebugService.h"

#include "backend/liveops/daily_rewards/DailyRewardsClients.h"
#include "backend/liveops/daily_rewards/DailyRewardsService.h"
#include "backend/liveops/instances/LiveOpsRetry.h"
#include "engine/base/Text.h"

namespace Nakama::DailyRewards {

using Changed = DailyRewardsDebugService::Changed;
using Done = DailyRewardsDebugService::Done;

static Error<DailyRewardError> Invalid(std::string message) {
    return {DailyRewardError::InvalidArgument, std::move(message)};
}

DailyRewardsDebugService::DailyRewardsDebugService(std::shared_ptr<IDailyRewardsDebugClient> debugClient,
    std::shared_ptr<IDailyRewardsService> service, std::shared_ptr<IDailyRewardsServiceHooks> hooks)
    : debugClient(NotNull(debugClient, "debugClient")),
      service(NotNull(service, "service")),
      hooks(NotNull(hooks, "hooks")) {}

// ---- On the server

Changed DailyRewardsDebugService::RunRpcAsync(
    DailyRewardHandlerPtr handler, CancellationToken token, Callback<Task<DailyRewardDataPtr>()> call) {
    // Both checks come before call() runs, so a container without data or a client that isn't
    // ready sends no request. That is why the request is passed in as a function and not as a
    // started task.
    if (!handler->IsInitialized()) co_return handler->NotInitializedError();
    if (!debugClient->IsReady())
        co_return Error(DailyRewardError::NotReady,
            "IDailyRewardsDebugClient is not initialized. Initialize the Daily Rewards module first.");
    try {
        auto asking = call();
        const DailyRewardDataPtr data = co_await asking;
        // The handler takes the data in before the caller gets them, so events such as a stopped
        // streak are raised as part of this call.
        handler->ProcessDataUpdate(data);
        co_return data;
    } catch (...) {
        // The token lets a cancellation by the caller be told apart from other failures.
        // Exceptions become an error in the result here.
        co_return LiveOpsCallerCancellation::MapFailure<DailyRewardError>(
            std::current_exception(), token, "Daily Rewards debug RPC was cancelled.");
    }
}

Changed DailyRewardsDebugService::ForceAdvanceAsync(std::string containerId, int stepCount, CancellationToken token) {
    // The handler is looked up before the coroutine starts, so an exception from the lookup leaves
    // this call directly. The lambda copies its arguments, as the request outlives this method.
    return RunRpcAsync(hooks->GetContainerHandler(containerId), token,
        [=, this] { return debugClient->ForceAdvanceAsync(containerId, stepCount, token); });
}

Changed DailyRewardsDebugService::ResetContainerAsync(std::string containerId, CancellationToken token) {
    return RunRpcAsync(hooks->GetContainerHandler(containerId), token,
        [=, this] { return debugClient->ResetContainerAsync(containerId, token); });
}

Changed DailyRewardsDebugService::SetStreakStatusAsync(
    std::string containerId, DailyRewardStreakStatus status, CancellationToken token) {
    return RunRpcAsync(hooks->GetContainerHandler(containerId), token,
        [=, this] { return debugClient->SetStreakStatusAsync(containerId, status, token); });
}

// ---- Shortcuts

Changed DailyRewardsDebugService::AdvanceForTrackAsync(
    std::string trackId, std::string containerId, CancellationToken token, StepCount stepCount) {
    // An empty id stands for the single bound container. With none or several there is no clear
    // choice, and the result is an error that lists the bound ids if there are several.
    if (containerId.empty()) {
        const std::vector<std::string> bound = service->Containers().Keys();
        if (bound.empty()) co_return Invalid("No containers are bound. Call BindContainerIds first.");
        if (bound.size() > 1)
            co_return Invalid("containerId is required when multiple containers are bound. Currently bound: [" +
                              Join(bound, ", ") + "]");
        containerId = bound[0];
    }
    const DailyRewardHandlerPtr handler = hooks->GetContainerHandler(containerId);
    if (!handler->IsInitialized()) co_return handler->NotInitializedError();
    // Points into data that the handler holds, so it is used before the first co_await, during
    // which newer data could replace them.
    const DailyRewardTrack* track = handler->CurrentData() ? handler->CurrentData()->FindTrack(trackId) : nullptr;
    if (!track) co_return Invalid("Track '" + trackId + "' not found in container '" + containerId + "'. Sync first.");
    const Outcome<int> steps = stepCount(*track);
    if (steps.IsFailure()) co_return steps.Error();
    // The server call takes a container and no track: the track only determines the number of
    // steps.
    auto advancing = ForceAdvanceAsync(containerId, steps.Value(), token);
    co_return co_await advancing;
}

Changed DailyRewardsDebugService::ForceClaimAsync(
    std::string trackId, std::string containerId, CancellationToken token) {
    return AdvanceForTrackAsync(trackId, containerId, token, [](const DailyRewardTrack&) { return Outcome<int>(1); });
}

Changed DailyRewardsDebugService::SetCurrentStepAsync(
    std::string trackId, int stepNum, std::string containerId, CancellationToken token) {
    return AdvanceForTrackAsync(trackId, containerId, token, [stepNum](const DailyRewardTrack& track) -> Outcome<int> {
        // From step 2 to step 5 this gives 3. The subtraction is done in 64 bits, so extreme
        // values can't overflow before the clamp. A target at or below the current step is an
        // error, since steps can only be added.
        if (stepNum > track.currentStep) return ClampToInt(int64_t(stepNum) - track.currentStep);
        return Invalid(Format("Target step {0} must be greater than the current step {1} on track '{2}'.", stepNum,
            track.currentStep, track.trackId));
    });
}

Changed DailyRewardsDebugService::ForceCompleteTrackAsync(
    std::string trackId, std::string containerId, CancellationToken token) {
    return AdvanceForTrackAsync(trackId, containerId, token, [](const DailyRewardTrack& track) -> Outcome<int> {
        // With 7 steps and the current step 5 this gives 2. At 7 nothing is left, and the call
        // fails without a request.
        if (std::ssize(track.steps) > track.currentStep) return ClampToInt(std::ssize(track.steps) - track.currentStep);
        return Invalid(Format("Track '{0}' is already complete (currentStep={1}, totalSteps={2}).", track.trackId,
            track.currentStep, track.steps.size()));
    });
}

// ---- On the device

Done DailyRewardsDebugService::RunLocalAsync(
    const std::string& containerId, const CancellationToken& token, void (DailyRewardContainerHandler::*action)()) {
    // The token matters only here: once the action has started it runs to its end, and the
    // returned task is already complete.
    if (token.IsCancelled()) return Done::FromResult(CancelledError<DailyRewardError>());
    (*hooks->GetContainerHandler(containerId).*action)();
    return Done::FromResult(Result<DailyRewardError>::Success());
}

Done DailyRewardsDebugService::ClearLocalCacheAsync(std::string containerId, CancellationToken token) {
    return RunLocalAsync(containerId, token, &DailyRewardContainerHandler::DebugClearLocalCache);
}

Done DailyRewardsDebugService::ClearLocalCacheIncludingPendingClaimsAsync(
    std::string containerId, CancellationToken token) {
    // Differs from ClearLocalCacheAsync in that claims with an open outcome are dropped too, so
    // they are no longer followed up.
    return RunLocalAsync(containerId, token, &DailyRewardContainerHandler::DebugClearLocalCacheIncludingPendingClaims);
}

}
