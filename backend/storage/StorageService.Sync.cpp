// Synchronising: ask for the master lock, take over what the server has, and confirm with what this device has.
#include "backend/storage/StorageService.h"
#include "backend/core/Errors.h"
#include "backend/core/NakamaApi.h"
#include "backend/storage/StorageAncestorHash.h"
#include "backend/storage/SyncedStorageSerializer.h"
#include "engine/base/EnumName.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "sdk/util/BackOff.h"

namespace Nakama {

// Bounds for the wait computed in RunSyncProtocolAsync. The lower one keeps a deadline that has
// already passed from turning the loop into a stream of calls; the upper one has the server asked
// again after a minute at the latest.
static constexpr int64_t minSyncDeadlineMs = 1000, maxSyncDeadlineMs = 60000;   // one wait for another device's lock

// Not a coroutine, so the checks throw straight at the caller and not through the task. They come
// before the lock is recreated: a refused call leaves a storage that was shut down without a lock.
Task<void> StorageService::SynchronizeAsync(CancellationToken token) {
    if (IsSynced()) {
        Log().Warn("Already initialized.");
        return Task<void>::FromResult();
    }
    GetClient();
    ThrowIfNotAuthenticated("synchronize");
    RecreateRwLockIfShutDown();
    return SynchronizeCoreAsync(std::move(token));
}

Task<void> StorageService::SynchronizeCoreAsync(CancellationToken token) {
    // Kept to compare with rwLock after the wait. DetachRwLock takes the lock away and a later
    // call makes another, so a different pointer means that this attempt's result no longer
    // counts.
    const Executor executor = rwLock;
    const std::string userId = apiService->UserId();
    // Marks the conflict notifications this attempt collects, so that it can drop or deliver its
    // own and leave those of another attempt alone.
    const int64_t attemptId = ++lastSyncAttemptId;
    try {
        auto synchronizing =
            Write([this, attemptId](CancellationToken own) { return SynchronizeLockedAsync(attemptId, own); }, token);
        co_await synchronizing;
        // Stored only once the protocol has succeeded. InvalidatePreviousUserInternalAsync
        // compares it with the signed-in user to decide on a wipe, so it has to be the user read
        // at the start, not whoever is signed in by now.
        Preferences::SetText(userIdKey, userId);
        SaveOrLog();                            // on a full disk the owner's marker still tells whose files they are
    } catch (...) {
        DropConflictNotificationsOfAttempt(attemptId);
        // A cancellation isn't a failed sync: the waiters go on waiting for a later attempt and
        // nobody is told of a failure. The exception still reaches the caller.
        if (!GrpcCallCancellation::IsCancellation(std::current_exception())) {
            ReleaseSyncWaiters(SyncWaitResult::Failed);
            onSyncFailed(std::current_exception());
        }
        throw;
    }
    if (rwLock != executor) {
        Log().Warn(
            "SynchronizeAsync completed against a superseded executor; concurrent ShutdownAsync/ReSynchronizeAsync took precedence. Skipping flip and subscriber invocation. Dropping pending conflict-resolution notifications.");
        DropConflictNotificationsOfAttempt(attemptId);
        co_return;
    }
    // The order matters: the latch is set before waiters and subscribers run, so that they meet a
    // synced storage, and this attempt's notifications become deliverable before the drain below
    // looks for them.
    onSynced.isLatched = true;
    MarkConflictNotificationsDeliverable(attemptId);
    ReleaseSyncWaiters(SyncWaitResult::Synced);
    onSynced();
    auto drained = TryDrainConflictNotificationsAsync();
    co_await drained;
    Log().Info("Initialization complete.");
}

// The body of the writer. Whose files they are is settled first, since the protocol reads and
// sends them; GetOwnersClient relies on the user id verified here.
Task<void> StorageService::SynchronizeLockedAsync(int64_t syncAttemptId, CancellationToken token) {
    auto owned = InvalidatePreviousUserInternalAsync();
    co_await owned;
    auto synchronizing = SynchronizeInternalAsync(syncAttemptId, token);
    co_await synchronizing;
}

Task<void> StorageService::ReSynchronizeAsync() {
    ThrowIfNotSynced();
    return ReSynchronizeCoreAsync({});
}

// A storage that is already synced isn't left as it is: it gives up its lock and asks the server
// anew. ReSynchronizeAsync differs only in refusing to start from an unsynced state.
Task<void> StorageService::EnsureSyncedAsync(CancellationToken token) {
    return IsSynced() ? ReSynchronizeCoreAsync(std::move(token)) : SynchronizeAsync(std::move(token));
}

Task<void> StorageService::ReSynchronizeCoreAsync(CancellationToken token) {
    token.ThrowIfCancelled();
    // ShutdownAsync raises this count, DetachRwLock doesn't. If it goes from 2 to 3 during the
    // drain, somebody else has shut the storage down, and going on would bring it back to life
    // with a new lock.
    const int shutdownsBefore = shutdownCount;
    // WhenAny on a single task waits for its end, whatever the outcome: a failure in the old work
    // must not stop the new sync.
    auto drained = WhenAny(DetachRwLock());
    co_await drained;
    token.ThrowIfCancelled();
    if (shutdownCount != shutdownsBefore) throw OperationCanceledException("The storage was shut down.");
    auto synchronizing = SynchronizeAsync(token);
    co_await synchronizing;
    Log().Info("Re-initialization complete.");
}

Task<SyncWaitResult> StorageService::WaitUntilSyncedAsync(CancellationToken token) {
    token.ThrowIfCancelled();
    if (disposed) throw OperationCanceledException("The storage was disposed.");
    if (IsSynced()) co_return SyncWaitResult::Synced;
    // Waiters that were cancelled through their own token stay in the list until here; without
    // this, repeated cancelled waits would pile up.
    std::erase_if(syncWaiters, [](const auto& waiter) { return waiter.Task().IsCompleted(); });
    // Held by value, because the list can change or be emptied while this call is suspended. The
    // callback below must live as long as the wait, hence the named local.
    const TaskSource<SyncWaitResult> waiter = syncWaiters.emplace_back();
    const CancellationCallback onCancel = token.OnCancel([waiter] { waiter.TrySetCancelled(); });
    auto released = waiter.Task();
    co_return co_await released;
}

// Ends every wait with the given result, or cancels it when there is none, as on a shutdown that
// clears data. The list is emptied before the loop, so a waiter added by woken code belongs to the
// next outcome. Setting a waiter that is already cancelled does nothing.
void StorageService::ReleaseSyncWaiters(std::optional<SyncWaitResult> result) {
    for (const TaskSource<SyncWaitResult>& waiter : std::exchange(syncWaiters, {}))
        result ? waiter.TrySetResult(*result) : waiter.TrySetCancelled();
}

// ---- The protocol, inside the lock of a synchronisation or a flush

Task<void> StorageService::SynchronizeInternalAsync(int64_t syncAttemptId, CancellationToken token) {
    try {
        auto running = RunSyncProtocolAsync(syncAttemptId, token);
        co_await running;
    } catch (...) {
        // Caught rethrows a cancellation, so neither the log nor the tracker takes a cancelled
        // sync for a critical error.
        Log().Exception(Caught(), "Synchronization failed");
        trackerRegistry->NotifyCriticalError("SynchronizationFailed", std::current_exception(), true);
        throw;
    }
}

// Asks until the answer is something other than OtherDeviceSyncing, then takes over the server's
// state by status. A device becoming master resolves full records against its own; otherwise only
// the overrides are applied. An existing master is done at that point, the others still confirm
// with CompleteSynchronizationAsync.
Task<void> StorageService::RunSyncProtocolAsync(int64_t syncAttemptId, CancellationToken token) {
    int waits = 0, waitedMs = 0;
    std::string waitedFor;
    SynchronizeResult answer;
    while (true) {
        auto asking = SynchronizeRpcWithRetryAsync(token);
        answer = co_await asking;
        if (answer.status != SynchronizeStatus::OtherDeviceSyncing) break;
        if (!answer.activeSyncData) throw InvalidOperationException("No active sync data returned from server");
        // Counts finished waits, so a limit of 3 allows three waits and four questions; the fourth
        // busy answer throws.
        if (waits >= settings->maxSyncWaitRetries)
            throw InvalidOperationException(
                Format("Aborting synchronization after {0} OtherDeviceSyncing waits "
                       "(limit {1}); another device held the sync lock too long",
                    waits, settings->maxSyncWaitRetries));
        // The deadline comes in seconds and is widened before the multiplication, so that the
        // milliseconds don't overflow 32 bits.
        const int64_t untilDeadlineMs =
            int64_t(answer.activeSyncData->deadlineUnix) * 1000 - DateTime::UtcNow().UnixMilliseconds();
        // With the deadline 5 s ahead this waits 5000 ms, with one 300 ms in the past 1000 ms,
        // with one 10 minutes ahead 60000 ms. Clamping before the cast also keeps a far deadline
        // within an int.
        const int waitTimeMs = int(std::clamp(untilDeadlineMs, minSyncDeadlineMs, maxSyncDeadlineMs));
        auto delay = Delay(waitTimeMs / 1000.0, token);
        co_await delay;
        waits++;
        waitedMs += waitTimeMs;
        waitedFor = answer.activeSyncData->syncingInstallationId;
    }

    if (answer.status == SynchronizeStatus::DeviceBecomingMaster) {
        auto takingOver =
            ResolveAndApplySyncConflictsAsync(answer.objects, answer.serverOverrides, syncAttemptId, token);
        co_await takingOver;
    } else {
        auto applying = ApplyServerOverridesAsync(answer, syncAttemptId, token);
        co_await applying;
    }
    // Reported after the server's state was applied but before completion, so the wait is counted
    // even when completing fails. The device named is the last one waited for, the totals cover
    // all waits.
    if (waits > 0) trackerRegistry->NotifySyncWaitCompleted(waitedFor, waits, waitedMs);
    if (answer.status == SynchronizeStatus::AlreadyMaster) co_return;
    auto completing = CompleteSynchronizationAsync(answer, token);
    co_await completing;
}

Task<SynchronizeResult> StorageService::SynchronizeRpcWithRetryAsync(CancellationToken token) {
    // Made anew for each question: after a wait for another device the full number of retries is
    // available again.
    BackOff backOff(settings->maxSyncRetries, settings->syncRetryBaseDelayMs, settings->syncRetryMaxDelayMs);
    while (true) {
        std::exception_ptr error;
        try {
            auto asking = GetOwnersClient().SynchronizeAsync(InstallationId(), token);
            co_return co_await asking;
        } catch (...) {
            // The error is carried out of the handler because C++ doesn't allow co_await inside a
            // catch block. Caught lets a cancellation leave the loop at once.
            error = Caught();
        }
        Task<void> delay;
        int delayMs = 0;
        if (!backOff.TryDelay(delay, delayMs, token)) {
            // When not a single retry was granted, the error goes out without this message, which
            // would be misleading.
            if (backOff.RetryCount() >= 1)
                Log().ErrorFormat("Maximum sync retry attempts ({0}) reached, giving up", backOff.MaxRetries());
            std::rethrow_exception(error);
        }
        Log().WarnFormat("Sync RPC failed: {0}. Retrying (attempt {1}/{2}) after {3}ms back-off", MessageOf(error),
            backOff.RetryCount(), backOff.MaxRetries(), delayMs);
        auto waiting = WaitOutRetryAsync(delay, "Sync", settings->syncRetryMaxDelayMs, token);
        co_await waiting;
    }
}

// ---- Overrides of the master

// The master gets them without the records, which it has. Where it has lost one, it takes the server's copy first: an
// override of a default would be acknowledged, and then go with the default when the next flush meets that copy.
Task<void> StorageService::ApplyServerOverridesAsync(
    SynchronizeResult answer, int64_t syncAttemptId, CancellationToken token) {
    ServerOverrides ofLostRecords;
    Definitions lostRecords;
    for (const auto& [key, change] : answer.serverOverrides) {
        const Definition definition = TryGetDefinitionByKey(key);
        // Keys without a registered type and local-only ones skip the check for a lost record and
        // go straight to ProcessServerOverrideAsync.
        if (definition && !definition->localOnly) {
            auto checking = HasLostRecordAsync(definition, answer.metadata[key].sequence, token);
            if (const bool isLost = co_await checking; isLost) {
                ofLostRecords[key] = change;
                lostRecords.push_back(definition);
                // Put off: this override is resolved below together with the server's copy of the
                // record.
                continue;
            }
        }
        auto applying = ProcessServerOverrideAsync({key, std::nullopt, change}, token);
        co_await applying;
    }
    if (lostRecords.empty()) co_return;
    // One request for all lost records. Their overrides are then resolved the way a new master
    // does it, limited to these keys.
    auto fetching = GetOwnersClient().GetObjectsAsync(KeysOf(lostRecords), token);
    const GetObjectsResult copies = co_await fetching;
    auto takingOver = ResolveAndApplySyncConflictsAsync(copies.objects, ofLostRecords, syncAttemptId, token);
    co_await takingOver;
}

// Whether this device's copy is missing, damaged, or was begun anew since the server got its own.
Task<bool> StorageService::HasLostRecordAsync(Definition definition, int64_t serverSequence, CancellationToken token) {
    try {
        auto finding = LocalObjectAsync(definition, token);
        const StorageObjectPtr record = co_await finding;
        // Without a file, something is lost only if the server has ever had a record.
        if (!record) co_return serverSequence > 0;
        // Against server sequence 7, a local 3 is lost, and so is a 7 without an ancestor hash, as
        // it never agreed with the server. An 8, or a 7 with a hash, is kept.
        co_return record->sequence < serverSequence || (record->sequence == serverSequence && !record->ancestorHash);
    } catch (const FormatException&) {
        // Only unreadable content counts as damage. Other errors, such as a failing disk, go to
        // the caller and don't lead to the record being replaced.
        co_return true;
    }
}

// ---- Completing

// A complete sync can't be refused record by record. One whose file is missing or couldn't take the server's copy
// stays out of it, or it might replace that copy.
static bool IsBehindServer(const StorageObject& record, const std::string& key, const SynchronizeResult& answer) {
    // Where the server sent the record itself, only a higher sequence proves that its copy was
    // taken in: against 7, a local 7 stays out and an 8 is sent.
    if (const auto remote = answer.objects.find(key); remote != answer.objects.end())
        return record.sequence <= remote->second.sequence;
    const auto known = answer.metadata.find(key);
    if (known == answer.metadata.end()) return false;
    // Where only the metadata is known, an equal sequence passes too, provided the record is
    // unchanged since the last agreement. A key the server doesn't know has passed above.
    return record.sequence < known->second.sequence ||
           (record.sequence == known->second.sequence && !StorageAncestorHash::LocalUnchanged(record));
}

Task<void> StorageService::CompleteSynchronizationAsync(SynchronizeResult answer, CancellationToken token) {
    std::map<std::string, std::string> overrideTokens;
    for (const auto& [key, change] : answer.serverOverrides) overrideTokens[key] = change.token;

    std::vector<SyncedStorageObject> objects;
    std::vector<std::pair<Definition, StorageObjectPtr>> sent;
    for (const StorageObjectDefinition& definition : typeRegistry) {
        if (definition.localOnly) continue;
        // One try per record: a file that can't be read or parsed is logged and left out, and the
        // others are still sent.
        try {
            auto preparing = PrepareForSyncAsync(&definition, token);
            const StorageObjectPtr record = co_await preparing;
            if (IsBehindServer(*record, definition.key, answer)) continue;
            objects.push_back({definition.key, record->sequence, SyncedStorageSerializer::SerializeForRemote(*record)});
            sent.emplace_back(&definition, record);
            // The record sent was read from the file and is a different object from the shared
            // instance, which therefore needs to be told what is on its way.
            if (const StorageObjectPtr shared = Cached(definition.type))
                NoteSent(*shared, StorageAncestorHash::Compute(*record));
        } catch (...) {
            Log().Exception(Caught(), "Failed to prepare object for sync: " + definition.key);
        }
    }
    auto completing = GetOwnersClient().CompleteSyncAsync(InstallationId(), overrideTokens, objects, token);
    const CompleteSyncResult result = co_await completing;
    // Throws before any agreement is recorded, so after a refusal the ancestor hashes still
    // describe the last state both sides had.
    if (result.status != CompleteSyncStatus::Success)
        throw InvalidOperationException(Format("Complete sync failed with status: {0}", EnumName(result.status)));
    for (const auto& [definition, record] : sent) {
        auto recording = RecordAgreementAsync(definition, record);
        co_await recording;
    }
}

// The record as its file has it.
Task<StorageObjectPtr> StorageService::PrepareForSyncAsync(Definition definition, CancellationToken token) {
    auto reading = ReadFile(definition, token);
    const std::optional<std::string> text = co_await reading;
    // A missing file yields a default with sequence 1. A damaged one throws, and the caller leaves
    // that record out.
    co_return text ? SyncedStorageSerializer::DeserializeText(definition->type, *text)
                   : CreateDefault(definition->type);
}

// What was sent is the ancestor from now on; else the next change would look like a conflict with it.
Task<void> StorageService::RecordAgreementAsync(Definition definition, StorageObjectPtr sent) {
    const std::string hash = StorageAncestorHash::Compute(*sent);
    if (const StorageObjectPtr shared = Cached(definition->type)) NoteAgreed(*shared, hash);
    // Stores the hash and tells in one step whether the file already had it; then there is nothing
    // to write.
    if (std::exchange(sent->ancestorHash, hash) == hash) co_return;
    try {
        // Without the caller's token: the server has accepted the record, so the file should
        // follow even if the caller has lost interest. A failure is only logged, because the sync
        // itself has succeeded.
        auto writing = WriteFile(definition, SyncedStorageSerializer::SerializeForLocal(*sent), CancellationToken());
        co_await writing;
    } catch (...) {
        Log().Exception(std::current_exception(), "Failed to record the agreed state of " + definition->key);
    }
}

}
