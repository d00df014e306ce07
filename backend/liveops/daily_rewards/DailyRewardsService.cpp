/*
 * Binds container ids to handlers that share a data record and a journal of pending claims, then
 * routes actions and syncs to those handlers. A bind prunes both records, replaces the handlers
 * and raises onContainersChanged; deleting the caches also drops the handlers. Each replacement
 * raises bindingGeneration, which is how a sync that was waiting for the server learns that its
 * containers are no longer current. Containers must be bound before an action or a sync can reach
 * them.
 */
#include "backend/liveops/daily_rewards/DailyRewardsService.h"

#include "backend/liveops/common/LiveOpsCalls.h"
#include "backend/liveops/daily_rewards/DailyRewardsClients.h"
#include "engine/base/Text.h"
#include <cmath>

namespace Nakama::DailyRewards {

static constexpr const char* noneBoundMessage = "No containers are bound. Call BindContainerIds first.";

static LogCategory& Log() { return DailyRewardsLogger::Service(); }
static Error<DailyRewardError> NotReady(const char* doing) {
    return {DailyRewardError::NotReady,
        Format("Daily Rewards is not ready. Initialize the module and authenticate before {0}.", doing)};
}

// Just the claims record gets a merge function; the data record goes without one.
static LiveOpsCaches::Rules CacheRules() {
    return {.feature = "Daily Rewards",
        .log = &DailyRewardsLogger::Service,
        .records =
            {{StorageTypeOf<DailyRewardDataCache>(), "Failed to load data cache: ", "Data cache flush failed: ",
                 "Data cache flush cancelled; coordinator stops without retrying. Pending writes will be picked up by the next flush request."},
                {StorageTypeOf<PendingDailyRewardClaimsCache>(),
                    "Failed to load pending claims cache: ", "Pending-claims cache flush failed: ",
                    "Pending-claims cache flush cancelled; coordinator stops without retrying. Pending writes will be picked up by the next flush request.",
                    &PendingDailyRewardClaimsCache::Merge}},
        .bindAborted =
            "BindContainerIds aborted: the Daily Rewards caches were deleted mid-bind (account link/switch). The teardown is applied on exit.",
        .bindingsDropped =
            "Storage was invalidated (account link/switch) and the Daily Rewards caches were deleted: dropped all bindings and handlers. Call DailyRewardsModule.InitializeAfterAuthenticationAsync again (or BindContainerIds) to continue with the new owner."};
}

std::shared_ptr<DailyRewardsService> DailyRewardsService::Create(std::shared_ptr<IDailyRewardsClient> client,
    std::shared_ptr<INakamaServer> server, std::shared_ptr<IStorageService> storage) {
    // The object is made first and filled afterwards, because the subscription to onDeleted needs
    // a shared pointer to it, which a constructor cannot supply.
    const auto service = std::make_shared<DailyRewardsService>();
    service->client = NotNull(std::move(client), "client");
    // The server is copied here and moved two lines below; moving it here would leave the service
    // without one.
    service->caches = LiveOpsCaches::Create(CacheRules(), std::move(storage), server);
    service->caches->onDeleted.Add(service, &DailyRewardsService::OnCachesDeleted);
    service->server = std::move(server);
    return service;
}

Task<void> DailyRewardsService::ShutdownAsync() {
    // The order matters. New binds are shut out and the periodic loop is cancelled before either
    // is awaited, so neither can start more work behind this coroutine's back.
    caches->IgnoreBinds();
    DisablePeriodicSync();
    auto step = periodicSyncLoopTask;
    co_await step;
    step = caches->WhenBindsEnded();
    co_await step;
    // Waits until the binds have ended, since a late one would fill the handlers again. The caches
    // go last because the handlers work on their records.
    ReplaceHandlers({});
    step = caches->ShutdownAsync();
    co_await step;
}

// ---- Binding

Task<void> DailyRewardsService::BindContainerIds(const std::vector<std::string>& containerIds) {
    // Drops empty and repeated ids and keeps the order of first appearance: {"a", "", "b", "a"}
    // becomes {"a", "b"}. The order counts, because CurrentData reads the first container.
    std::vector<std::string> ids;
    for (const std::string& id : containerIds)
        if (!id.empty() && !std::ranges::count(ids, id)) ids.push_back(id);
    // This function is no coroutine, so the ids are copied before it returns and the caller's
    // vector may go away. The captured self keeps the service alive for the bind.
    return caches->Bind([self = shared_from_this(), ids] { return self->BindContainerIdsCore(ids); });
}

Task<void> DailyRewardsService::BindContainerIdsCore(std::vector<std::string> ids) {
    // Only lost claims make the bind wait for a flush; pruned data is merely scheduled for one.
    if (PruneCacheToBoundContainers(ids)) {
        Journal().Stored().RequestFlush();      // a full disk doesn't keep the player from the new container
        auto flushing = Journal().Stored().LastFlushTask();
        co_await flushing;
        // The caches can be deleted during the wait. New handlers would then be built on records
        // that are gone.
        if (caches->BindCachesAreGone()) co_return;
    }
    // The handlers are replaced before the event, so a subscriber that asks for the containers
    // gets the new ones.
    ReplaceHandlers(ids);
    Log().InfoFormat("Bound {0} container(s): [{1}]", ids.size(), Join(ids, ", "));
    onContainersChanged();
}

// True when the journal lost entries. An empty binding prunes nothing.
bool DailyRewardsService::PruneCacheToBoundContainers(const std::vector<std::string>& ids) {
    if (ids.empty()) return false;
    // Changes the record in memory; the flush requested below carries it to storage.
    const size_t data = std::erase_if(
        Cache()->dataByContainerId, [&](const auto& entry) { return !std::ranges::count(ids, entry.first); });
    const size_t claims = std::erase_if(
        Journal()->claims, [&](const PendingClaim& claim) { return !std::ranges::count(ids, claim.containerId); });
    if (data) {
        Log().InfoFormat("Cache: pruned {0} stale container(s) no longer bound.", data);
        Cache().Stored().RequestFlush();
    }
    if (claims)
        Log().InfoFormat("PendingClaimsCache: pruned {0} stale pending claim(s) for unbound containers.", claims);
    // Pruned data does not count: with two data entries and no claims removed the result is false.
    // The caller must flush the journal when it is true.
    return claims > 0;
}

void DailyRewardsService::ReplaceHandlers(const std::vector<std::string>& ids) {
    // The map is emptied before the first Shutdown, so code that runs during it finds no container
    // that is about to end.
    for (const auto& [id, handler] : std::exchange(handlers, {})) handler->Shutdown();
    // Captures the server and not the service, so the handlers hold no reference back to their
    // owner.
    const Callback<bool()> isAuthenticated = [server = server] { return server->IsAuthenticated(); };
    for (const std::string& id : ids)
        handlers.Set(
            id, std::make_shared<DailyRewardContainerHandler>(id, client, isAuthenticated, Cache(), Journal()));
    // Rises for an empty list too. A sync that began at generation 3 and finds 4 knows that its
    // handlers were replaced.
    bindingGeneration++;
    // A new binding may raise onInitialized again.
    initializedEventFired = false;
}

void DailyRewardsService::OnCachesDeleted() {
    ReplaceHandlers({});
    onContainersChanged();
}

// Empties the data record but leaves the pending claims and the bound handlers as they are.
Task<void> DailyRewardsService::ApplyEmptyOnlineSnapshotAsync(CancellationToken token) {
    if (caches->IsShutDown()) co_return;
    token.ThrowIfCancelled();
    // This may run before any bind, so the records may still have to be loaded.
    auto step = caches->EnsureCachesLoadedAsync();
    co_await step;
    token.ThrowIfCancelled();                   // else the record may be the next player's
    DisablePeriodicSync();
    // Checked again because a shutdown or a deletion of the caches may have happened during the
    // wait. An empty record needs no write.
    if (caches->IsShutDown() || !Cache() || Cache().Stored().IsGone() || Cache()->dataByContainerId.empty()) co_return;
    Cache()->dataByContainerId.clear();
    step = Cache().Stored().FlushImmediatelyAsync();
    co_await step;
}

// ---- Finding a container

const OrderedMap<DailyRewardHandlerPtr>& DailyRewardsService::Handlers() {
    // Applies a waiting deletion first, which can empty the map. The result refers to the member
    // itself, so a caller that awaits must work on a copy, as SyncAllAsync does.
    caches->ApplyPendingInvalidation();
    return handlers;
}

DailyRewardContainerPtr DailyRewardsService::GetContainer(const std::string& containerId) {
    if (const DailyRewardHandlerPtr* handler = Handlers().Find(containerId)) return *handler;
    throw KeyNotFoundException("Container '" + containerId + "' is not bound. Call BindContainerIds first.");
}

DailyRewardHandlerPtr DailyRewardsService::GetContainerHandler(const std::string& containerId) {
    if (const DailyRewardHandlerPtr* handler = Handlers().Find(containerId)) return *handler;
    throw KeyNotFoundException("Container '" + containerId + "' is not bound.");
}

DailyRewardDataPtr DailyRewardsService::CurrentData() {
    if (Handlers().empty()) throw InvalidOperationException(noneBoundMessage);
    return handlers.front().second->CurrentData();
}

bool DailyRewardsService::IsInitialized() {
    return std::ranges::any_of(Handlers(), [](const auto& entry) { return entry.second->IsInitialized(); });
}

DailyRewardHandlerPtr DailyRewardsService::InferContainerForTrack(const std::string& trackId) {
    std::vector<std::string> ids;
    // Reads the map directly, which relies on the IsReady call in ClaimAsync having applied a
    // waiting deletion. Containers without data are passed over, so a track is found only where
    // data has arrived.
    for (const auto& [id, handler] : handlers)
        if (handler->CurrentData() && handler->CurrentData()->FindTrack(trackId)) ids.push_back(id);
    if (ids.empty()) throw InvalidOperationException("Track '" + trackId + "' not found in any synced container.");
    if (ids.size() > 1) throw AmbiguousContainerException(trackId, ids);
    return *handlers.Find(ids[0]);
}

DailyRewardHandlerPtr DailyRewardsService::ResolveContainer(const std::string& containerId) {
    // An explicit id always decides. Without one, a single bound container is taken; with "a" and
    // "b" bound, an empty id throws because the choice would be a guess.
    if (!containerId.empty()) return GetContainerHandler(containerId);
    if (handlers.empty()) throw InvalidOperationException(noneBoundMessage);
    if (handlers.size() == 1) return handlers.front().second;
    throw InvalidOperationException(
        "containerId is required when multiple containers are bound: [" + Join(handlers.Keys(), ", ") +
        "]. Use GetContainer(\"id\").ClaimAllPendingRewardsAsync() / ForfeitAsync() / ResurrectAsync() instead.");
}

// ---- Actions

bool DailyRewardsService::IsReady() {
    // Applied even when the answer is no, so callers may read the handlers directly until their
    // next await.
    caches->ApplyPendingInvalidation();
    return server->IsAuthenticated() && client->IsReady();
}

Task<Outcome<DailyRewardClaimResult>> DailyRewardsService::ClaimAsync(
    std::string trackId, int stepNum, CancellationToken token) {
    // Not being ready is returned as an error, whereas an unknown or ambiguous track throws inside
    // the coroutine and fails the task.
    if (!IsReady()) co_return NotReady("claiming");
    auto claiming = InferContainerForTrack(trackId)->ClaimAsync(trackId, stepNum, token);
    co_return co_await claiming;
}

Task<Outcome<DailyRewardClaimAllPendingRewardsResult>> DailyRewardsService::ClaimAllPendingRewardsAsync(
    std::string containerId, CancellationToken token) {
    if (!IsReady()) co_return NotReady("claiming");
    auto claiming = ResolveContainer(containerId)->ClaimAllPendingRewardsAsync(token);
    co_return co_await claiming;
}

Task<Outcome<DailyRewardForfeitResult>> DailyRewardsService::ForfeitAsync(
    std::string containerId, CancellationToken token) {
    if (!IsReady()) co_return NotReady("forfeiting");
    auto forfeiting = ResolveContainer(containerId)->ForfeitAsync(token);
    co_return co_await forfeiting;
}

Task<Outcome<DailyRewardResurrectResult>> DailyRewardsService::ResurrectAsync(
    std::string containerId, CancellationToken token) {
    if (!IsReady()) co_return NotReady("resurrecting");
    auto resurrecting = ResolveContainer(containerId)->ResurrectAsync(token);
    co_return co_await resurrecting;
}

// ---- Syncs

bool DailyRewardsService::WereBindingsDropped(int generation) {
    // A deletion that is still waiting has not raised the generation yet, so it is applied before
    // the comparison.
    caches->ApplyPendingInvalidation();
    if (bindingGeneration == generation) return false;
    Log().Warn(DroppedBindingSnapshotMessage);
    return true;
}

Task<Outcome<bool>> DailyRewardsService::SyncAllAsync(CancellationToken token) {
    if (!IsReady()) co_return NotReady("syncing");
    // Having nothing bound counts as success, but neither event is raised.
    if (handlers.empty()) {
        Log().Warn("SyncAllAsync called with no containers bound. Call BindContainerIds first.");
        co_return true;
    }
    const int generation = bindingGeneration;
    // A bind during an await replaces the member map. The copy keeps the loop's iterators valid
    // and its handlers alive.
    const OrderedMap<DailyRewardHandlerPtr> bound = handlers;
    for (const auto& [id, handler] : bound) {
        // The containers sync one after another. The first error ends the run, and those already
        // synced keep their new data.
        auto syncing = handler->SyncAsync(token);
        const Outcome<DailyRewardDataPtr> synced = co_await syncing;
        if (synced.IsFailure()) co_return synced.Error();
        // Checked after each answer: if three containers are bound and a new bind arrives during
        // the second sync, the third is not asked and no event is raised.
        if (WereBindingsDropped(generation)) co_return false;
    }
    // The flag is set only once some container has data, so a binding that is still without any
    // can raise the event after a later sync.
    if (IsInitialized() && !std::exchange(initializedEventFired, true)) onInitialized();
    onAllSynced();
    co_return true;
}

void DailyRewardsService::EnablePeriodicSync(float intervalSeconds) {
    // Written as a negation so that NaN is refused as well.
    if (!(intervalSeconds > 0)) throw ArgumentOutOfRangeException("intervalSeconds", "Interval must be positive.");
    DisablePeriodicSync();
    // Rounds down to whole milliseconds, at least 1: 2.5 seconds gives 2500, and 0.0004 gives 0
    // and is raised to 1. The upper bound also catches infinity.
    const double milliseconds = std::clamp<double>(std::floor(intervalSeconds * 1000.0), 1, INT_MAX);
    // The new loop receives the old one's task and waits for it, so two loops never sync at the
    // same time.
    periodicSyncLoopTask =
        RunPeriodicSyncLoopAsync(periodicSyncLoopTask, milliseconds / 1000, periodicSync.emplace().Token());
}

void DailyRewardsService::DisablePeriodicSync() {
    // The member is cleared before the cancel, so IsPeriodicSyncActive is already false for code
    // that the cancel runs. This does not wait for the loop to end.
    if (const auto source = std::exchange(periodicSync, std::nullopt)) source->Cancel();
}

Task<void> DailyRewardsService::RunPeriodicSyncLoopAsync(Task<void> previous, double seconds, CancellationToken token) {
    // Needs no handler for errors, because the loop catches those of its rounds.
    co_await previous;
    while (!token.IsCancelled()) {
        try {
            auto pause = Delay(seconds, token);
            co_await pause;
            token.ThrowIfCancelled();
            auto syncing = SyncAllAsync(token);
            const Outcome<bool> synced = co_await syncing;
            // A Cancelled error stays silent only if this loop's own token was cancelled; one with
            // another cause is logged.
            if (synced.IsSuccess()) {
                if (!synced.Value()) Log().WarnFormat("Periodic sync: {0}", DroppedBindingSnapshotMessage);
            } else if (synced.Error().Code() != DailyRewardError::Cancelled || !token.IsCancelled())
                Log().WarnFormat(
                    "Periodic sync failed ({0}): {1}", EnumName(synced.Error().Code()), synced.Error().Message());
        } catch (...) {
            // Caught inside the loop, so a failed round costs one interval and not the periodic
            // sync.
            if (!IsCancelledBy(std::current_exception(), token))
                Log().Warn("Periodic sync failed: " + MessageOf(std::current_exception()));
        }
    }
}

// ---- Days

bool IDailyRewardsService::IsNewDay(const std::optional<CycleTiming>& currentCycleTiming, int cycleDurationSecs,
    int elapsedSecondsSinceTimingCaptured) {
    // An elapsed time below one second, including a negative one from a clock set back, never
    // starts a new day.
    if (cycleDurationSecs < 1 || elapsedSecondsSinceTimingCaptured < 1 || !currentCycleTiming) return false;
    // Negative while the cycle still runs: -3600 means a new day after 3600 seconds. Otherwise the
    // time to the next boundary counts: with a cycle of 86400 and a value of 90000, the remainder
    // is 3600 and the new day comes after 82800 seconds. A value of 0 asks for a full cycle.
    const int64_t sinceEnd = currentCycleTiming->endDeltaSeconds;
    return elapsedSecondsSinceTimingCaptured >=
           (sinceEnd < 0 ? -sinceEnd : cycleDurationSecs - sinceEnd % cycleDurationSecs);
}

bool IDailyRewardsService::IsNewDay(const std::optional<CycleTiming>& currentCycleTiming, int cycleDurationSecs,
    DateTime timingCapturedAtUtc, DateTime nowUtc) {
    // The division drops fractions, so 1.9 seconds count as 1. The clamp keeps a very long gap
    // within int.
    return IsNewDay(currentCycleTiming, cycleDurationSecs,
        ClampToInt((nowUtc - timingCapturedAtUtc).Ticks() / TimeSpan::TicksPerSecond));
}

}
