/*
 * Changes a quest for testers by way of its container's handler. Each operation first turns the
 * container id into an initialized handler, then changes it on the device, applies a snapshot
 * fetched from the server, or lets the handler start a run. Operations that answer with data read
 * it from the handler afterwards, so testers see what the handler really holds. Most failures
 * travel as error results, while the two operations built on ResolveOrThrow throw.
 */
#include "backend/liveops/lava_quest/LavaQuestDebugService.h"

namespace Nakama::LavaQuest {

using DebugService = LavaQuestDebugService;
using DataOutcome = DebugService::DataOutcome;
using StartOutcome = DebugService::StartOutcome;
using Code = LavaQuestError;

// Adds "Async" to the operation itself, so callers pass the bare name: "Reset" is logged as
// LavaQuestDebugService.ResetAsync.
static void Trace(const char* operation, const std::string& containerId, const std::string& details) {
    LavaQuestRpcTrace::Log(
        Format("LavaQuestDebugService.{0}Async containerId={1} {2}", operation, containerId, details));
}

static DataOutcome DataOf(const LavaQuestContainerHandler& handler) {
    // A handler without data becomes a NotReady error, so a success from here never holds a null
    // pointer.
    if (const LavaQuestDataPtr data = handler.CurrentData()) return data;
    return Error<Code>(
        Code::NotReady, "Container '" + handler.ContainerId() + "' has no snapshot. Bind, Start, or Sync first.");
}

// Within a catch block.
static Error<Code> FailureOfRpc(const CancellationToken& token) {
    // std::current_exception gives null once no exception is being handled, hence the need to be
    // called from the catch block.
    return LiveOpsCallerCancellation::MapFailure<Code>(
        std::current_exception(), token, "Lava Quest debug RPC was cancelled.");
}

DebugService::LavaQuestDebugService(
    std::shared_ptr<ILavaQuestDebugClient> debugClient, std::shared_ptr<LavaQuestService> hooks)
    : debugClient(NotNull(debugClient, "debugClient")), hooks(NotNull(hooks, "hooks")) {}

// Sorts failures by their cause: a cancelled token wins over everything, an id without a handler
// is InvalidArgument, and a handler that can't be initialized is NotReady. Exceptions of other
// types pass through to the caller.
Result<DebugService::HandlerPtr, Code> DebugService::Resolve(
    const std::string& containerId, const CancellationToken& token) const {
    if (token.IsCancelled()) return CancelledError<Code>();
    try {
        const HandlerPtr handler = hooks->GetContainerHandler(containerId);
        handler->EnsureInitialized();
        return handler;
    } catch (const KeyNotFoundException& failure) {
        return Error<Code>(Code::InvalidArgument, failure.Message());
    } catch (const InvalidOperationException&) {
        // Hands on the exception itself, not just its message as above.
        return Error<Code>(Code::NotReady, std::current_exception());
    }
}

DebugService::HandlerPtr DebugService::ResolveOrThrow(const std::string& containerId) const {
    // The empty token leaves cancellation to the callers; ClearCooldownLocalAsync checks its own
    // before it comes here. Whatever error Resolve gives, the caller sees a KeyNotFoundException.
    const auto handler = Resolve(containerId, {});
    if (handler.IsFailure()) throw KeyNotFoundException("Container '" + containerId + "' is not bound.");
    return handler.Value();
}

// ---- On the device

Task<DataOutcome> DebugService::ResetAsync(std::string containerId, CancellationToken token) {
    const auto handler = Resolve(containerId, token);
    if (handler.IsFailure()) co_return handler.Error();
    Trace("Reset", containerId, "(local)");
    handler.Value()->DebugApplyLocalReset();
    co_return DataOf(*handler.Value());
}

Task<DataOutcome> DebugService::SetStateAsync(
    std::string containerId, LavaQuestRunState state, CancellationToken token) {
    const auto handler = Resolve(containerId, token);
    if (handler.IsFailure()) co_return handler.Error();
    Trace("SetState", containerId, Format("state={0} (local)", EnumName(state)));
    handler.Value()->DebugApplyLocalSetState(state);
    co_return DataOf(*handler.Value());
}

Task<void> DebugService::ClearCooldownLocalAsync(std::string containerId, CancellationToken token) {
    token.ThrowIfCancelled();
    const HandlerPtr handler = ResolveOrThrow(containerId);
    LavaQuestLogger::Service().Info("LavaQuestDebugService.ClearCooldownLocalAsync containerId=" + containerId);
    handler->DebugClearCooldown();
    co_return;
}

LavaQuestCooldownDebugInfo DebugService::GetCooldownDebugInfo(const std::string& containerId) const {
    return ResolveOrThrow(containerId)->GetCooldownDebugInfo();
}

// ---- With the server

Task<DataOutcome> DebugService::SetSurvivorsAsync(
    std::string containerId, std::vector<int> survivorsPerStep, CancellationToken token) {
    // With a cancelled token the empty list is passed over here, so that Resolve can answer
    // Cancelled. Cancellation thus comes before a bad argument, as in the other operations.
    if (!token.IsCancelled() && survivorsPerStep.empty())
        co_return Error<Code>(Code::InvalidArgument, "survivorsPerStep must contain at least one value.");
    const auto handler = Resolve(containerId, token);
    if (handler.IsFailure()) co_return handler.Error();
    Trace("SetSurvivors", containerId, Format("steps={0}", survivorsPerStep.size()));
    // Applied before the server is asked, so the new list stands even if the request fails.
    handler.Value()->DebugApplyLocalSetSurvivors(survivorsPerStep);
    try {
        auto setting = debugClient->SetSurvivorsAsync(containerId, survivorsPerStep, token);
        const LavaQuestDataPtr data = co_await setting;
        // On success the server's snapshot goes over the local change, and DataOf below reads the
        // outcome of both.
        handler.Value()->ApplyServerSnapshot(data, true);
    } catch (...) {
        const Error<Code> error = FailureOfRpc(token);
        // Only cancellation ends in an error, and the local change stays even then. Other failures
        // are logged, and the tester still gets the handler's data.
        if (error.Code() == Code::Cancelled) co_return error;
        LavaQuestLogger::Service().InfoFormat(
            "Debug SetSurvivors: server unreachable, local-only ({0})", error.Message());
    }
    co_return DataOf(*handler.Value());
}

// Shared path of the operations that differ only in the client method they call, given as a
// pointer to member. Unlike SetSurvivorsAsync it changes nothing on the device beforehand and
// reports each failure caught from the request, since there is no local result to fall back on.
Task<DataOutcome> DebugService::RunServerRpcAsync(
    const char* label, Rpc rpc, std::string containerId, CancellationToken token) {
    const auto handler = Resolve(containerId, token);
    if (handler.IsFailure()) co_return handler.Error();
    Trace(label, containerId, "(RPC)");
    try {
        auto asking = ((*debugClient).*rpc)(containerId, token);
        const LavaQuestDataPtr data = co_await asking;
        // Inside the try block, so an exception while applying the snapshot is mapped to an error
        // just like one from the request.
        handler.Value()->ApplyServerSnapshot(data, true);
    } catch (...) {
        co_return FailureOfRpc(token);
    }
    co_return DataOf(*handler.Value());
}

// Not a coroutine itself: it passes on the task of RunServerRpcAsync, which takes the id and token
// by value and so keeps them while it waits.
Task<DataOutcome> DebugService::ResetRunAsync(std::string containerId, CancellationToken token) {
    return RunServerRpcAsync(
        "ResetRun", &ILavaQuestDebugClient::ResetRunAsync, std::move(containerId), std::move(token));
}

Task<DataOutcome> DebugService::ClearRunAsync(std::string containerId, CancellationToken token) {
    return RunServerRpcAsync(
        "ClearRun", &ILavaQuestDebugClient::ClearRunAsync, std::move(containerId), std::move(token));
}

Task<StartOutcome> DebugService::StartAsync(std::string containerId, CancellationToken token) {
    const auto handler = Resolve(containerId, token);
    // This function returns a task without being a coroutine, so an early error has to be wrapped
    // in a finished one.
    if (handler.IsFailure()) return Task<StartOutcome>::FromResult(handler.Error());
    LavaQuestContainerHandler& quest = *handler.Value();
    Trace("Start", containerId, Format("canStart={0} isRunActive={1}", quest.CanStartLocal(), quest.IsRunActive()));
    // Only IsRunActive decides which start is used; canStart is merely logged. Without an active
    // run, the ordinary start applies its own rules.
    return quest.IsRunActive() ? quest.StartAsyncIgnoringCanStartLocalForDebugAsync(token) : quest.StartAsync(token);
}

Task<StartOutcome> DebugService::ForceStartAsync(std::string containerId, CancellationToken token) {
    const auto handler = Resolve(containerId, token);
    if (handler.IsFailure()) return Task<StartOutcome>::FromResult(handler.Error());
    Trace("ForceStart", containerId, "(local prep + Start RPC)");
    // Must come before the start, which relies on the local state prepared here. It takes effect
    // at the call itself, even before the returned task is awaited.
    handler.Value()->DebugPrepareForceStart();
    return handler.Value()->StartAsyncForceForDebugAsync(token);
}

}
