// Loading: the file, else the server's copy, else a default. A cancelled load gives none of them.
#include "backend/storage/StorageService.h"
#include "backend/core/Errors.h"
#include "backend/storage/StorageAncestorHash.h"
#include "backend/storage/SyncedStorageSerializer.h"
#include "engine/async/DelayClock.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"

namespace Nakama {

// The null test stands first so that IsStorageRecord is not asked about a null type.
static void CheckType(StorageType type) {
    if (!type) throw ArgumentException("Type cannot be null", "type");
    if (!IsStorageRecord(type)) throw ArgumentException("Type must implement ICloudStorageObject", "type");
}

// An entry counts even while its value is null, as the placeholder that LoadSharedAsync sets for
// the time of a load. Use Cached where the record itself is needed.
bool StorageService::IsLoaded(StorageType type) const {
    CheckType(type);
    return objectCache.contains(type);
}

// This is no coroutine, so a bad type throws at the call itself and not through the task.
Task<StorageObjectPtr> StorageService::LoadAsync(StorageType type, CancellationToken token) {
    CheckType(type);
    const Definition definition = GetDefinitionByType(type);
    // A local-only record has no copy on the server, so it may go through AtOnce if the lock can
    // be passed. That way also leaves out the ownership check that LoadOwnedAsync makes first.
    if (definition->localOnly && CanPassLock())
        return AtOnce(
            [this, definition](CancellationToken own) { return LoadSharedAsync(definition, own); }, std::move(token));
    return Write(
        [this, definition](CancellationToken own) { return LoadOwnedAsync(definition, own); }, std::move(token));
}

// Ownership is settled before the cache or a file is looked at. If that step fails, its exception
// ends the load and nothing is read.
Task<StorageObjectPtr> StorageService::LoadOwnedAsync(Definition definition, CancellationToken token) {
    auto owned = EnsureLocalDataOwnedByCurrentUserAsync();
    co_await owned;
    auto loading = LoadSharedAsync(definition, token);
    co_return co_await loading;
}

// The shared part of both ways in. It returns the cached record if there is one, so that callers
// work on one object per type, and otherwise marks the type with a null entry, loads and caches.
Task<StorageObjectPtr> StorageService::LoadSharedAsync(Definition definition, CancellationToken token) {
    if (const StorageObjectPtr shared = Cached(definition->type)) co_return shared;
    objectCache[definition->type] = nullptr;
    try {
        auto loading = LoadAsyncInternalWithResult(definition, token);
        const LoadResult result = co_await loading;
        // An unrecoverable disk error comes back as a result without an object, and here it turns
        // into an exception that carries its message.
        if (!result.object) throw InvalidOperationException(result.errorMessage);
        // The placeholder does not keep a second load out, since Cached gives null for it. If two
        // loads of one type overlap, the first to end caches its record and the second drops its
        // own and returns that one, so both callers hold the same object.
        if (const StorageObjectPtr shared = Cached(definition->type)) co_return shared;  // of work beside this one
        // The placeholder goes before Cache is called, so no null entry is left whatever Cache
        // does with the record.
        objectCache.erase(definition->type);
        Cache(result.object);
        co_return result.object;
    } catch (...) {
        // Only a placeholder is taken away. A record that other work cached during the wait stays.
        if (!Cached(definition->type)) objectCache.erase(definition->type);
        Log().ErrorFormat("Failed to load object {0}: {1}", definition->type->name, MessageOf(Caught()));
        throw;
    }
}

// With tryRemote false this gives the file's record or a default without asking the server.
// LoadBatchAsync uses that, and reads from the status which records to ask for together.
Task<LoadResult> StorageService::LoadAsyncInternalWithResult(
    Definition definition, CancellationToken token, bool tryRemote) {
    const double start = DelayClock::Now();
    const std::string& key = definition->key;
    auto loading = LoadLocalAsync(definition, start, token);
    LoadResult result = co_await loading;
    // After a disk error neither the server nor a default is tried: the file may still hold good
    // data, and the caller gets the error instead.
    if (result.object || result.status == LoadStatus::UnrecoverableLocalError) co_return result;
    // Kept apart because a recovery overwrites the status, while the log and the tracker still
    // need to know whether there was a damaged file or none.
    const bool isCorrupted = result.status == LoadStatus::LocalCorruptedRemoteFailedUsingDefault;

    if (tryRemote && !definition->localOnly && IsSynced()) {
        try {
            auto fetching = GetOwnersClient().GetObjectAsync(key, token);
            const std::optional<SyncedStorageObject> remote = co_await fetching;
            // Null data means that the server has no contents for the key, which leads to the
            // default just as a missing object does. Absorb relies on this test.
            if (remote && !remote->data.IsNull()) {
                auto recovering = RecoverAsync(definition, *remote, token);
                result.object = co_await recovering;
                result.status = isCorrupted ? LoadStatus::LocalCorruptedRecoveredFromRemote : LoadStatus::Success;
                Log().Info("Data for " + key + " recovered from remote storage" +
                           (isCorrupted ? " due to local corruption" : ""));
                trackerRegistry->NotifyReadResult(
                    key, MillisecondsSince(start), LengthInUtf16(remote->data.ToText()), false, true);
                co_return result;
            }
        } catch (...) {
            // A failed request does not fail the load. This handler also takes in a cancellation
            // raised by the fetch, which is why the token is tested again before a default is
            // made.
            Log().Exception(Caught(), "Failed to load remote data for " + key);
        }
    }
    token.ThrowIfCancelled();                   // a re-synchronisation that began meanwhile has hidden the server
    // The status stays as LoadLocalAsync set it, so the caller can tell a default from loaded data
    // although both come with an object.
    result.object = CreateDefault(definition->type);
    Log().Info("No valid data for " + key + ", creating default.");
    trackerRegistry->NotifyReadResult(key, MillisecondsSince(start), 0, !isCorrupted, !isCorrupted);
    co_return result;
}

// Without a record, the status is the one that a default would get.
Task<LoadResult> StorageService::LoadLocalAsync(Definition definition, double start, CancellationToken token) {
    const std::string& key = definition->key;
    LoadResult result{LoadStatus::NoDataUsingDefault};
    try {
        auto reading = ReadFile(definition, token);
        const std::optional<std::string> text = co_await reading;
        // A missing or blank file counts as no data, not as corruption, so the status stays
        // NoDataUsingDefault.
        if (!text || IsBlank(*text)) co_return result;
        // Text that cannot be deserialized throws, and the handler below decides what that means
        // for the load.
        const StorageObjectPtr record = SyncedStorageSerializer::DeserializeText(definition->type, *text);
        // A file is written before its put, so an earlier run may have sent this and never heard the answer.
        if (!definition->localOnly && !StorageAncestorHash::LocalUnchanged(*record))
            NoteSent(*record, StorageAncestorHash::Compute(*record));
        record->OnLoaded();
        Log().Info("Local data for " + key + " loaded successfully");
        trackerRegistry->NotifyReadResult(key, MillisecondsSince(start), LengthInUtf16(*text), false, true);
        // Success is set last. If OnLoaded throws, the result still has no object, and the record
        // is treated like a damaged one.
        result = {LoadStatus::Success, record};
    } catch (...) {
        const std::exception_ptr error = Caught();
        // The two kinds of failure part here. A disk error ends a single load, while other errors
        // mark the local copy as corrupted and let the caller go on to the server or a default.
        if (IsDiskError(error)) {
            Log().Exception(error, "Unrecoverable I/O error loading local data for " + key);
            trackerRegistry->NotifyReadResult(key, MillisecondsSince(start), 0, false, false);
            trackerRegistry->NotifyCriticalError("UnrecoverableLocalError", error, false);
            result = {LoadStatus::UnrecoverableLocalError, nullptr, "Unrecoverable I/O error: " + MessageOf(error)};
        } else {
            Log().Exception(error, "Failed to load local data for " + key + ", will try remote");
            result.status = LoadStatus::LocalCorruptedRemoteFailedUsingDefault;
        }
    }
    co_return result;
}

// The server's copy as a record of this device.
StorageObjectPtr StorageService::Absorb(Definition definition, const SyncedStorageObject& remote) {
    // Callers test the data for null first, as the record is used here without a check.
    const StorageObjectPtr record = SyncedStorageSerializer::Deserialize(definition->type, remote.data);
    // The next put must carry a number above the server's: a copy with sequence 7 becomes a local
    // record with 8.
    record->sequence = remote.sequence + 1;
    record->OnLoaded();
    // The hash is taken after OnLoaded, so what that call alters belongs to the agreed state and
    // does not pass for a change by the player.
    record->ancestorHash = StorageAncestorHash::Compute(*record);
    return record;
}

// The remote copy is taken by value, so it lives in the coroutine's own frame across the wait.
Task<StorageObjectPtr> StorageService::RecoverAsync(
    Definition definition, SyncedStorageObject remote, CancellationToken token) {
    const StorageObjectPtr record = Absorb(definition, remote);
    try {
        auto writing = WriteFile(definition, SyncedStorageSerializer::SerializeForLocal(*record), token);
        co_await writing;
    } catch (...) {
        // The record is good without its file, so a failed write is logged and the load goes on.
        // The data is still on the server for a later load.
        Log().Exception(Caught(), "Failed to write recovered data to local storage for " + definition->key);
    }
    co_return record;
}

// ---- Several at once

Task<StorageObjects> StorageService::LoadsAsync(StorageTypes types, CancellationToken token) {
    if (types.empty()) throw ArgumentException("Types list cannot be empty", "types");
    // A null type is refused here as well, and is named "null" in the message because it has no
    // name to read.
    for (const StorageType type : types)
        if (!IsStorageRecord(type))
            throw ArgumentException(
                "Type " + std::string(type ? type->name : "null") + " must implement IStorageObject", "types");
    const Definitions definitions = GetDefinitionsByType(types);
    return Write(
        [this, definitions](CancellationToken own) { return LoadBatchAsync(definitions, own); }, std::move(token));
}

// Goes through the files one by one, asks the server once for all that had no good file, and
// caches at the end. A type found in the cache costs neither a read nor a request.
Task<StorageObjects> StorageService::LoadBatchAsync(Definitions definitions, CancellationToken token) {
    auto owned = EnsureLocalDataOwnedByCurrentUserAsync();
    co_await owned;
    StorageObjects records;
    Definitions needServer;
    for (const Definition definition : definitions) {
        // The assignment makes an entry for the type even when nothing is cached, so the final
        // loop meets each requested type.
        if ((records[definition->type] = Cached(definition->type))) continue;
        auto loading = LoadAsyncInternalWithResult(definition, token, false);
        const LoadResult local = co_await loading;
        records[definition->type] = local.object;
        // A record may hold a default at this point. With no file, for example, the status is
        // NoDataUsingDefault, so the type is asked for and a recovered record replaces the
        // default.
        if (local.status != LoadStatus::Success && !definition->localOnly) needServer.push_back(definition);
    }
    if (!needServer.empty() && IsSynced()) {
        auto recovering = RecoverBatchAsync(needServer, token);
        const StorageObjects recovered = co_await recovering;
        for (const auto& [type, record] : recovered) records[type] = record;
    }
    // RecoverBatchAsync swallows its errors, a cancellation among them, so it has to be noticed
    // here. Nothing of this batch is cached before this line, and a cancelled batch leaves no
    // defaults behind in the cache.
    token.ThrowIfCancelled();
    for (auto& [type, record] : records) {
        if (const StorageObjectPtr shared = Cached(type)) record = shared;  // of work beside this one
        if (!record) record = CreateDefault(type);
        Cache(record);
    }
    co_return records;
}

// Those that the server has; after a failure, those before it.
Task<StorageObjects> StorageService::RecoverBatchAsync(Definitions definitions, CancellationToken token) {
    StorageObjects recovered;
    try {
        auto fetching = GetOwnersClient().GetObjectsAsync(KeysOf(definitions), token);
        GetObjectsResult answer = co_await fetching;
        for (const Definition definition : definitions) {
            const SyncedStorageObject& remote = answer.objects[definition->key];
            // Nothing on the server: the type stays out of the result, and the caller keeps what
            // it has.
            if (remote.data.IsNull()) continue;
            auto recovering = RecoverAsync(definition, remote, token);
            const StorageObjectPtr record = co_await recovering;
            // Added one at a time, so a failure further on does not lose the records already
            // recovered.
            recovered[definition->type] = record;
        }
    } catch (...) {
        Log().Exception(Caught(), "Failed to batch fetch objects from remote");
    }
    co_return recovered;
}

}
