/*
 * Applies test changes to the active container and then asks the server for the same change. Each
 * change is a lambda that alters the handler locally and returns the pending server call;
 * RunMutationAsync runs it, feeds the server's answer back through the hooks and returns the data
 * the handler then holds. Changes aimed at a track or milestone are first checked by
 * FaultOfTarget. When the server call fails for a reason other than cancellation, the local change
 * stays and counts as the result.
 */
#include "backend/liveops/battle_pass/BattlePassDebugService.h"

#include "backend/liveops/battle_pass/BattlePassClients.h"
#include "backend/liveops/battle_pass/BattlePassService.h"

namespace Nakama::BattlePass {

using Changed = BattlePassDebugService::Changed;

// The base class is built before the members, so the service is checked first. Inside the
// parentheses the names mean the parameters, not the members.
BattlePassDebugService::BattlePassDebugService(std::shared_ptr<IBattlePassDebugClient> debugClient,
    std::shared_ptr<IBattlePassService> service, std::shared_ptr<IBattlePassServiceHooks> hooks)
    : IBattlePassDataInspection(NotNull(service, "service")),
      debugClient(NotNull(debugClient, "debugClient")),
      hooks(NotNull(hooks, "hooks")) {}

Changed BattlePassDebugService::RunMutationAsync(const char* label, CancellationToken token, Mutation mutation) {
    if (token.IsCancelled()) co_return CancelledError<BattlePassError>();
    // Held for the whole coroutine, so the answer goes to the container that was changed even if
    // another becomes active during the wait.
    const BattlePassHandlerPtr handler = hooks->GetActiveHandler();
    try {
        // The local change happens inside this call, before the wait for the server. A
        // cancellation during the wait therefore returns an error while the local change remains.
        auto asking = mutation(*handler);
        const BattlePassSnapshot data = co_await asking;
        hooks->ProcessDataUpdate(handler->BackendInstanceId(), data);
    } catch (...) {
        const auto error = LiveOpsCallerCancellation::MapFailure<BattlePassError>(
            std::current_exception(), token, "Battle Pass debug RPC was cancelled.");
        // Cancelling is the one failure passed on to the caller; others are logged and the local
        // state is answered below.
        if (error.Code() == BattlePassError::Cancelled) co_return error;
        BattlePassLogger::Service().InfoFormat(
            "Debug {0}: server unreachable, local-only ({1})", label, error.Message());
    }
    // Reached after success and after a failed request alike. A container that was never synced
    // may still have nothing to show.
    if (!handler->CurrentData())
        co_return Error(BattlePassError::NotReady, "Container has no battle pass data. Sync first.");
    co_return handler->CurrentData();
}

// Empty when there is none, and for a caller who has cancelled.
std::string BattlePassDebugService::FaultOfTarget(
    const std::string& trackId, std::optional<int> milestoneNum, const CancellationToken& token) const {
    // No fault is reported here so that RunMutationAsync, which tests the token first, can answer
    // Cancelled instead of InvalidArgument.
    if (token.IsCancelled()) return "";
    const BattlePassDataPtr data = hooks->GetActiveHandler()->CurrentData();
    if (trackId.empty()) return "trackId must not be null or empty.";
    // Having no data at all gets the same message as an unknown track.
    if (!data || !data->FindTrack(trackId)) return "Track '" + trackId + "' not found. Sync first.";
    if (milestoneNum && !data->FindMilestone(trackId, *milestoneNum))
        return Format("Milestone {0} not found on track '{1}'.", *milestoneNum, trackId);
    return "";
}

Changed BattlePassDebugService::ResetAsync(CancellationToken token) {
    return RunMutationAsync("Reset", token, [=, this](BattlePassContainerHandler& handler) {
        handler.DebugApplyLocalReset();
        return debugClient->ResetAsync(handler.BackendInstanceId(), token);
    });
}

Task<Result<BattlePassError>> BattlePassDebugService::ClearLocalCacheAsync(CancellationToken token) {
    if (token.IsCancelled()) return Task<Result<BattlePassError>>::FromResult(CancelledError<BattlePassError>());
    // Applies the same local reset as ResetAsync, but sends no request and returns a task that is
    // already complete.
    hooks->GetActiveHandler()->DebugApplyLocalReset();
    return Task<Result<BattlePassError>>::FromResult(Result<BattlePassError>::Success());
}

Changed BattlePassDebugService::SetTokensAsync(Amounts balance, CancellationToken token) {
    return RunMutationAsync("SetTokens", token, [=, this](BattlePassContainerHandler& handler) {
        handler.DebugApplyLocalSetTokens(balance);
        return debugClient->SetTokensAsync(handler.BackendInstanceId(), balance, token);
    });
}

Changed BattlePassDebugService::SetMilestoneStatusAsync(
    std::string trackId, int milestoneNum, BattlePassMilestoneStatus status, CancellationToken token) {
    // Checked before the mutation starts, so a wrong target changes nothing on the device and
    // sends no request.
    if (const std::string fault = FaultOfTarget(trackId, milestoneNum, token); !fault.empty())
        return FailWith<BattlePassDataPtr>(BattlePassError::InvalidArgument, fault);
    return RunMutationAsync("SetMilestoneStatus", token, [=, this](BattlePassContainerHandler& handler) {
        handler.DebugApplyLocalSetMilestoneStatus(trackId, milestoneNum, status);
        return debugClient->SetMilestoneStatusAsync(handler.BackendInstanceId(), trackId, milestoneNum, status, token);
    });
}

Changed BattlePassDebugService::SetTrackLockedAsync(std::string trackId, bool locked, CancellationToken token) {
    // With nullopt for the milestone, the track alone has to exist.
    if (const std::string fault = FaultOfTarget(trackId, std::nullopt, token); !fault.empty())
        return FailWith<BattlePassDataPtr>(BattlePassError::InvalidArgument, fault);
    return RunMutationAsync("SetTrackLocked", token, [=, this](BattlePassContainerHandler& handler) {
        handler.DebugApplyLocalSetTrackLocked(trackId, locked);
        return debugClient->SetTrackLockedAsync(handler.BackendInstanceId(), trackId, locked, token);
    });
}

Changed BattlePassDebugService::SetInfiniteClaimCountAsync(int infiniteClaimCount, CancellationToken token) {
    return RunMutationAsync("SetInfiniteClaimCount", token, [=, this](BattlePassContainerHandler& handler) {
        // The count is passed on as given, with no range check at this level.
        handler.DebugApplyLocalSetInfiniteClaimCount(infiniteClaimCount);
        return debugClient->SetInfiniteClaimCountAsync(handler.BackendInstanceId(), infiniteClaimCount, token);
    });
}

}
