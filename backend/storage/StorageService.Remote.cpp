// Reads that go to the server instead of the files: the player's own records, and those of other players.
#include "backend/storage/StorageService.h"
#include "backend/storage/SyncedStorageSerializer.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"

namespace Nakama {

// Thrown inside the try blocks of both readers below, so a missing object takes the same way as an
// unreadable one: a default if the caller allows it, otherwise an exception.
[[noreturn]] static void ThrowNoCloudObject(StorageType type) {
    throw KeyNotFoundException("No cloud object found for type " + std::string(type->name));
}

Task<StorageObjects> StorageService::GetObjectsAsync(
    StorageTypes types, bool persist, bool createDefaultIfMissing, CancellationToken token) {
    // Tested at the call, and once more in GetObjectsAsyncInternal, because the synchronisation
    // can end while the work waits for its turn.
    ThrowIfNotSynced();
    // Captures by value, as the work may run after this call has returned.
    const auto get = [=, this, definitions = GetDefinitionsByType(types)](CancellationToken own) {
        return GetObjectsAsyncInternal(definitions, persist, createDefaultIfMissing, own);
    };
    // Persisting changes the cache and the files, so it goes through Write. A plain fetch leaves
    // both alone, and Read is enough.
    return persist ? Write(get, token) : Read(get, token);
}

// Fetches all keys in one request and turns each answer into a record of this device. When
// persisting, the fetched records are then also written and cached.
Task<StorageObjects> StorageService::GetObjectsAsyncInternal(
    Definitions definitions, bool persist, bool createDefaultIfMissing, CancellationToken token) {
    ThrowIfNotSynced();
    StorageObjects records;
    if (definitions.empty()) co_return records;
    auto fetching = (persist ? GetOwnersClient() : GetClient()).GetObjectsAsync(KeysOf(definitions), token);
    GetObjectsResult answer = co_await fetching;

    Definitions fetched;
    for (const Definition definition : definitions) {
        StorageObjectPtr& record = records[definition->type];
        try {
            const SyncedStorageObject& remote = answer.objects[definition->key];
            if (remote.data.IsNull()) ThrowNoCloudObject(definition->type);
            // Absorb is used for both modes, so a record that is not persisted has the raised
            // sequence and the ancestor hash as well.
            record = Absorb(definition, remote);
            // Only records that came from the server are listed for writing. Defaults get no file
            // here.
            fetched.push_back(definition);
        } catch (...) {
            Caught();
            // Without defaults, one missing or unreadable object fails the whole call. No file has
            // been written and nothing cached by then, so the local state is as before.
            if (!createDefaultIfMissing) throw;
            record = CreateDefault(definition->type);
            // Never in place of a file: the next load would give the default, and a flush would write it over the file.
            if (persist && !HasFile(GetLocalPath(definition->key))) Cache(record);
        }
    }
    // These records are the caller's own and do not replace what the cache holds.
    if (!persist) co_return records;
    std::vector<Task<void>> writes;
    for (const Definition definition : fetched)
        writes.push_back(WriteAndCacheAsync(definition, records[definition->type], token));
    // WhenAny ends when all the writes have ended, and does not itself throw if one has failed. So
    // no write is still running when an error reaches the caller.
    auto ended = WhenAny(WhenAll(writes));
    co_await ended;
    // Raises the first failure in the order of the definitions. The writes that succeeded stay in
    // place.
    for (const Task<void>& write : writes) write.Result();
    co_return records;
}

// The record is cached before its file is written, so work that looks during the wait finds the
// new one. If the write fails, the former entry is put back and the caller gets the error, unlike
// in RecoverAsync, where a failed write is only logged.
Task<void> StorageService::WriteAndCacheAsync(Definition definition, StorageObjectPtr record, CancellationToken token) {
    const StorageObjectPtr before = Cached(definition->type);
    if (objectCacheEnabled) objectCache[definition->type] = record;
    try {
        auto writing = WriteFile(definition, SyncedStorageSerializer::SerializeForLocal(*record), token);
        co_await writing;
    } catch (...) {
        RestoreCacheEntry(definition->type, before);
        throw;
    }
}

// Reads with the session token it is given, and keeps the result out of the cache and the files.
Task<StorageObjects> StorageService::GetRemoteObjectsAsync(
    std::string sessionToken, StorageTypes types, bool createDefaultIfMissing, CancellationToken token) {
    if (IsBlank(sessionToken)) throw ArgumentNullException("sessionToken");
    GetClient();
    return Read(
        [=, this, definitions = GetDefinitionsByType(types)](CancellationToken own) {
            return GetRemoteObjectsAsyncInternal(sessionToken, definitions, createDefaultIfMissing, own);
        },
        token);
}

Task<StorageObjects> StorageService::GetRemoteObjectsAsyncInternal(
    std::string sessionToken, Definitions definitions, bool createDefaultIfMissing, CancellationToken token) {
    StorageObjects records;
    if (definitions.empty()) co_return records;
    auto fetching = GetClient().GetObjectsAsync(KeysOf(definitions), token, sessionToken);
    GetObjectsResult answer = co_await fetching;
    for (const Definition definition : definitions) {
        StorageObjectPtr& record = records[definition->type];
        try {
            record = SyncedStorageSerializer::Deserialize(definition->type, answer.objects[definition->key].data);
            // Here the null test comes after reading, since Deserialize can give no record for an
            // object without data.
            if (!record) ThrowNoCloudObject(definition->type);
        } catch (...) {
            if (!createDefaultIfMissing) throw;
            record = CreateStorageObject(definition->type);
        }
        // The state of another session's synchronisation must not come along. With sequence 0 and
        // no ancestor hash the record stands as one that this device has never exchanged with the
        // server.
        record->sequence = 0;
        record->ancestorHash.reset();
    }
    co_return records;
}

// ---- Other players

static void ThrowIfNotInitialized(const IStorageService& storage) {
    if (!storage.IsSynced()) throw InvalidOperationException("Storage service is not initialized");
}

// Compares what was asked for with what came, and writes one line for all the gaps instead of one
// for each pair.
static void LogMissingUserObjects(const std::vector<UserObjectId>& requested, const UserObjectsByUser& received) {
    // An object without an id might be the one that was asked for, so it counts as a match for
    // each key of its user. The line can thus report too few gaps, but not false ones.
    const auto wasReturned = [&](const UserObjectId& id) {
        const auto user = received.find(id.userId);
        return user != received.end() && std::ranges::any_of(user->second, [&](const UserObject& object) {
            return !object.id || object.id->key == id.key;
        });
    };
    int missing = 0;
    // A set names each key once. If three users are asked for the same key and one has it, the
    // line says 2 of 3 and gives the key a single time.
    std::set<std::string> keys;
    for (const UserObjectId& id : requested) {
        if (wasReturned(id)) continue;
        missing++;
        keys.insert(id.key);
    }
    if (missing == 0) return;
    CloudStorageLogger::Service().InfoFormat(
        "GetUserObjectsAsync found nothing for {0} of {1} requested user/key "
        "pairs (either no object written yet, or the key isn't on the server's PublicReadKeys allow-list); affected key(s): {2}",
        missing, requested.size(), Join({keys.begin(), keys.end()}, ", "));
}

// The reference points into userTypeRegistry, so it holds only as long as the registry is not
// changed. Callers that go on to wait copy the key first.
const UserObjectDefinition& StorageService::GetUserDefinitionByType(StorageType type) const {
    const auto found = std::ranges::find(userTypeRegistry, type, &UserObjectDefinition::type);
    if (found == userTypeRegistry.end())
        throw InvalidOperationException("No user key registered for type " + std::string(type->name));
    return *found;
}

// The same search from the other side. A key without a type throws, which TryReadUserObject turns
// into a skipped object.
const UserObjectDefinition& StorageService::GetUserDefinitionByKey(const std::string& key) const {
    const auto found = std::ranges::find(userTypeRegistry, key, &UserObjectDefinition::key);
    if (found == userTypeRegistry.end()) throw InvalidOperationException("No user type registered for key " + key);
    return *found;
}

Task<StorageObjectPtr> StorageService::GetUserObjectAsync(
    std::string userId, StorageType type, CancellationToken token) {
    if (userId.empty()) throw ArgumentException("userId cannot be empty.", "userId");
    if (!type) throw ArgumentNullException("type");
    ThrowIfNotInitialized(*this);
    // The key is looked up before the read is queued, so an unregistered type throws at the call.
    const UserObjectId id{userId, GetUserDefinitionByType(type).key};
    return Read(
        [this, id, type](CancellationToken own) { return ReadUserObjectAsync(id, type, own); }, std::move(token));
}

Task<StorageObjectPtr> StorageService::ReadUserObjectAsync(UserObjectId id, StorageType type, CancellationToken token) {
    auto fetching = GetClient().GetUserObjectAsync(id.userId, id.key, token);
    const std::optional<UserObject> object = co_await fetching;
    // An object that cannot be read throws to the caller here, while the reads of several objects
    // skip it.
    if (object) co_return SyncedStorageSerializer::Deserialize(type, object->data);
    Log().InfoFormat(
        "GetUserObjectAsync<{0}> found nothing for user {1}: either no object has been written yet for this key, or key '{2}"
        "' is not in the server's PublicReadKeys config (cross-user reads require the key to be allow-listed server-side).",
        type->ShortName(), id.userId, id.key);
    // Null means that nothing was found and is no error, so callers have to test for it.
    co_return nullptr;
}

Task<UserStorageObjects> StorageService::GetUserObjectsAsync(
    std::vector<std::pair<std::string, StorageTypes>> userIdTypes, CancellationToken token) {
    ThrowIfNotInitialized(*this);
    std::vector<UserObjectId> ids;
    // Null types and empty user ids are passed over, but a type without a registered key fails the
    // whole call.
    for (const auto& [userId, types] : userIdTypes)
        for (const StorageType type : types)
            if (type && !userId.empty()) ids.push_back({userId, GetUserDefinitionByType(type).key});
    // The types can differ from object to object, so none is handed on and each is found by the
    // object's key.
    return Read(
        [this, ids](CancellationToken own) { return ReadUserObjectsAsync(ids, nullptr, own); }, std::move(token));
}

Task<UserStorageObjects> StorageService::GetUserObjectsAsync(
    std::vector<std::string> userIds, StorageType type, CancellationToken token) {
    // A null type must not get through, because ReadUserObjectsAsync would take it as a wish to go
    // by each object's key.
    if (!type) throw ArgumentNullException("type");
    ThrowIfNotInitialized(*this);
    const std::string& key = GetUserDefinitionByType(type).key;
    std::vector<UserObjectId> ids;
    for (const std::string& userId : userIds)
        if (!userId.empty()) ids.push_back({userId, key});
    return Read(
        [this, ids, type](CancellationToken own) { return ReadUserObjectsAsync(ids, type, own); }, std::move(token));
}

// Without a type, each object's own key says which it has.
Task<UserStorageObjects> StorageService::ReadUserObjectsAsync(
    std::vector<UserObjectId> ids, StorageType type, CancellationToken token) {
    UserStorageObjects records;
    // With nothing valid to ask for, the result is empty and no request is made.
    if (ids.empty()) co_return records;
    auto fetching = GetClient().GetUserObjectsAsync(ids, token);
    const UserObjectsByUser answer = co_await fetching;
    LogMissingUserObjects(ids, answer);
    // An entry for a user comes into being with the first readable object, so users with none are
    // absent from the result and do not appear with an empty list.
    for (const auto& [userId, objects] : answer)
        for (const UserObject& object : objects)
            if (StorageObjectPtr record = TryReadUserObject(object, type)) records[userId].push_back(std::move(record));
    co_return records;
}

StorageObjectPtr StorageService::TryReadUserObject(const UserObject& object, StorageType type) const {
    // Without a type the key is the sole clue to one, so an object lacking it cannot be read. With
    // a type given, the object needs no id.
    if (!type && (!object.id || object.id->key.empty())) return nullptr;
    const std::string& key = type ? GetUserDefinitionByType(type).key : object.id->key;
    try {
        // A server may send a key that is not registered here. It is logged and skipped, so it
        // does not cost the caller the other objects.
        type = GetUserDefinitionByKey(key).type;
    } catch (const InvalidOperationException& unknown) {
        Log().Warn(unknown.Message());
        return nullptr;
    }
    try {
        return SyncedStorageSerializer::Deserialize(type, object.data);
    } catch (...) {
        // One damaged object is left out and the rest of the answer is still delivered.
        Log().Exception(std::current_exception(), "Failed to deserialize user object for key " + key);
        return nullptr;
    }
}

}
