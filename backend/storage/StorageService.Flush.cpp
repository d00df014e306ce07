// Saving: each record's file, then one atomic put of those that the server lacks.
#include "backend/core/Errors.h"
#include "backend/core/NakamaApi.h"
#include "backend/storage/FlushOperation.h"
#include "backend/storage/StorageAncestorHash.h"
#include "backend/storage/SyncedStorageSerializer.h"
#include "engine/async/DelayClock.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"

namespace Nakama {

static constexpr int maxSequenceConflictRetries = 16;

void StorageService::ValidateFlushObject(const StorageObject& record) const {
    if (record.IsDeleted())
        throw InvalidOperationException("Cannot flush deleted object: " + std::string(StorageTypeOf(record)->name));
    GetDefinitionByType(StorageTypeOf(record));
}

Task<FlushResult> StorageService::Flush(StorageObjectPtr obj, CancellationToken token) {
    if (!obj) throw ArgumentNullException("obj");
    ValidateFlushObject(*obj);
    return FlushManySingleBatchAsync({obj}, std::move(token));
}

Task<FlushResult> StorageService::FlushMany(Records objects, CancellationToken token) {
    if (objects.empty()) throw ArgumentException("Can not flush an empty array of objects", "objects");
    const bool fits = objects.size() <= MaxFlushBatchSize;
    if (!fits && !settings->enableFlushBatching)
        throw ArgumentException(Format("Can not flush more than {0} objects at once", MaxFlushBatchSize), "objects");
    // All records are checked before any is written, so a bad one in the list leaves the rest
    // untouched.
    for (const StorageObjectPtr& record : objects) {
        if (!record) throw ArgumentException("Cannot flush a null storage object.", "objects");
        ValidateFlushObject(*record);
    }
    return fits ? FlushManySingleBatchAsync(objects, token) : FlushManyInBatchesAsync(objects, token);
}

Task<FlushResult> StorageService::FlushManySingleBatchAsync(
    Records objects, CancellationToken token, DirtyVersions dirtyVersionsAtStart) {
    // Local-only records need neither the server nor, when CanPassLock allows it, a turn in the
    // lock. One record of another kind sends the whole batch through Write.
    const bool staysHere = std::ranges::all_of(objects,
        [this](const StorageObjectPtr& record) { return GetDefinitionByType(StorageTypeOf(*record))->localOnly; });
    if (staysHere && CanPassLock())
        return AtOnce(
            [=, this](CancellationToken own) { return WriteAtOnceAsync(objects, dirtyVersionsAtStart, own); }, token);
    // The user id is read when the flush is requested and compared when it runs, because the
    // account may have changed while it waited. Records of one user could otherwise be saved for
    // another.
    const auto flush = [=, this, userId = apiService->UserId()](CancellationToken own) {
        ThrowIfUserIsNot(userId);
        return FlushInternalWithResult(objects, dirtyVersionsAtStart, own);
    };
    return FlushThenDrainAsync(Write(flush, token));
}

Task<FlushResult> StorageService::FlushManyInBatchesAsync(
    Records objects, CancellationToken token, DirtyVersions dirtyVersionsAtStart) {
    std::optional<FlushResult> merged;
    // Each batch is finished before the next starts. With a maximum of 10, 23 records would go as
    // 10, 10 and 3. Each batch has its own atomic put, so an early one can be saved while a later
    // one fails. An empty list runs no batch and gives Skipped.
    for (auto first = objects.begin(); first != objects.end();) {
        const auto end = first + std::min<ptrdiff_t>(MaxFlushBatchSize, objects.end() - first);
        auto batch = FlushManySingleBatchAsync(Records(std::exchange(first, end), end), token, dirtyVersionsAtStart);
        co_await batch;
        merged = MergeFlushResults(merged, batch.Result());
    }
    co_return merged.value_or(FlushResult{FlushStatus::Skipped});
}

// WhenAny waits for the write without throwing its error, so decisions that became deliverable
// during a failed write are told too. Result() then passes on the outcome, or the error, to the
// caller.
Task<FlushResult> StorageService::FlushThenDrainAsync(Task<FlushResult> writeTask) {
    auto ended = WhenAny(writeTask);
    co_await ended;
    auto drained = TryDrainConflictNotificationsAsync();
    co_await drained;
    co_return writeTask.Result();
}

// Keeps the worse status, and the earlier one on a tie: SuccessAfterSync followed by another
// success stays SuccessAfterSync, while LocalSavedRemoteFailed (3) gives way to SequenceOutOfOrder
// (4). Skipped ranks below success, so one saved batch is enough to count.
FlushResult StorageService::MergeFlushResults(const std::optional<FlushResult>& current, const FlushResult& next) {
    const auto severity = [](FlushStatus status) {
        switch (status) {
            case FlushStatus::Skipped: return -1;
            case FlushStatus::LocalSavedRemoteFailed: return 3;
            case FlushStatus::SequenceOutOfOrder: return 4;
            case FlushStatus::Failed: return 5;
            default: return 0;
        }
    };
    return current && severity(current->status) >= severity(next.status) ? *current : next;
}

// One pass outside the lock, with a BackOff of zeros and no RetryFlush. Marks and metrics are
// handled as in FlushInternalWithResult, but the operation cache and the ownership check are left
// out.
Task<FlushResult> StorageService::WriteAtOnceAsync(
    Records objects, DirtyVersions dirtyVersionsAtStart, CancellationToken token) {
    const double start = DelayClock::Now();
    FlushOperation operation{objects, token, BackOff(0, 0, 0)};
    auto pass = FlushPassAsync(&operation);
    const FlushResult result = co_await pass;
    RecordFlushMetrics(operation, MillisecondsSince(start));
    ClearDirtyForSuccessfulFlush(objects, dirtyVersionsAtStart, result.status);
    co_return result;
}

// ---- Inside the lock

Task<FlushResult> StorageService::FlushInternalWithResult(
    Records objects, DirtyVersions dirtyVersionsAtStart, CancellationToken token) {
    // Its records count as the shared ones meanwhile even without the cache, so that a recovery reaches them.
    struct Scope {
        // Without the object cache, the entries made by SaveForFlushAsync must go again at the
        // end; the destructor sees to it on an exception too.
        explicit Scope(StorageService& storage) : storage(storage) { storage.serializationCache.emplace(); }
        ~Scope() {
            storage.serializationCache.reset();
            if (!storage.objectCacheEnabled) storage.objectCache.clear();
        }
        StorageService& storage;
    } scope(*this);
    const double start = DelayClock::Now();
    FlushOperation operation{
        objects, token, BackOff(settings->maxFlushRetries, settings->retryBaseDelayMs, settings->retryMaxDelayMs)};
    auto owned = EnsureLocalDataOwnedByCurrentUserAsync();
    co_await owned;

    FlushResult result;
    for (int sequenceConflicts = 0;;) {
        auto pass = FlushPassAsync(&operation);
        result = co_await pass;
        // The first pass isn't a retry: it is the 17th sequence conflict that ends the flush here,
        // if RetryFlush hasn't ended it before.
        if (result.status == FlushStatus::SequenceOutOfOrder && ++sequenceConflicts > maxSequenceConflictRetries) {
            Log().ErrorFormat("Aborting flush after {0} sequence conflict retries", maxSequenceConflictRetries);
            break;
        }
        auto retry = RetryFlush(&operation, result);
        if (const bool goesOn = co_await retry; !goesOn) break;
    }
    RecordFlushMetrics(operation, MillisecondsSince(start));
    ClearDirtyForSuccessfulFlush(operation.objects, dirtyVersionsAtStart, result.status);
    co_return result;
}

Task<FlushResult> StorageService::FlushPassAsync(FlushOperation* operation) {
    // Each pass starts with empty lists, while skips, hasSynchronized and backOff live in the
    // operation and last through all its passes. isSynced is read once, so that all records of a
    // pass are treated alike even if the state changes during a save.
    operation->pass = {.start = DelayClock::Now(), .isSynced = IsSynced()};
    for (const StorageObjectPtr& record : operation->objects) {
        auto saving = SaveForFlushAsync(operation, record);
        co_await saving;
    }
    FlushResult result;
    if (operation->pass.sent.empty()) {
        // A re-synchronisation that began meanwhile has hidden the server: "nothing to send" would be a lie.
        if (!operation->pass.isSynced) operation->token.ThrowIfCancelled();
        result.status = operation->pass.wroteLocally ? FlushStatus::SuccessLocalOnly : FlushStatus::Skipped;
        Log().InfoFormat("Nothing pushed, all objects are stale or local only ({0})", EnumName(result.status));
        co_return result;
    }
    // The files are up to date by now, so a failed put becomes a result, not an exception, and the
    // caller can tell that only the server lacks the data.
    try {
        auto putting = PutAsync(operation);
        co_return co_await putting;
    } catch (...) {
        result.exception = Caught();
    }
    std::vector<std::string> keys;
    for (const SyncedStorageObject& object : operation->pass.sent) keys.push_back(object.key);
    const std::string message = "Failed to save to remote storage for keys: " + Join(keys, ", ");
    Log().Exception(result.exception, message);
    NotifyWriteResults(*operation, false);
    result.status = FlushStatus::LocalSavedRemoteFailed;
    result.errorMessage = message + ". Data saved locally.";
    co_return result;
}

Task<void> StorageService::SaveForFlushAsync(FlushOperation* operation, StorageObjectPtr record) {
    const Definition definition = GetDefinitionByType(StorageTypeOf(*record));
    if (record->IsDeleted()) {
        Log().WarnFormat("Cannot flush deleted object {0}. Skipping.", definition->type->name);
        co_return;
    }
    FlushOperation::Pass& pass = operation->pass;
    // The record becomes the shared instance before it is saved, and the earlier entry is put back
    // if serializing or writing throws.
    const StorageObjectPtr before = std::exchange(objectCache[definition->type], record);
    try {
        SyncedStorageObject object{definition->key, record->sequence};
        // OnBeforeSave may change the record, so it has to run before both serializations and
        // before IsUnsent.
        record->OnBeforeSave();
        record->installationId = pass.isSynced ? InstallationId() : "";
        object.data = SyncedStorageSerializer::SerializeForRemote(*record);
        const bool isUnsent = IsUnsent(*record);
        auto saving = SaveLocalAsync(definition, SyncedStorageSerializer::SerializeForLocal(*record), operation->token);
        const SaveSkip skip = co_await saving;

        if (skip == SaveSkip::None) pass.wroteLocally = true;
        else operation->skips.insert(skip);
        // A file that is up to date says nothing about the server's copy.
        const bool isDue = skip == SaveSkip::None || isUnsent || operation->backOff.RetryCount() > 0;
        // isDue has three sources: a file just written, content the server isn't known to have,
        // and a retry, whose earlier pass has usually brought the file up to date already.
        if (definition->localOnly || !pass.isSynced || !isDue) co_return;
        // sent and sentRecords grow together: index i in one belongs to index i in the other, and
        // PutAsync and ConfirmPutAsync rely on it.
        pass.sent.push_back(std::move(object));
        pass.sentRecords.push_back(record);
    } catch (...) {
        RestoreCacheEntry(definition->type, before);
        throw;
    }
}

// After a put without an answer the server may have anything, even when the record is as it was before.
bool StorageService::IsUnsent(const StorageObject& record) const {
    return !record.IsDeleted() && !GetDefinitionByType(StorageTypeOf(record))->localOnly &&
           (!record.unconfirmedHashes.empty() || !StorageAncestorHash::LocalUnchanged(record));
}

// Three checks from cheap to dear: the text kept for this operation, the hash known for the key,
// and the file itself. The file is read only when the hash cache knows nothing of the key; a known
// but different hash means a change, and the file is written without being read.
Task<StorageService::SaveSkip> StorageService::SaveLocalAsync(
    Definition definition, std::string localJson, CancellationToken token) {
    const std::string& key = definition->key;
    const auto skipped = [&](SaveSkip skip, const char* layer) {
        Log().InfoFormat("Skipping save for {0} as object has not changed ({1})", key, layer);
        if (serializationCache) (*serializationCache)[key] = localJson;
        return skip;
    };
    if (serializationCache && (*serializationCache)[key] == localJson)
        co_return skipped(SaveSkip::OperationCache, "operation cache");
    std::string knownHash;
    const bool isFileKnown = jsonHashCache.TryGet(key, knownHash);
    if (knownHash == StorageAncestorHash::ComputeJsonHash(localJson))
        co_return skipped(SaveSkip::HashCache, "hash cache");
    if (!isFileKnown) {
        try {
            auto reading = ReadFile(definition, token);
            const std::optional<std::string> text = co_await reading;
            if (text == localJson) co_return skipped(SaveSkip::DiskCompare, "disk compare");
        } catch (...) {
            Log().Exception(Caught(), "Failed to compare local storage for " + key);
        }
    }
    try {
        auto writing = WriteFile(definition, localJson, token);
        co_await writing;
    } catch (...) {
        const std::exception_ptr error = Caught();
        const std::string message = "Failed to save to local storage for " + key;
        // Logged only when the key is new to unwrittenKeys, while the tracker and the caller hear
        // of each failure.
        if (unwrittenKeys.insert(key).second) Log().Exception(error, message);
        trackerRegistry->NotifyCriticalError("FailedToSaveLocal", error, false);
        throw FailedToSaveLocalError(message + ": " + MessageOf(error), *definition, error);
    }
    co_return SaveSkip::None;
}

Task<FlushResult> StorageService::PutAsync(FlushOperation* operation) {
    const FlushOperation::Pass& pass = operation->pass;
    auto putting = GetOwnersClient().PutObjectsAtomicAsync(InstallationId(), pass.sent, operation->token);
    auto ended = WhenAny(putting);
    co_await ended;
    // An error or cancellation doesn't tell whether the server stored the data, so the hash of
    // what was sent is noted for each record before Result() rethrows.
    if (!putting.IsSucceeded())
        for (size_t i = 0; i < pass.sent.size(); i++)
            NoteSent(*pass.sentRecords[i],
                StorageAncestorHash::Compute(pass.sent[i].data, StorageTypeOf(*pass.sentRecords[i])));

    const PutObjectsAtomicResult& answer = putting.Result();
    FlushResult result;
    if (answer.status == PutObjectStatus::SyncRequired) {
        auto synchronizing = SynchronizeForFlushAsync(operation);
        result = co_await synchronizing;
    } else if (answer.status == PutObjectStatus::SequenceOutOfOrder) {
        result = {FlushStatus::SequenceOutOfOrder, "Sequence out of order for one or more objects in atomic put.",
            nullptr, answer.sequenceMismatches};
        Log().Warn(result.errorMessage);
    } else {
        auto confirming = ConfirmPutAsync(operation);
        co_await confirming;
    }
    co_return result;
}

// A synchronisation doesn't always carry the records up, as when this device turns out to be master already.
Task<FlushResult> StorageService::SynchronizeForFlushAsync(FlushOperation* operation) {
    auto synchronizing = SynchronizeInternalAsync(0, operation->token);
    co_await synchronizing;
    FlushResult result{FlushStatus::SuccessAfterSync};
    if (std::ranges::none_of(operation->objects, [&](const StorageObjectPtr& record) { return IsUnsent(*record); }))
        co_return result;
    // Allowed once per operation. A second request leads here through the nested pass: the
    // exception is caught in that FlushPassAsync and becomes LocalSavedRemoteFailed, which
    // MergeFlushResults prefers to SuccessAfterSync. Without the limit the two methods could call
    // each other endlessly.
    if (std::exchange(operation->hasSynchronized, true))
        throw InvalidOperationException("The server still asks for a synchronization.");
    auto pass = FlushPassAsync(operation);
    const FlushResult again = co_await pass;
    co_return MergeFlushResults(result, again);
}

// The server has them now, so this is no longer cancelled.
Task<void> StorageService::ConfirmPutAsync(FlushOperation* operation) {
    const FlushOperation::Pass& pass = operation->pass;
    for (size_t i = 0; i < pass.sent.size(); i++) {
        StorageObject& record = *pass.sentRecords[i];
        if (record.IsDeleted()) continue;
        const Definition definition = GetDefinitionByType(StorageTypeOf(record));
        try {
            // The hash is made from the text that was sent, not from the record, which may have
            // changed during the put. Sequence and hash are set before serializing, so that the
            // file gets the new state: a record sent at 4 is written with 5.
            record.sequence++;
            NoteAgreed(record, StorageAncestorHash::Compute(pass.sent[i].data, definition->type));
            auto writing =
                WriteFile(definition, SyncedStorageSerializer::SerializeForLocal(record), CancellationToken());
            co_await writing;
        } catch (...) {
            // A failed write is only logged, as the server has accepted the data and the record in
            // memory has the new sequence.
            Log().Exception(
                std::current_exception(), "Failed to update local storage with new sequence for " + definition->key);
        }
    }
    Log().InfoFormat("Saved {0} objects to remote storage atomically.", pass.sent.size());
    NotifyWriteResults(*operation, true);
}

// The time runs from the start of the pass, local saving included, so it is about the same for
// each key and not that key's own share.
void StorageService::NotifyWriteResults(const FlushOperation& operation, bool success) const {
    for (const SyncedStorageObject& object : operation.pass.sent)
        trackerRegistry->NotifyWriteResult(
            object.key, MillisecondsSince(operation.pass.start), LengthInUtf16(object.data.ToText()), success);
}

void StorageService::RecordFlushMetrics(const FlushOperation& operation, int elapsedMs) {
    // A rate below 1 switches the metrics off and keeps the modulo below from dividing by zero.
    if (!settings->enableFlushMetrics || settings->captureRate < 1) return;
    flushTotalMs += elapsedMs;
    for (const SaveSkip skip : operation.skips) skipCounts[skip]++;
    // Every flush that gets here is counted, but only some are logged: with a rate of 10, the
    // 10th, the 20th and so on. The average covers all counted flushes so far, not just the last
    // ten.
    if (++flushCount % settings->captureRate != 0) return;
    Log().InfoFormat("Flush summary: total={0}, avgMs={1:F2}, opCacheSkips={2}, hashSkips={3}, diskSkips={4}",
        flushCount, double(flushTotalMs) / double(flushCount), skipCounts[SaveSkip::OperationCache],
        skipCounts[SaveSkip::HashCache], skipCounts[SaveSkip::DiskCompare]);
}

}
