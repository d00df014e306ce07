/*
 * Offers the signed-in player's quests as one service over several containers. Binding normalizes
 * the ids, trims the cache to them and publishes new handlers; syncing and fetching configs then
 * work across containers, and the remaining calls go to the handler of a single one. The shared
 * base class drives the binding and the sync rounds and calls back into the overrides here for the
 * steps particular to this quest.
 */
#include "backend/liveops/lava_quest/LavaQuestService.h"

namespace Nakama::LavaQuest {

using Service = LavaQuestService;

// The options are named initializers, which C++ requires in the order in which the struct declares
// them.
Service::LavaQuestService(const ContainerParts<LavaQuestFeature>& parts)
    : ContainerService(parts,
          {.heedsEveryWipe = true,
              .bindAborted =
                  "BindContainerIds aborted: the Lava Quest cache was deleted or released mid-bind (account link/switch or shutdown). The teardown is applied on exit.",
              .bindingsDropped =
                  "Storage was invalidated (account link/switch) and the Lava Quest cache was deleted: dropped all bindings and handlers. Call LavaQuestModule.InitializeAfterAuthenticationAsync again (or BindContainerIds) to continue with the new owner.",
              .loadName = "Lava Quest cache load"}) {}

Task<void> Service::ShutdownAsync() {
    LavaQuestLogger::Service().InfoFormat("Shutdown: containers={0}", containers.size());
    return ContainerService::ShutdownAsync();
}

// ---- Binding

Task<void> Service::BindContainerIds(const Ids& containerIds, CancellationToken token) {
    // Logged both raw and normalized, so the log shows when normalizing changed the number of ids.
    // All this happens at the call, before the task is awaited.
    const Ids distinct = NormalizeContainerIds(containerIds);
    LavaQuestRpcTrace::Log(Format("BindContainerIds rawCount={0}", containerIds.size()));
    LavaQuestRpcTrace::Log(
        Format("BindContainerIds normalizedCount={0} ids=[{1}]", distinct.size(), Join(distinct, ", ")));
    return Bind(distinct, std::move(token));
}

void Service::Rebind(const Ids& distinct) {
    // Pruning goes first, so that the new handlers are published over a cache already limited to
    // the bound containers.
    PruneCacheToBoundContainers(distinct);
    PublishNewHandlers(distinct);
}

void Service::PruneCacheToBoundContainers(const Ids& distinct) {
    // KeepOnly with an empty list would erase the whole cache. Binding no containers therefore
    // leaves the player's stored quests alone.
    if (distinct.empty()) return;
    if (const int pruned = Cache()->KeepOnly(distinct))
        LavaQuestLogger::Service().InfoFormat("Cache: pruned {0} stale container(s) no longer bound.", pruned);
    // Requested even when the count is 0, because that covers only quest data and entries may have
    // gone from the other maps.
    Cache().Stored().RequestFlush();
}

// ---- All containers

Task<Service::Outcome<Service::SyncAllResult>> Service::SyncAllAsync(CancellationToken token) {
    LavaQuestRpcTrace::Log(Format("SyncAllAsync boundContainerCount={0}", Containers().size()));
    return SyncRoundAsync(std::move(token));
}

void Service::RaiseSyncAllEventsAfterRound(const SyncAllResult& round, bool isCompleteWithoutFailure) {
    // Initialization is announced after a round even if containers failed; onAllSynced is
    // stricter. If two of three containers reach the server and the third answers from the cache,
    // only the first event can be raised.
    RaiseInitializedOnce();
    if (isCompleteWithoutFailure && round.cachedContainerIds.empty()) onAllSynced();
}

Task<Service::Outcome<Service::Configs>> Service::GetConfigsAsync(
    std::optional<Ids> containerIds, CancellationToken token) {
    if (const auto notReady = TryGetNotReadyError()) return Task<Outcome<Configs>>::FromResult(*notReady);
    // The log tells a missing list from an empty one, but both reach FetchConfigsAsync as an empty
    // list and so ask for the same thing.
    LavaQuestRpcTrace::Log(containerIds ? "GetConfigsAsync containerIds=[" + Join(*containerIds, ", ") + "]"
                                        : "GetConfigsAsync containerIds=null (all)");
    return FetchConfigsAsync(containerIds.value_or(Ids()), std::move(token));
}

// ---- One container

Task<Service::Outcome<LavaQuestStartResult>> Service::StartAsync(
    const std::string& containerId, CancellationToken token) {
    // Readiness is checked before the handler is looked up, and a failure comes back as a finished
    // task. As this is no coroutine, an exception from the lookup would leave at the call and not
    // through the task.
    if (const auto notReady = TryGetNotReadyError()) return Task<Outcome<LavaQuestStartResult>>::FromResult(*notReady);
    return ResolveContainerHandler(containerId)->StartAsync(std::move(token));
}
// This and the calls below answer at once, without a task. Their results have a status but no
// error code, so there is no readiness check here as in StartAsync.
LavaQuestLevelWinResult Service::LevelWin(const std::string& containerId) {
    return ResolveContainerHandler(containerId)->LevelWin();
}
LavaQuestLevelWinResult Service::ProgressTo(int targetStepNum, const std::string& containerId) {
    return ResolveContainerHandler(containerId)->ProgressTo(targetStepNum);
}
LavaQuestLevelLoseResult Service::LevelLose(const std::string& containerId) {
    return ResolveContainerHandler(containerId)->LevelLose();
}
LavaQuestResurrectResult Service::Resurrect(const std::string& containerId) {
    return ResolveContainerHandler(containerId)->Resurrect();
}
LavaQuestClaimResult Service::Claim(const std::string& containerId) {
    return ResolveContainerHandler(containerId)->Claim();
}

}
