// The two stored records: what a bind takes out of them, and the paid unlocks that the game has to make good.
#include "backend/liveops/battle_pass/BattlePassService.h"
#include "engine/base/Text.h"

namespace Nakama::BattlePass {

static LogCategory& Log() { return BattlePassLogger::Service(); }

LiveOpsCaches::Rules BattlePassService::CacheRules() {
    constexpr const char* cancelled =
        "Cache flush cancelled; coordinator stops without retrying. Pending writes will be picked up by the next RequestCacheFlush call.";
    // Each record brings its own Merge because the two join differently: by season for the cache,
    // in the order of payments for the journal.
    return {.feature = "Battle Pass",
        .log = &BattlePassLogger::Service,
        .records = {{StorageTypeOf<BattlePassDataCache>(),
                        "Failed to load data cache: ", "Cache flush failed: ", cancelled, &BattlePassDataCache::Merge},
            {StorageTypeOf<BattlePassPendingUnlockCache>(), "Failed to load pending unlock cache: ",
                "Pending unlock cache flush failed: ", cancelled, &BattlePassPendingUnlockCache::Merge}},
        .heedsEveryWipe = true,
        .bindAborted =
            "BindContainerIds aborted: the Battle Pass caches were deleted or released mid-bind (account link/switch or shutdown). The teardown is applied on exit.",
        .bindingsDropped =
            "Storage was invalidated (account link/switch) and the Battle Pass caches were deleted: dropped all bindings and handlers. Call BattlePassModule.InitializeAfterAuthenticationAsync again (or BindContainerIds + SetActiveContainerId) to continue with the new owner."};
}

Task<void> BattlePassService::LastFlushTask() const {
    // Speaks for the data cache alone; flushes of the journal don't show here. Without a cache the
    // task is already finished.
    return Cache() ? Cache().Stored().LastFlushTask() : Task<void>::FromResult();
}

// An empty binding prunes nothing: only the server's word that there is no instance empties the cache.
void BattlePassService::PruneCacheToBoundContainers(const Binding& binding) {
    if (binding.bindable.empty()) return;
    const Cached<BattlePassDataCache> cache = Cache();
    // The kept ids include containers that came with a blank instance id and stay unbound for now,
    // so their data survives. With c1 bound, c2 blank and c3 no longer named, only c3 goes.
    const auto isStale = [&](const std::string& containerId) { return !binding.kept.contains(containerId); };
    // Goes before the count below is taken, so that rolled-over containers aren't reported as
    // stale.
    const bool hasNewInstance = InvalidateRolledOverContainers(binding.bindable);
    const size_t before = cache->dataByContainerId.size();
    // DropSnapshots leaves instance ids alone, so those of stale containers are erased beside it.
    // Both numbers count towards the flush.
    const size_t dropped = cache->DropSnapshots(isStale) + std::erase_if(cache->instanceIdByContainerId,
                                                               [&](const auto& entry) { return isStale(entry.first); });
    if (const size_t stale = before - cache->dataByContainerId.size())
        Log().InfoFormat("Cache: pruned {0} stale container(s) no longer bound.", stale);
    if (hasNewInstance || dropped) cache.Stored().RequestFlush();
}

// True when an instance id was recorded.
bool BattlePassService::InvalidateRolledOverContainers(const BattlePassContainerMappings& mappings) {
    bool hasChanged = false;
    for (const BattlePassContainerMapping& mapping : mappings) {
        // The exchange stores the new id and gives the old one, which is empty for a container
        // seen for the first time. The new id must have a value, as it does once the mappings are
        // normalized.
        const std::string recorded =
            std::exchange(Cache()->instanceIdByContainerId[mapping.containerId], *mapping.instanceId);
        if (recorded == mapping.instanceId) continue;
        hasChanged = true;
        // A first id replaces no season, so the snapshot may stay, but the id itself still has to
        // be flushed.
        if (IsBlank(recorded)) continue;
        Cache()->DropSnapshots([&](const std::string& containerId) { return containerId == mapping.containerId; });
        Log().Info("Cache: container '" + mapping.containerId + "' rolled over from instance '" + recorded + "' to '" +
                   *mapping.instanceId + "'; dropped stale snapshot.");
    }
    return hasChanged;
}

Task<void> BattlePassService::ApplyEmptyOnlineSnapshotAsync(CancellationToken token) {
    token.ThrowIfCancelled();
    auto step = caches->EnsureCachesLoadedAsync();
    co_await step;
    token.ThrowIfCancelled();                   // else the record may be the next player's
    activeContainerId.clear();
    // The instance ids stay recorded, so a later bind with the same id isn't taken for a new
    // season. If nothing was dropped, there is nothing to store.
    if (!Cache() || !Cache()->DropSnapshots([](const std::string&) { return true; })) co_return;
    step = Cache().Stored().FlushImmediatelyAsync();
    co_await step;
}

// ---- Paid unlocks that can't be delivered

std::vector<BattlePassDiscardedUnlock> BattlePassService::QuarantinePendingUnlocksNotBound(const Ids& bound) {
    // The bind passes its kept ids, so a payment for a container whose instance id came blank
    // stays pending. Only memory changes here; the bind flushes the journal before it tells the
    // game.
    const auto moved =
        Journal()->Quarantine([&](const PendingTrackUnlock& entry) { return !bound.contains(entry.containerId); });
    for (const BattlePassDiscardedUnlock& lost : moved)
        Log().Error(
            "Container '" + lost.containerId + "' is no longer bound: paid track unlock '" + lost.trackId +
            "' (instance '" + lost.instanceId +
            "') can never be replayed. The player was charged but never received the track; recover it via IBattlePassService.GetDiscardedPaidUnlocksAsync / OnPendingUnlockDiscarded.");
    return moved;
}

Task<Cached<BattlePassPendingUnlockCache>> BattlePassService::LoadJournalAsync() {
    auto step = caches->EnsureCachesLoadedAsync();
    co_await step;
    const Cached<BattlePassPendingUnlockCache> journal = Journal();
    // Throwing keeps callers from taking a missing journal for an empty list of lost payments.
    if (!journal) throw ObjectDisposedException("The Battle Pass service has shut down.");
    step = journal.Stored().CatchUpAsync();
    co_await step;
    co_return journal;
}

Task<std::vector<BattlePassDiscardedUnlock>> BattlePassService::GetDiscardedPaidUnlocksAsync() {
    auto loading = LoadJournalAsync();
    const Cached<BattlePassPendingUnlockCache> journal = co_await loading;
    // The caller gets a copy, so changing it acknowledges nothing.
    co_return journal->discarded;
}

Task<void> BattlePassService::AcknowledgeDiscardedPaidUnlockAsync(BattlePassDiscardedUnlock discarded) {
    auto loading = LoadJournalAsync();
    const Cached<BattlePassPendingUnlockCache> journal = co_await loading;
    // No await stands between the search and the erase, so the iterator stays valid. A call
    // removes one entry, so equal ones need a call each, and a call for one already gone only
    // warns.
    const auto found = std::ranges::find(journal->discarded, discarded);
    if (found == journal->discarded.end()) {
        Log().WarnFormat("AcknowledgeDiscardedPaidUnlockAsync: no discarded entry matches {0}; nothing to acknowledge.",
            discarded.ToString());
        co_return;
    }
    journal->discarded.erase(found);
    // Success is logged only after the flush has come back without an exception.
    auto flushing = journal.Stored().FlushImmediatelyAsync();
    co_await flushing;
    Log().InfoFormat("Acknowledged discarded paid unlock: {0}.", discarded.ToString());
}

}
