// The server's state for one key into its file and its shared instance. After taking a copy of sequence N a record
// has N + 1, and an override adds one more.
#include "backend/storage/StorageService.h"
#include "backend/storage/StorageAncestorHash.h"
#include "backend/storage/SyncedStorageSerializer.h"
#include "engine/base/Text.h"

namespace Nakama {

using Serializer = SyncedStorageSerializer;

static StorageObjectPtr TryParseLocalSnapshot(const std::string& localJson, StorageType type) {
    try {
        return IsBlank(localJson) ? nullptr : Serializer::DeserializeText(type, localJson);
    } catch (const FormatException&) {
        return nullptr;
    }
}

// With local JSON that is corrupt, the server's data alone; none when those are.
static StorageObjectPtr TryDeserializeAndMergeResilient(const StorageObjectDefinition& definition,
    const std::string& localJson, const JsonValue& remoteData, const char* contextLabel) {
    const LogCategory& log = CloudStorageLogger::Service();
    try {
        return Serializer::DeserializeAndMerge(definition.type, localJson, remoteData);
    } catch (const FormatException& error) {
        log.WarnFormat(
            "Failed to merge {0} for {1} with potentially corrupted local data. Retrying with {0} only. Error: {2}",
            contextLabel, definition.key, error.Message());
    }
    try {
        return Serializer::DeserializeAndMerge(definition.type, "", remoteData);
    } catch (const FormatException& error) {
        log.WarnFormat("{0} for {1} is corrupted and cannot be deserialized. Preserving local data. Error: {2}",
            contextLabel, definition.key, error.Message());
    }
    return nullptr;
}

// Until a synchronisation completes, each one brings the override again. Counted each time, this copy would in the end
// pass for newer than that of another device which got it, and the next one, meanwhile.
static StorageObjectPtr TryMergeOverride(
    const StorageObjectDefinition& definition, const std::string& localJson, const OverrideObject& change) {
    const StorageObjectPtr merged =
        TryDeserializeAndMergeResilient(definition, localJson, change.data, "server override");
    const bool isCounted = merged && change.recordSequence > 0 && merged->sequence >= change.recordSequence + 2;
    if (merged) merged->sequence += isCounted ? 0 : 1;
    else CloudStorageLogger::Service().Warn("Could not deserialize server override for key " + definition.key);
    return merged;
}

// Where the local copy had changes of its own, what the merge gave isn't what the server holds.
static std::optional<std::string> ComputeAncestorHashAfterServerApply(const StorageObjectPtr& preMergeLocal,
    const StorageObject& merged, JsonValue remoteData, const JsonValue& overrideData) {
    if (preMergeLocal && StorageAncestorHash::LocalUnchanged(*preMergeLocal))
        return StorageAncestorHash::Compute(merged);
    if (!remoteData.IsNull()) {
        for (const JsonMember& member : overrideData.Members()) remoteData.Set(member.key, member.value);
        return StorageAncestorHash::Compute(*Serializer::Deserialize(StorageTypeOf(merged), remoteData));
    }
    if (preMergeLocal) return preMergeLocal->ancestorHash;
    return overrideData.IsNull() ? std::optional(StorageAncestorHash::Compute(merged)) : std::nullopt;
}

std::map<std::string, StorageService::ServerChange> StorageService::ChangesOf(
    const RemoteObjects& remoteObjects, const ServerOverrides& serverOverrides) {
    std::map<std::string, ServerChange> changes;
    for (const auto& [key, remote] : remoteObjects) changes[key].remote = remote;
    for (const auto& [key, change] : serverOverrides) changes[key].serverOverride = change;
    for (auto& [key, change] : changes) change.key = key;
    return changes;
}

// An override that the disk refuses fails the synchronisation: its token would go back all the same, and what the
// server gives would be lost.
Task<bool> StorageService::LogFailureOf(Task<bool> work, std::string message, bool hasOverride) {
    try {
        co_return co_await work;
    } catch (...) {
        const std::exception_ptr error = Caught();
        Log().Exception(error, message);
        if (hasOverride && IsDiskError(error)) throw;
    }
    co_return false;
}

Task<bool> StorageService::ApplyRemoteChangeAsync(ServerChange change, CancellationToken token) {
    const Definition definition = TryGetDefinitionByKey(change.key);
    if (!definition) {
        Log().Info("Skipping remote apply for unknown key " + change.key);
        co_return false;
    }
    const auto mark = dirtyTypes.find(definition->type);
    const int marksBefore = mark == dirtyTypes.end() ? 0 : mark->second;
    auto applying = LogFailureOf(MergeServerChangeAsync(definition, change, token),
        "Failed to apply remote changes for " + change.key, change.serverOverride.has_value());
    const bool isApplied = co_await applying;
    if (isApplied)
        std::erase_if(dirtyTypes,
            [&](const auto& entry) { return entry.first == definition->type && entry.second == marksBefore; });
    co_return isApplied;
}

Task<bool> StorageService::ApplyLocalWithRemoteSequenceAsync(ServerChange change, CancellationToken token) {
    const Definition definition = TryGetDefinitionByKey(change.key);
    if (!definition) {
        Log().Info("Skipping local apply for unknown key " + change.key);
        return Task<bool>::FromResult(false);
    }
    return LogFailureOf(definition->localOnly ? MergeServerChangeAsync(definition, change, token)
                                              : KeepLocalAsync(definition, change, token),
        "Failed to apply local with remote sequence for " + change.key, change.serverOverride.has_value());
}

Task<bool> StorageService::ProcessServerOverrideAsync(ServerChange change, CancellationToken token) {
    const Definition definition = TryGetDefinitionByKey(change.key);
    if (!definition) {
        Log().Info("Skipping server override for unknown key " + change.key);
        co_return false;
    }
    auto applying = LogFailureOf(
        MergeServerChangeAsync(definition, change, token), "Failed to apply server override for " + change.key, true);
    const bool isApplied = co_await applying;
    if (!isApplied) Log().Warn("Could not deserialize object for key " + change.key + ", cannot apply server override");
    co_return isApplied;
}

Task<bool> StorageService::MergeServerChangeAsync(Definition definition, ServerChange change, CancellationToken token) {
    auto reading = LocalJsonAsync(definition, token);
    const std::string before = co_await reading;
    StorageObjectPtr merged;
    if (change.remote) {
        merged = TryDeserializeAndMergeResilient(*definition, before, change.remote->data, "remote data");
        if (!merged) {
            Log().Warn("Could not deserialize remote object for key " + change.key);
            co_return false;
        }
        merged->sequence = change.remote->sequence + 1;
    }
    if (change.serverOverride)
        merged = TryMergeOverride(
            *definition, merged ? Serializer::SerializeForLocal(*merged) : before, *change.serverOverride);
    if (!merged) co_return false;
    merged->ancestorHash = ComputeAncestorHashAfterServerApply(TryParseLocalSnapshot(before, definition->type), *merged,
        change.remote ? change.remote->data : JsonValue(),
        change.serverOverride ? change.serverOverride->data : JsonValue());
    auto committing = CommitAsync(definition, merged, token);
    co_await committing;
    co_return true;
}

// Without a local copy there is nothing to keep, and a default must not go over the server's record.
Task<bool> StorageService::KeepLocalAsync(Definition definition, ServerChange change, CancellationToken token) {
    auto reading = LocalJsonAsync(definition, token);
    const std::string before = co_await reading;
    if (IsBlank(before) && change.remote) {
        auto taking = MergeServerChangeAsync(definition, change, token);
        co_return co_await taking;
    }
    StorageObjectPtr local, record;
    try {
        if (!IsBlank(before)) local = Serializer::DeserializeText(definition->type, before);
        record = local ? local : CreateDefault(definition->type);
    } catch (const FormatException& error) {
        Log().Warn("Failed to deserialize local data for " + change.key +
                   " on UseLocal path; preserving on-disk state and skipping. Error: " + error.Message());
        co_return false;
    }
    if (change.remote) record->sequence = change.remote->sequence + 1;
    if (change.serverOverride) {
        record = TryMergeOverride(*definition, Serializer::SerializeForLocal(*record), *change.serverOverride);
        if (!record) co_return false;
        record->ancestorHash =
            ComputeAncestorHashAfterServerApply(local, *record, JsonValue(), change.serverOverride->data);
    }
    auto committing = CommitAsync(definition, record, token);
    co_await committing;
    Log().Debug("Applied local data with remote sequence for " + change.key);
    co_return true;
}

// Of the shared instance, else of the file. A file that can't be unpacked holds nothing worth keeping.
Task<std::string> StorageService::LocalJsonAsync(Definition definition, CancellationToken token) {
    try {
        if (const StorageObjectPtr shared = Cached(definition->type)) co_return Serializer::SerializeForLocal(*shared);
    } catch (...) {
        Log().Exception(Caught(), "Failed to get in-memory object for " + definition->key);
    }
    try {
        auto reading = ReadFile(definition, token);
        const std::optional<std::string> text = co_await reading;
        co_return text.value_or("");
    } catch (const FormatException& error) {
        Log().WarnFormat("The file of {0} is damaged; the server's data take its place. Error: {1}", definition->key,
            error.Message());
    }
    co_return "";
}

// The shared instance first, in place: what the game writes into it while the file is being written then comes on top
// of the new content. A file that can't be written gives it its old content back, unless the game has gone on from
// the new one.
Task<void> StorageService::CommitAsync(Definition definition, StorageObjectPtr record, CancellationToken token) {
    const StorageObjectPtr shared = Cached(definition->type);
    const std::string localJson = Serializer::SerializeForLocal(*record);
    const std::string before = shared ? UpdateShared(definition, *shared, *record) : "";
    try {
        auto writing = WriteFile(definition, localJson, token);
        co_await writing;
    } catch (...) {
        if (shared && Serializer::SerializeForLocal(*shared) == localJson)
            UpdateShared(definition, *shared, *Serializer::DeserializeText(definition->type, before));
        throw;
    }
    if (shared) shared->unconfirmedHashes.clear();
}

// Gives what it held. Where only the bookkeeping differs, what the game holds of the content stays.
std::string StorageService::UpdateShared(Definition definition, StorageObject& shared, const StorageObject& record) {
    std::string before;
    try {
        before = Serializer::SerializeForLocal(shared);
        if (StorageAncestorHash::Compute(shared) != StorageAncestorHash::Compute(record))
            Serializer::RefreshCachedInstance(shared, record);
        shared.sequence = record.sequence;
        shared.ancestorHash = record.ancestorHash;
    } catch (...) {
        Log().Exception(Caught(), "Failed to update cached object for " + definition->key);
    }
    return before;
}

}
