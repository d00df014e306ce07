// Marks on records that wait for a flush. Each mark counts a version, so that one made during a flush outlives it.
#include "backend/storage/StorageService.h"
#include "backend/core/Errors.h"
#include "engine/base/TypeTable.h"

namespace Nakama {

void StorageService::ThrowIfCannotMarkDirty(StorageType type) const {
    AcquireRwLock();
    GetDefinitionByType(type);
    if (!objectCacheEnabled)
        throw InvalidOperationException(
            "Dirty tracking requires object cache to be enabled (EnableObjectCache = true).");
    if (IsInvalidating())
        throw InvalidOperationException(
            "Storage is being invalidated (ownership wipe in progress). Drop stale IStorageObject references and reload after OnStorageInvalidated before marking objects dirty.");
}

void StorageService::MarkDirty(StorageType type) {
    ThrowIfCannotMarkDirty(type);
    dirtyTypes[type]++;
}

void StorageService::MarkDirty(const StorageObjectPtr& obj) {
    if (!obj) throw ArgumentNullException("obj");
    AcquireRwLock();
    const StorageType type = StorageTypeOf(*obj);
    if (obj->IsDeleted())
        throw InvalidOperationException("Cannot mark deleted object as dirty: " + std::string(type->name));
    ThrowIfCannotMarkDirty(type);
    // FlushDirty takes its records from the cache, so a change in another instance would be marked
    // but not written. Without a cached instance there is nothing to differ from, and the object
    // is accepted.
    if (const StorageObjectPtr shared = Cached(type); shared && shared != obj)
        throw InvalidOperationException(
            "Cannot mark object as dirty: supplied instance is not the cached instance for type " +
            std::string(type->name));
    dirtyTypes[type]++;
}

bool StorageService::IsDirty(StorageType type) const {
    if (!type) throw ArgumentNullException("type");
    return dirtyTypes.contains(type);
}

void StorageService::ClearDirtyForSuccessfulFlush(
    const Records& objects, const DirtyVersions& versionsAtStart, FlushStatus status) {
    // After these two the server still lacks the records, so the marks stay for the next flush.
    if (status == FlushStatus::LocalSavedRemoteFailed || status == FlushStatus::SequenceOutOfOrder) return;
    for (const StorageObjectPtr& record : objects) {
        const auto mark = dirtyTypes.find(StorageTypeOf(*record));
        if (record->IsDeleted() || mark == dirtyTypes.end()) continue;
        const auto atStart = versionsAtStart.find(mark->first);
        // A mark counted 3 at the start and 3 now is removed; at 4 it was renewed during the flush
        // and stays. Where versionsAtStart has no entry for the type, the mark goes whatever its
        // count.
        if (atStart == versionsAtStart.end() || atStart->second == mark->second) dirtyTypes.erase(mark);
    }
}

Task<FlushResult> StorageService::FlushDirty(CancellationToken token) {
    AcquireRwLock();
    // A copy, for two reasons: dirtyTypes may change during the awaits and is changed by the erase
    // below, and the batches need the counts from before the flush to compare the marks with.
    const DirtyVersions versions = dirtyTypes;
    Records records;
    for (const auto& [type, version] : versions) {
        StorageObjectPtr record = Cached(type);
        if (!record && objectCache.contains(type)) {
            auto loading = LoadAsync(type, token);
            record = co_await loading;
        }
        if (record && !record->IsDeleted()) {
            records.push_back(record);
            continue;
        }
        // Nothing can be saved for this type, so its mark goes too, or each later flush would
        // stumble over it.
        dirtyTypes.erase(type);
        Log().WarnFormat("Skipping dirty flush for {0}: {1}", type->name,
            record ? "cached instance is deleted." : "type is not present in the object cache.");
    }
    std::ranges::sort(records, {}, [](const StorageObjectPtr& record) { return StorageTypeOf(*record)->name; });
    // An empty list goes this way as well, because FlushManyInBatchesAsync answers it with Skipped
    // while the loop below would leave merged without a value.
    if (settings->enableFlushBatching || records.empty()) {
        auto flushing = FlushManyInBatchesAsync(records, token, versions);
        co_return co_await flushing;
    }
    std::optional<FlushResult> merged;
    for (const StorageObjectPtr& record : records) {
        auto flushing = Flush(record, token);
        co_await flushing;
        merged = MergeFlushResults(merged, flushing.Result());
    }
    co_return *merged;
}

// A chain has two passes at most: who comes during the first shares the second, who comes during that gets a new chain.
Task<FlushResult> StorageService::FlushDirtyNow() {
    AcquireRwLock();
    if (!flushNowChain) {
        const TaskSource<FlushResult> chain = flushNowChain.emplace();
        const FlowScope detached;
        RunFlushDirtyNowChainAsync(chain).Forget("FlushDirtyNow chain faulted unexpectedly.");
        return chain.Task();
    }
    if (!flushNowInTrailingPass) {
        // The first pass may have gone past this caller's change already, so it asks for a second
        // one, and the shared task completes only after that.
        flushNowRearm = true;
        return flushNowChain->Task();
    }
    if (!flushNowNext) flushNowNext.emplace();
    return flushNowNext->Task();
}

// Take passes A, B and C in a row: a call during A sets flushNowRearm, so B follows and answers
// both callers; a call during B gets flushNowNext, which becomes the chain that C serves. Each
// chain is given the result of its last pass alone.
Task<void> StorageService::RunFlushDirtyNowChainAsync(TaskSource<FlushResult> chain) {
    while (true) {
        FlushResult result;
        try {
            auto flushing = FlushDirty();
            result = co_await flushing;
        } catch (...) {
            // A failure becomes a result, so that those who wait get an answer and a requested
            // second pass still runs.
            result = {FlushStatus::Failed, MessageOf(std::current_exception()), std::current_exception()};
            Log().Exception(
                result.exception, "FlushDirtyNow failed (non-fatal); dirty flags kept for the next checkpoint.");
        }
        flushNowInTrailingPass = std::exchange(flushNowRearm, false);
        if (flushNowInTrailingPass) continue;
        chain.TrySetResult(result);
        flushNowChain = std::exchange(flushNowNext, std::nullopt);
        if (!flushNowChain) co_return;
        chain = *flushNowChain;
    }
}

}
