/*
 * Holds the registered types, the reader-writer lock, the record files with their caches, and the
 * question of whose files they are. Work that changes files runs as a writer on rwLock;
 * DetachRwLock retires that lock, and draining makes writers of the next one wait for the old work
 * to end. Before a user's data are touched, the preference and a marker in the folder are compared
 * with the signed-in user, and a mismatch wipes everything. ownershipVerifiedUserId remembers the
 * result and guards later server calls. Shutdown detaches the lock first and wipes, if asked to,
 * only after the old work has ended.
 */
#include "backend/storage/StorageService.h"

#include "backend/core/Errors.h"
#include "backend/core/NakamaApi.h"
#include "backend/identity/IdentityService.h"
#include "backend/storage/StorageAncestorHash.h"
#include "engine/async/DelayClock.h"
#include "engine/async/MainThread.h"
#include "engine/base/Text.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "sdk/util/Extensions.h"

namespace Nakama {

static constexpr const char* executorName = "ISyncedStorageClient";
// Lies in the same folder as the record files, so it vanishes with them when the folder is
// deleted.
static constexpr const char* ownerMarker = "/.owner";

// Takes a copy and returns it, so a null dependency already throws in the initialiser list, before
// the constructor touches the disk.
template <class T> static T Required(T argument, const char* name) {
    if (!argument) throw ArgumentNullException(name);
    return argument;
}

// The names in the initialisers mean the parameters, which Required has only copied, so settings
// can still be read for the cache flag. connectivityService is the one dependency that isn't
// checked for null.
StorageService::StorageService(std::shared_ptr<INakamaApiService> apiService,
    std::shared_ptr<ISyncedStorageClient> client, std::shared_ptr<IIdentityService> identityService,
    std::shared_ptr<ICompressedFileSystem> compressedFileSystem,
    std::shared_ptr<IStorageTypeRegistry> storageTypeRegistry, ICloudStorageSettings settings,
    std::shared_ptr<StorageTrackerRegistry> trackerRegistry, std::shared_ptr<IConnectivityService> connectivityService)
    : apiService(Required(apiService, "apiService")),
      client(Required(client, "client")),
      identityService(Required(identityService, "identityService")),
      compressedFileSystem(Required(compressedFileSystem, "compressedFileSystem")),
      storageTypeRegistry(Required(storageTypeRegistry, "storageTypeRegistry")),
      settings(Required(settings, "settings")),
      trackerRegistry(Required(trackerRegistry, "trackerRegistry")),
      connectivityService(std::move(connectivityService)),
      objectCacheEnabled(settings->enableObjectCache),
      rwLock(std::make_shared<ReaderWriterLockExecutor>(executorName, true)) {
    // Without a save folder localStoragePath stays empty: HasFile then finds nothing, WriteFile
    // throws, and wiping leaves the disk alone.
    if (!Files::SaveFolder().empty()) {
        localStoragePath = Files::SaveFolder() + "/CloudStorage";
        compressedFileSystem->CreateDirectory(localStoragePath);
    }
    for (const StorageObjectDefinition& definition : storageTypeRegistry->GetTypes()) RegisterType(definition);
    for (const UserObjectDefinition& definition : storageTypeRegistry->GetUserTypes()) RegisterUserType(definition);
}

// To be called only inside a catch block, since it may rethrow the current exception.
// Cancellations and re-entrant locking go on to the caller; everything else is returned for
// logging or a retry.
std::exception_ptr StorageService::Caught() {
    const std::exception_ptr error = std::current_exception();
    if (GrpcCallCancellation::IsCancellation(error) || ErrorAs<ReentrantLockException>(error)) throw;
    return error;
}

bool StorageService::IsJsonError(const std::exception_ptr& error) { return ErrorAs<FormatException>(error); }
bool StorageService::IsDiskError(const std::exception_ptr& error) {
    return ErrorAs<IOException>(error) || ErrorAs<UnauthorizedAccessException>(error);
}
// The clock counts in seconds: from 2.0 to 2.25 gives 250. Fractions of a millisecond are cut off.
int StorageService::MillisecondsSince(double start) { return int((DelayClock::Now() - start) * 1000); }

// ---- Types

void StorageService::RegisterType(const StorageObjectDefinition& definition) {
    // An entry without a type is skipped silently, whereas a key registered twice throws: two
    // types under one key would share one file.
    if (!definition.type) return;
    if (TryGetDefinitionByKey(definition.key))
        throw InvalidOperationException("Type for key " + definition.key + " already registered");
    typeRegistry.push_back(definition);
    Log().InfoFormat("Registered type {0} for key {1}", definition.type->name, definition.key);
}

void StorageService::RegisterUserType(const UserObjectDefinition& definition) {
    if (!definition.type) return;
    if (std::ranges::count(userTypeRegistry, definition.key, &UserObjectDefinition::key))
        throw InvalidOperationException("User type for key " + definition.key + " already registered");
    userTypeRegistry.push_back(definition);
    Log().InfoFormat("Registered user type {0} for key {1}", definition.type->name, definition.key);
}

// The result points into typeRegistry, so the entries must stay in place while any work holds a
// definition. An unknown key gives null here and throws in GetDefinitionByKey.
StorageService::Definition StorageService::TryGetDefinitionByKey(const std::string& key) const {
    const auto found = std::ranges::find(typeRegistry, key, &StorageObjectDefinition::key);
    return found == typeRegistry.end() ? nullptr : &*found;
}

StorageService::Definition StorageService::GetDefinitionByKey(const std::string& key) const {
    if (const Definition definition = TryGetDefinitionByKey(key)) return definition;
    throw InvalidOperationException("No type registered for key " + key);
}

StorageService::Definition StorageService::GetDefinitionByType(StorageType type) const {
    if (!type) throw ArgumentNullException("type");
    const auto found = std::ranges::find(typeRegistry, type, &StorageObjectDefinition::type);
    if (found == typeRegistry.end())
        throw InvalidOperationException("No key registered for type " + std::string(type->name));
    return &*found;
}

// Keeps the order of the request and drops repeats, so a type named twice is handled once. One
// unregistered type makes the whole call throw.
StorageService::Definitions StorageService::GetDefinitionsByType(const StorageTypes& types) const {
    Definitions definitions;
    for (const StorageType type : types)
        if (const Definition definition = GetDefinitionByType(type); !std::ranges::count(definitions, definition))
            definitions.push_back(definition);
    return definitions;
}

std::vector<std::string> StorageService::KeysOf(const Definitions& definitions) {
    std::vector<std::string> keys;
    for (const Definition definition : definitions)
        if (!std::ranges::count(keys, definition->key)) keys.push_back(definition->key);
    return keys;
}

// ---- What work needs

// Never kept: a change of user makes a new one before the storage hears of it.
std::string StorageService::InstallationId() const { return identityService->GetInstallationId(); }

ISyncedStorageClient& StorageService::GetClient() const {
    if (!client->IsReady())
        throw InvalidOperationException(
            "ISyncedStorageClient is not initialized. Call NakamaPackage.InitializeServerAsync() first.");
    return *client;
}

// For calls whose data come from the files or go there: those belong to one user, the session may have moved on.
ISyncedStorageClient& StorageService::GetOwnersClient() const {
    // Checked at each call and not once per operation, because a sign-in may happen during any of
    // the waits between reading a file and sending it.
    ThrowIfUserIsNot(ownershipVerifiedUserId);
    return GetClient();
}

void StorageService::ThrowIfUserIsNot(const std::string& userId) const {
    const std::string current = apiService->UserId();
    // Throws only when both ids are known and differ. Before ownership is verified, or while no id
    // is available, there is nothing to compare.
    if (!IsBlank(userId) && !IsBlank(current) && current != userId)
        throw OperationCanceledException("Another user has signed in.");
}

void StorageService::ThrowIfNotSynced() const {
    if (!IsSynced()) throw InvalidOperationException("IStorageService is not synced. Call SynchronizeAsync() first.");
}

void StorageService::ThrowIfNotAuthenticated(const char* refusedWork) const {
    if (!apiService->IsUserAuthenticated())
        throw InvalidOperationException("Server is not authenticated, ensure to connect to Nakama first!");
    // Without an id the owner checks would compare nothing and pass, so the work is refused here.
    if (IsBlank(apiService->UserId()))
        throw InvalidOperationException(
            Format("Authenticated session has no user id; refusing to {0} to avoid cross-account local data leaks.",
                refusedWork));
}

StorageService::Executor StorageService::AcquireRwLock() const {
    // The lock is null between DetachRwLock and the next synchronisation or sign-in check.
    if (!rwLock)
        throw InvalidOperationException("Storage service has been shut down. Call SynchronizeAsync to re-initialize.");
    return rwLock;
}

void StorageService::RecreateRwLockIfShutDown() {
    // An existing lock is kept, as running work depends on it. After Dispose none is made again.
    if (rwLock || disposed) return;
    rwLock = std::make_shared<ReaderWriterLockExecutor>(executorName, true);
    Log().Info("ReaderWriterLockExecutor recreated after shutdown");
}

// Not while it isn't settled whose files they are: then a wipe may be due first.
bool StorageService::CanPassLock() const {
    const std::string userId = apiService->UserId();
    // Needs a live lock, a cache that can hold the instance, no old work still running, and a
    // signed-in user, if there is one, whose ownership is verified.
    return rwLock && objectCacheEnabled && draining.IsCompleted() &&
           (IsBlank(userId) || userId == ownershipVerifiedUserId);
}

// What runs is cancelled. The writers of a later executor wait for its end, so that two never write at once.
Task<void> StorageService::DetachRwLock() {
    // The latch and the pending notifications belong to the session that ends here; the next
    // synchronisation sets them afresh.
    onSynced.isLatched = false;
    ClearPendingConflictNotifications();
    // The pointer is taken away before the shutdown starts, so nobody can queue on the dying lock.
    // Each detach also waits for the earlier one: after two in a row, draining ends only when both
    // locks are finished. Without a lock the present draining is returned unchanged.
    if (const Executor old = std::exchange(rwLock, nullptr))
        draining = WhenAll(WhenAny(draining), old->ShutdownAsync());
    return draining;
}

// ---- Files and shared instances

std::string StorageService::GetLocalPath(const std::string& key) const {
    // The name depends on the key alone, not on the user. Records of two users would meet in the
    // same file, which is why a change of user needs a wipe.
    return localStoragePath + "/" + HashExtensions::ToSha1(key) + ".dat";
}

bool StorageService::HasFile(const std::string& path) const {
    return !localStoragePath.empty() && compressedFileSystem->Exists(path);
}

Task<std::optional<std::string>> StorageService::ReadFile(Definition definition, CancellationToken token) {
    const std::string path = GetLocalPath(definition->key);
    jsonHashCache.Evict(definition->key);       // stays unknown when the file is missing or damaged
    if (!HasFile(path)) co_return std::nullopt;
    auto reading = compressedFileSystem->ReadTextAsync(path, token);
    const std::string text = co_await reading;
    // Hashes the text exactly as the file holds it, before it is parsed.
    jsonHashCache.Set(definition->key, StorageAncestorHash::ComputeJsonHash(text));
    co_return text;
}

Task<void> StorageService::WriteFile(Definition definition, std::string localJson, CancellationToken token) {
    // Thrown as an IOException so that IsDiskError recognises it like any other failed write.
    if (localStoragePath.empty()) throw IOException("This run has no folder to save in.");
    const std::string& key = definition->key;
    // Forgotten before the write: if that fails or is cancelled, what the file holds is unknown,
    // and an old hash would claim otherwise.
    jsonHashCache.Evict(key);
    // Where the folder has vanished while the game runs, nobody must find the new files without their owner.
    if (!IsBlank(ownershipVerifiedUserId) && !HasFile(localStoragePath + ownerMarker)) {
        auto marking = WriteStorageOwnerAsync(ownershipVerifiedUserId);
        co_await marking;
    }
    auto writing = compressedFileSystem->WriteTextAsync(
        GetLocalPath(key), localJson, settings->compression, definition->encryption, token);
    co_await writing;
    // Reached only after a successful write. After a failure the key stays in unwrittenKeys if it
    // was there, and the caches don't pretend the new text was saved.
    unwrittenKeys.erase(key);
    jsonHashCache.Set(key, StorageAncestorHash::ComputeJsonHash(localJson));
    if (serializationCache) (*serializationCache)[key] = localJson;
}

StorageObjectPtr StorageService::CreateDefault(StorageType type) {
    StorageObjectPtr record = CreateStorageObject(type);
    // A fresh record starts at 1, not 0. HasLostRecordAsync relies on low sequences and the
    // missing ancestor hash to recognise a record begun anew.
    record->sequence = 1;
    record->OnLoaded();
    return record;
}

// Looks up with find, since the index operator would add an empty entry for each type asked about.
StorageObjectPtr StorageService::Cached(StorageType type) const {
    const auto found = objectCache.find(type);
    return found == objectCache.end() ? nullptr : found->second;
}

void StorageService::Cache(const StorageObjectPtr& record) {
    if (objectCacheEnabled) {
        // An instance already in the cache stays, so that all holders keep sharing the same one.
        objectCache.try_emplace(StorageTypeOf(*record), record);
        return;
    }
    // With the cache off, only weak references are kept: they don't prolong a record's life, but
    // let a wipe mark those still in use as deleted. Expired ones are dropped on the way.
    std::erase_if(uncachedRecords, [](const auto& held) { return held.expired(); });
    uncachedRecords.push_back(record);
}

// Puts back what Cached returned earlier. Null means there was no entry, so it is removed and not
// stored as an empty one.
void StorageService::RestoreCacheEntry(StorageType type, const StorageObjectPtr& before) {
    if (before) objectCache[type] = before;
    else objectCache.erase(type);
}

// ---- Whose files they are

Task<void> StorageService::InvalidatePreviousUserDataAsync(CancellationToken token) {
    ThrowIfNotAuthenticated("invalidate");
    // The lock's holder may be the very call that waits for this sign-in. So the last user's work is cancelled,
    // and the same user doesn't queue where there is nothing to do.
    const std::string userId = apiService->UserId();
    // Not awaited: the detach already cancels the work, and the writer queued below waits for
    // draining. The new lock has to be made after it, or there would be none to write with.
    if (!ownershipVerifiedUserId.empty() && ownershipVerifiedUserId != userId) DetachRwLock().Forget();
    RecreateRwLockIfShutDown();
    // The shortcut needs all three: no old work running, the user verified, and no other user in
    // the preference. A missing preference reads as the current user and so counts as a match.
    if (draining.IsCompleted() && ownershipVerifiedUserId == userId &&
        Preferences::GetText(userIdKey, userId) == userId)
        return Task<void>::FromResult();
    return Write([this](CancellationToken) { return InvalidatePreviousUserInternalAsync(); }, std::move(token));
}

Task<void> StorageService::InvalidatePreviousUserInternalAsync() {
    const std::string previous = Preferences::GetText(userIdKey), current = apiService->UserId();
    // The first of two checks, by the preference. If either id is blank, nothing is wiped here and
    // the marker in the folder decides.
    if (!IsBlank(previous) && !IsBlank(current) && previous != current) {
        auto wiping = WipeAsync();
        co_await wiping;
        // Removed only after the wipe, so that one that failed is tried again at the next call.
        Preferences::DeleteKey(userIdKey);
        SaveOrLog();
    }
    auto owned = EnsureLocalDataOwnedByCurrentUserAsync();
    co_await owned;
}

Task<void> StorageService::WipeAsync() {
    // Waits for atOnce to end, even by failure, before anything is cleared.
    auto ended = WhenAny(atOnce);
    co_await ended;
    ClearPersistentData();
}

Task<void> StorageService::EnsureLocalDataOwnedByCurrentUserAsync() {
    const std::string userId = apiService->UserId();
    // Once verified, the marker isn't read again until a wipe clears the id.
    if (IsBlank(userId) || userId == ownershipVerifiedUserId) co_return;
    auto reading = ReadStorageOwnerAsync();
    const std::string owner = co_await reading;
    if (!IsBlank(owner) && owner != userId) {
        Log().Warn(
            "Local storage owner mismatch detected; wiping residual data before access under the current user (CWE-459).");
        auto wiping = WipeAsync();
        co_await wiping;
    }
    // Still true after a wipe, because owner holds the value read before it: with marker "a" and
    // user "b" the folder is emptied, then marked "b". An empty marker leads here without a wipe,
    // and the folder is claimed for the current user.
    if (owner != userId) {
        auto writing = WriteStorageOwnerAsync(userId);
        co_await writing;
    }
    conflictResolverInstance = nullptr;
    ClearPendingConflictNotifications();
    // Set last: WipeAsync clears this id, and an exception on the way must leave the ownership
    // unverified.
    ownershipVerifiedUserId = userId;
}

// Never cancelled, for that would read as "no owner".
Task<std::string> StorageService::ReadStorageOwnerAsync() {
    try {
        if (!HasFile(localStoragePath + ownerMarker)) co_return "";
        auto reading = compressedFileSystem->ReadTextAsync(localStoragePath + ownerMarker, CancellationToken());
        co_return co_await reading;
    } catch (...) {
        Log().Exception(std::current_exception(), "Failed to read storage owner marker");
    }
    co_return "";
}

Task<void> StorageService::WriteStorageOwnerAsync(std::string userId) {
    if (localStoragePath.empty()) co_return;
    // Read again although callers have usually looked already: only a wipe may hand the folder to
    // another user. An absent marker or one with the same id is written.
    auto reading = ReadStorageOwnerAsync();
    const std::string owner = co_await reading;
    if (!IsBlank(owner) && owner != userId) {
        Log().Warn(
            "Refusing to overwrite the storage owner marker for a different user without a wipe; residual data must be cleared first (CWE-459).");
        co_return;
    }
    try {
        auto writing = compressedFileSystem->WriteTextAsync(
            localStoragePath + ownerMarker, userId, CompressionAlgo::None, false, CancellationToken());
        co_await writing;
    } catch (...) {
        Log().Exception(std::current_exception(), "Failed to write storage owner marker");
    }
}

// The records go before the marker: a wipe that is cut off must not leave them without an owner. The instances go
// first, and their holders hear of it: when the files can't be deleted, nobody must be left with one that is marked.
void StorageService::ClearPersistentData() {
    // Raises the depth for as long as the wipe runs and lowers it even if deleting a file throws.
    // A counter and not a flag, so that an inner wipe going from 2 to 1 doesn't end the outer one.
    struct Invalidating {
        explicit Invalidating(int& depth) : depth(++depth) {}
        ~Invalidating() { depth--; }
        int& depth;
    } invalidating(invalidationDepth);

    for (const std::weak_ptr<StorageObject>& held : std::exchange(uncachedRecords, {}))
        if (const StorageObjectPtr record = held.lock()) {
            record->SetAsDeleted();
            // Adds an empty entry, so that types whose records were never cached are also named to
            // the listeners. Hence the null check in the next loop.
            objectCache.try_emplace(StorageTypeOf(*record));
        }
    StorageTypes types;
    for (const auto& [type, record] : objectCache) {
        types.push_back(type);
        if (record) record->SetAsDeleted();
    }
    // From here on ownership must be proved again, even if the deletion below fails halfway.
    ownershipVerifiedUserId.clear();
    conflictResolverInstance = nullptr;
    ClearPendingConflictNotifications();
    ClearCaches();
    // The list was gathered before the caches were emptied and is copied into the call, which also
    // keeps the service alive until it has run. Posting before the deletion means the listeners
    // hear of it even if that throws.
    MainThread::Post([self = shared_from_this(), types] { self->onStorageInvalidated(types); });
    if (!localStoragePath.empty()) {
        for (const StorageObjectDefinition& definition : typeRegistry)
            compressedFileSystem->DeleteIfExists(GetLocalPath(definition.key));
        compressedFileSystem->DeleteDirectoryIfExists(localStoragePath, true);
        // Made again at once, so that the next user's marker and records have a folder to go to.
        compressedFileSystem->CreateDirectory(localStoragePath);
    }
}

// Dropping dirtyTypes gives up changes that were not yet flushed, so the instances holding them
// must have been marked as deleted before.
void StorageService::ClearCaches() {
    if (serializationCache) serializationCache->clear();
    jsonHashCache.Clear();
    objectCache.clear();
    dirtyTypes.clear();
    Log().Info("Serialization cache cleared");
}

// ---- Deleting, and the end

Task<void> StorageService::DeleteAsync(StorageType type, CancellationToken token) {
    // Both checks happen before the lock is asked for, so an unsynced storage or an unknown type
    // fails at the call itself.
    ThrowIfNotSynced();
    const Definition definition = GetDefinitionByType(type);
    return Write(
        [this, definition](CancellationToken own) { return DeleteInternalAsync(definition, own); }, std::move(token));
}

Task<void> StorageService::DeleteInternalAsync(Definition definition, CancellationToken token) {
    auto ended = WhenAny(atOnce);
    co_await ended;
    // Marked before it leaves the cache, because afterwards it couldn't be found, and its holders
    // would go on changing a record that is gone.
    if (const StorageObjectPtr record = Cached(definition->type)) record->SetAsDeleted();
    objectCache.erase(definition->type);
    dirtyTypes.erase(definition->type);
    if (const std::string path = GetLocalPath(definition->key); HasFile(path))
        compressedFileSystem->DeleteIfExists(path);
    jsonHashCache.Evict(definition->key);
    try {
        // The device goes first, the server second. If the server call fails, the local copy is
        // already gone and the caller gets the exception.
        auto deleting = GetOwnersClient().DeleteObjectsAsync(InstallationId(), {definition->key}, token);
        co_await deleting;
    } catch (...) {
        Log().Exception(Caught(), "Failed to delete '" + definition->key + "' from remote storage");
        throw;
    }
}

// Who listens for invalidations stays: that is how the owners of records learn of a logout.
Task<void> StorageService::ShutdownAsync(bool clearData) {
    // Tells a ReSynchronizeCoreAsync waiting for the drain that it must not start the storage
    // again.
    shutdownCount++;
    const Task<void> drained = DetachRwLock();
    // Only an end with clearing dismisses subscribers and waiters. Otherwise they stay, and a
    // later synchronisation still reaches them.
    if (clearData) {
        onSynced.Clear();
        onSyncFailed.Clear();
        ReleaseSyncWaiters(std::nullopt);
    }
    // draining now covers the wipe as well. If it stood for the old lock alone, a writer of the
    // next one could save files that the wipe then deletes.
    return draining = FinishShutdownAsync(drained, clearData);
}

Task<void> StorageService::FinishShutdownAsync(Task<void> drained, bool clearData) {
    // Even work that ended in an error has to be over before the wipe, or it might still write
    // into the emptied folder.
    auto ended = WhenAny(drained);
    co_await ended;
    if (!clearData) co_return;
    Log().Info("Clearing data during shutdown...");
    auto wiping = WipeAsync();
    co_await wiping;
}

void StorageService::Dispose() {
    // A second call does nothing. The files stay on disk; only memory is released, and waits still
    // open are cancelled, as no synchronisation will end them.
    if (std::exchange(disposed, true)) return;
    if (rwLock) rwLock->Dispose();
    jsonHashCache.Clear();
    objectCache.clear();
    ReleaseSyncWaiters(std::nullopt);
}

}
