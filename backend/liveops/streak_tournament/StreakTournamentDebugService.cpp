/*
 * Runs each tester operation through one coroutine, RunMutationAsync, which checks the arguments,
 * finds the container's handler, sends the request and brings the handler in line with the
 * outcome. The public methods only supply the request and, for the two that reset, the effect. A
 * failed check or request comes back as an error before the handler is changed.
 */
#include "backend/liveops/streak_tournament/StreakTournamentDebugService.h"

namespace Nakama::StreakTournament {

using DebugService = StreakTournamentDebugService;
using Done = DebugService::Done;
using Code = StreakTournamentError;

DebugService::StreakTournamentDebugService(std::shared_ptr<IStreakTournamentDebugClient> debugClient,
    std::shared_ptr<StreakTournamentService> hooks, Callback<bool()> isOnlineReady)
    : debugClient(NotNull(debugClient, "debugClient")),
      hooks(NotNull(hooks, "hooks")),
      isOnlineReady(NotNull(isOnlineReady, "isOnlineReady")) {}

Done DebugService::RunMutationAsync(std::string containerId, CancellationToken token,
    Callback<Task<StreakTournamentDataPtr>()> request, Effect effect) {
    if (token.IsCancelled()) co_return CancelledError<Code>();
    if (IsBlank(containerId)) co_return Error<Code>(Code::InvalidArgument, "Container id must not be null or empty.");
    std::shared_ptr<StreakTournamentContainerHandler> handler;
    try {
        // The lookup comes before the request, so an unknown container is refused with nothing
        // changed on the server.
        handler = hooks->GetContainerHandler(containerId);
    } catch (const KeyNotFoundException& failure) {
        co_return Error<Code>(Code::InvalidArgument, failure.Message());
    }
    // Without a request there is nothing to ask of the server, so clearing the local cache gets
    // past this check offline.
    if (request && !isOnlineReady())
        co_return Error<Code>(Code::NotReady,
            "Streak Tournament debug service is not ready. Initialize the module and authenticate before using server operations.");

    StreakTournamentDataPtr data;
    try {
        // The lambda holds the public method's parameters by reference, and these are gone once
        // that method has returned its task. It must therefore be called here, before the first
        // co_await; a wait added above this line would leave it with dangling references.
        auto asking = request ? request() : Task<StreakTournamentDataPtr>::FromResult();
        data = co_await asking;
    } catch (...) {
        co_return StreakTournamentResultMapping::MapException(std::current_exception(), token, "Debug mutation");
    }
    // A reset passes nothing of the answer to the handler, though the caller still receives it;
    // the other operations hand it over as a data update.
    if (effect == Effect::Reset) handler->DebugApplyLocalReset();
    else handler->ProcessDataUpdate(data);
    co_return data;
}

Done DebugService::ResetAsync(std::string id, CancellationToken token) {
    return RunMutationAsync(id, token, [&] { return debugClient->ResetAsync(id, token); }, Effect::Reset);
}
Done DebugService::ClearLocalCacheAsync(std::string id, CancellationToken token) {
    return RunMutationAsync(id, token, nullptr, Effect::Reset);
}
Done DebugService::SetProgressAsync(std::string id, int progress, CancellationToken token) {
    return RunMutationAsync(id, token, [&] { return debugClient->SetProgressAsync(id, progress, token); });
}
Done DebugService::SetMultiplierStepAsync(std::string id, int multiplierStep, CancellationToken token) {
    return RunMutationAsync(id, token, [&] { return debugClient->SetMultiplierStepAsync(id, multiplierStep, token); });
}
Done DebugService::SetMilestoneClaimedAsync(std::string id, int milestoneNum, bool claimed, CancellationToken token) {
    return RunMutationAsync(
        id, token, [&] { return debugClient->SetMilestoneClaimedAsync(id, milestoneNum, claimed, token); });
}
Done DebugService::SetLeaderboardClaimedAsync(std::string id, int rank, bool claimed, CancellationToken token) {
    return RunMutationAsync(
        id, token, [&] { return debugClient->SetLeaderboardClaimedAsync(id, rank, claimed, token); });
}
Done DebugService::SetBotScoresAsync(std::string id, std::map<std::string, int> overrides, CancellationToken token) {
    return RunMutationAsync(id, token, [&] { return debugClient->SetBotScoresAsync(id, overrides, token); });
}
Done DebugService::ForceFinishAsync(std::string id, CancellationToken token) {
    return RunMutationAsync(id, token, [&] { return debugClient->ForceFinishAsync(id, token); });
}

}
