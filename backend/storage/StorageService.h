#pragma once
#include "backend/storage/CloudStorageSettings.h"
#include "backend/storage/IStorageService.h"
#include "backend/storage/StorageTrackers.h"
#include "backend/storage/StorageTypeRegistry.h"
#include "backend/storage/SyncedStorageClient.h"
#include "sdk/util/LruCache.h"
#include "sdk/util/ReaderWriterLockExecutor.h"
#include <deque>
#include <set>

class BackOff;

namespace Nakama {

class IIdentityService;
class INakamaApiService;

enum class LoadStatus {
    Success,
    LocalCorruptedRecoveredFromRemote,
    LocalCorruptedRemoteFailedUsingDefault,
    NoDataUsingDefault,
    RemoteFailedUsingLocal,
    UnrecoverableLocalError                     // the only one without a record
};
struct LoadResult {
    LoadStatus status = LoadStatus::Success;
    StorageObjectPtr object;
    std::string errorMessage;
};

// The synced storage; StorageModule makes the one of a run. All its work goes through one executor, readers together
// and writers alone, waits and second tries included; only the files of records that never leave this device are
// written past it, for its holder may be waiting for the server. Private tasks run inside it and never call public ones.
// Definitions are passed by pointer: they stay where they are for as long as the service lives.
class StorageService final : public IStorageService, public std::enable_shared_from_this<StorageService> {
public:
    StorageService(std::shared_ptr<INakamaApiService> apiService, std::shared_ptr<ISyncedStorageClient> client,
        std::shared_ptr<IIdentityService> identityService, std::shared_ptr<ICompressedFileSystem> compressedFileSystem,
        std::shared_ptr<IStorageTypeRegistry> storageTypeRegistry, ICloudStorageSettings settings,
        std::shared_ptr<StorageTrackerRegistry> trackerRegistry,
        std::shared_ptr<IConnectivityService> connectivityService);

    static constexpr int MaxFlushBatchSize = 30;
    static constexpr const char* userIdKey = "nakama.storage.userId";  // of the last completed synchronisation

    // After a sign-in, before anything is loaded: wipes what another user has left.
    Task<void> InvalidatePreviousUserDataAsync(CancellationToken token = {});
    std::string GetLocalPath(const std::string& key) const;

    using IStorageService::DeleteAsync, IStorageService::GetUserObjectAsync, IStorageService::IsDirty,
        IStorageService::IsLoaded, IStorageService::LoadAsync, IStorageService::MarkDirty;

    bool IsSynced() const override { return onSynced.isLatched; }
    Task<void> SynchronizeAsync(CancellationToken token = {}) override;
    Task<void> ReSynchronizeAsync() override;
    Task<void> EnsureSyncedAsync(CancellationToken token = {}) override;
    Task<SyncWaitResult> WaitUntilSyncedAsync(CancellationToken token = {}) override;
    bool IsInvalidating() const override { return invalidationDepth > 0; }

    bool IsLoaded(StorageType type) const override;
    Task<StorageObjectPtr> LoadAsync(StorageType type, CancellationToken token = {}) override;
    Task<StorageObjects> LoadsAsync(StorageTypes types, CancellationToken token = {}) override;
    Task<StorageObjects> GetObjectsAsync(StorageTypes types, bool persist = false, bool createDefaultIfMissing = true,
        CancellationToken token = {}) override;
    Task<StorageObjects> GetRemoteObjectsAsync(std::string sessionToken, StorageTypes types,
        bool createDefaultIfMissing = true, CancellationToken token = {}) override;

    Task<FlushResult> Flush(StorageObjectPtr obj, CancellationToken token = {}) override;
    Task<FlushResult> FlushMany(std::vector<StorageObjectPtr> objects, CancellationToken token = {}) override;
    void MarkDirty(StorageType type) override;
    void MarkDirty(const StorageObjectPtr& obj) override;
    bool IsDirty(StorageType type) const override;
    Task<FlushResult> FlushDirty(CancellationToken token = {}) override;
    Task<FlushResult> FlushDirtyNow() override;

    Task<StorageObjectPtr> GetUserObjectAsync(
        std::string userId, StorageType type, CancellationToken token = {}) override;
    Task<UserStorageObjects> GetUserObjectsAsync(
        std::vector<std::pair<std::string, StorageTypes>> userIdTypes, CancellationToken token = {}) override;
    Task<UserStorageObjects> GetUserObjectsAsync(
        std::vector<std::string> userIds, StorageType type, CancellationToken token = {}) override;

    Task<void> DeleteAsync(StorageType type, CancellationToken token = {}) override;
    Task<void> ShutdownAsync(bool clearData) override;
    void Dispose() override;

private:
    using Definition = const StorageObjectDefinition*;
    using Definitions = std::vector<Definition>;
    using Records = std::vector<StorageObjectPtr>;
    using Executor = std::shared_ptr<ReaderWriterLockExecutor>;
    using DirtyVersions = std::map<StorageType, int>;

    // ---- StorageService.cpp: types, files, their owner, the end

    static LogCategory& Log() { return CloudStorageLogger::Service(); }
    // For catch blocks that log and go on: a cancellation or a re-entry is thrown again, any other error is given.
    static std::exception_ptr Caught();
    static bool IsJsonError(const std::exception_ptr& error);
    static bool IsDiskError(const std::exception_ptr& error);
    static int MillisecondsSince(double start);  // of the DelayClock

    void RegisterType(const StorageObjectDefinition& definition);
    void RegisterUserType(const UserObjectDefinition& definition);
    Definition TryGetDefinitionByKey(const std::string& key) const;
    Definition GetDefinitionByKey(const std::string& key) const;
    Definition GetDefinitionByType(StorageType type) const;
    Definitions GetDefinitionsByType(const StorageTypes& types) const;
    static std::vector<std::string> KeysOf(const Definitions& definitions);  // each once
    std::string InstallationId() const;
    ISyncedStorageClient& GetClient() const;
    ISyncedStorageClient& GetOwnersClient() const;
    void ThrowIfUserIsNot(const std::string& userId) const;
    void ThrowIfNotSynced() const;
    void ThrowIfNotAuthenticated(const char* refusedWork) const;

    Executor AcquireRwLock() const;
    void RecreateRwLockIfShutDown();
    Task<void> DetachRwLock();
    template <class Action> auto Write(Action action, CancellationToken token) {
        return Outcome(AcquireRwLock()->ExecuteWriteAsync(
            [action, earlier = draining](CancellationToken own) { return After(earlier, action, std::move(own)); },
            nullptr, std::move(token)));
    }
    template <class Action> auto Read(Action action, CancellationToken token) {
        return Outcome(AcquireRwLock()->ExecuteReadAsync(std::move(action), std::move(token)));
    }
    // Past the lock, for what only this device needs: the lock's holder may be waiting for a server that hangs. One after
    // the other, or a write might find on the disk what the one before it is about to replace.
    bool CanPassLock() const;
    template <class Action> auto AtOnce(Action action, CancellationToken token) {
        auto work = Outcome(After(atOnce, std::move(action), std::move(token)));
        atOnce = WhenAll(WhenAny(atOnce), WhenAny(work));
        return work;
    }
    template <class Action>
    static std::invoke_result_t<Action, CancellationToken> After(
        Task<void> earlier, Action action, CancellationToken token) {
        auto drained = WhenAny(earlier);
        co_await drained;
        token.ThrowIfCancelled();
        auto work = action(token);
        co_return co_await work;
    }
    // Keeps the service alive while work waits for its turn, and makes a cancelled call a cancelled task.
    template <class T> Task<T> Outcome(Task<T> work) {
        auto ended = WhenAny(work);
        co_await ended;
        if (GrpcCallCancellation::IsCancellation(work.Error()))
            throw OperationCanceledException("The operation was canceled.");
        co_return co_await work;
    }

    bool HasFile(const std::string& path) const;
    Task<std::optional<std::string>> ReadFile(Definition definition, CancellationToken token);  // none: there is none
    Task<void> WriteFile(Definition definition, std::string localJson, CancellationToken token);
    static StorageObjectPtr CreateDefault(StorageType type);
    StorageObjectPtr Cached(StorageType type) const;  // or none
    void Cache(const StorageObjectPtr& record);  // unless its type has an entry, or the cache is off
    void RestoreCacheEntry(StorageType type, const StorageObjectPtr& before);

    Task<void> InvalidatePreviousUserInternalAsync();
    Task<void> EnsureLocalDataOwnedByCurrentUserAsync();
    Task<std::string> ReadStorageOwnerAsync();
    Task<void> WriteStorageOwnerAsync(std::string userId);
    void ClearPersistentData();
    Task<void> WipeAsync();
    void ClearCaches();
    Task<void> DeleteInternalAsync(Definition definition, CancellationToken token);
    Task<void> FinishShutdownAsync(Task<void> drained, bool clearData);

    // ---- StorageService.Load.cpp

    Task<StorageObjectPtr> LoadOwnedAsync(Definition definition, CancellationToken token);
    Task<StorageObjectPtr> LoadSharedAsync(Definition definition, CancellationToken token);
    Task<LoadResult> LoadAsyncInternalWithResult(Definition definition, CancellationToken token, bool tryRemote = true);
    Task<LoadResult> LoadLocalAsync(Definition definition, double start, CancellationToken token);
    Task<StorageObjectPtr> RecoverAsync(Definition definition, SyncedStorageObject remote, CancellationToken token);
    Task<StorageObjects> LoadBatchAsync(Definitions definitions, CancellationToken token);
    Task<StorageObjects> RecoverBatchAsync(Definitions definitions, CancellationToken token);
    static StorageObjectPtr Absorb(Definition definition, const SyncedStorageObject& remote);

    // ---- StorageService.Remote.cpp: the server's copies, also of other players

    Task<StorageObjects> GetObjectsAsyncInternal(
        Definitions definitions, bool persist, bool createDefaultIfMissing, CancellationToken token);
    Task<StorageObjects> GetRemoteObjectsAsyncInternal(
        std::string sessionToken, Definitions definitions, bool createDefaultIfMissing, CancellationToken token);
    Task<void> WriteAndCacheAsync(Definition definition, StorageObjectPtr record, CancellationToken token);
    const UserObjectDefinition& GetUserDefinitionByType(StorageType type) const;
    const UserObjectDefinition& GetUserDefinitionByKey(const std::string& key) const;
    Task<StorageObjectPtr> ReadUserObjectAsync(UserObjectId id, StorageType type, CancellationToken token);
    Task<UserStorageObjects> ReadUserObjectsAsync(
        std::vector<UserObjectId> ids, StorageType type, CancellationToken token);
    StorageObjectPtr TryReadUserObject(const UserObject& object, StorageType type) const;

    // ---- StorageService.Flush.cpp and .Dirty.cpp

    struct FlushOperation;
    enum class SaveSkip { None, OperationCache, HashCache, DiskCompare };
    void ValidateFlushObject(const StorageObject& record) const;
    Task<FlushResult> FlushManySingleBatchAsync(
        Records objects, CancellationToken token, DirtyVersions dirtyVersionsAtStart = {});
    Task<FlushResult> FlushManyInBatchesAsync(
        Records objects, CancellationToken token, DirtyVersions dirtyVersionsAtStart = {});
    Task<FlushResult> FlushThenDrainAsync(Task<FlushResult> writeTask);
    Task<FlushResult> WriteAtOnceAsync(Records objects, DirtyVersions dirtyVersionsAtStart, CancellationToken token);
    Task<FlushResult> FlushInternalWithResult(
        Records objects, DirtyVersions dirtyVersionsAtStart, CancellationToken token);
    Task<FlushResult> FlushPassAsync(FlushOperation* operation);
    Task<void> SaveForFlushAsync(FlushOperation* operation, StorageObjectPtr record);
    Task<SaveSkip> SaveLocalAsync(Definition definition, std::string localJson, CancellationToken token);
    Task<FlushResult> PutAsync(FlushOperation* operation);
    Task<FlushResult> SynchronizeForFlushAsync(FlushOperation* operation);
    Task<void> ConfirmPutAsync(FlushOperation* operation);
    void NotifyWriteResults(const FlushOperation& operation, bool success) const;
    bool IsUnsent(const StorageObject& record) const;
    static FlushResult MergeFlushResults(const std::optional<FlushResult>& current, const FlushResult& next);
    void RecordFlushMetrics(const FlushOperation& operation, int elapsedMs);

    void ThrowIfCannotMarkDirty(StorageType type) const;
    void ClearDirtyForSuccessfulFlush(const Records& objects, const DirtyVersions& versionsAtStart, FlushStatus status);
    Task<void> RunFlushDirtyNowChainAsync(TaskSource<FlushResult> chain);

    // ---- StorageService.Recovery.cpp: after a put that failed or was refused

    struct SequenceConflictCandidate;
    Task<bool> RetryFlush(FlushOperation* operation, FlushResult result);
    Task<bool> DelayFlushRetryAsync(FlushOperation* operation);
    Task<void> WaitOutRetryAsync(Task<void> delay, const char* work, int capMs, CancellationToken token);
    Task<bool> RetrySequenceOutOfOrderAsync(FlushOperation* operation, std::map<std::string, int64_t> mismatches);
    Task<std::optional<RemoteObjects>> TryFetchAsync(Definitions definitions, CancellationToken token);
    static StorageObjectPtr TryReadServerCopy(Definition definition, const SyncedStorageObject& remote);
    Task<void> FastForwardForFlushAsync(FlushOperation* operation, SequenceConflictCandidate candidate);
    Task<void> ResolveForFlushAsync(FlushOperation* operation, std::vector<SequenceConflictCandidate> diverged);
    Task<bool> TryAdoptRemoteChangeAsync(FlushOperation* operation, SequenceConflictCandidate candidate);
    static void NoteSent(StorageObject& record, const std::string& hash);
    static void NoteAgreed(StorageObject& record, const std::string& hash);
    static void RecognizeOwnCopy(StorageObject& local, const StorageObject& remote);

    // ---- StorageService.Sync.cpp

    Task<void> SynchronizeCoreAsync(CancellationToken token);
    Task<void> SynchronizeLockedAsync(int64_t syncAttemptId, CancellationToken token);
    Task<void> ReSynchronizeCoreAsync(CancellationToken token);
    Task<void> SynchronizeInternalAsync(int64_t syncAttemptId, CancellationToken token);
    Task<void> RunSyncProtocolAsync(int64_t syncAttemptId, CancellationToken token);
    Task<SynchronizeResult> SynchronizeRpcWithRetryAsync(CancellationToken token);
    Task<void> ApplyServerOverridesAsync(SynchronizeResult answer, int64_t syncAttemptId, CancellationToken token);
    Task<bool> HasLostRecordAsync(Definition definition, int64_t serverSequence, CancellationToken token);
    Task<void> CompleteSynchronizationAsync(SynchronizeResult answer, CancellationToken token);
    Task<StorageObjectPtr> PrepareForSyncAsync(Definition definition, CancellationToken token);
    Task<void> RecordAgreementAsync(Definition definition, StorageObjectPtr sent);
    void ReleaseSyncWaiters(std::optional<SyncWaitResult> result);  // none: as cancelled

    // ---- StorageService.Conflicts.cpp

    struct Gathering;
    Task<void> ResolveAndApplySyncConflictsAsync(
        RemoteObjects remoteObjects, ServerOverrides serverOverrides, int64_t syncAttemptId, CancellationToken token);
    Task<void> GatherAsync(Gathering* gathering, std::string key, SyncedStorageObject remote, CancellationToken token);
    Task<StorageObjectPtr> LocalObjectAsync(Definition definition, CancellationToken token);  // or none
    Task<bool> StillQualifiesForFastForwardAsync(
        Definition definition, SyncedStorageObject remote, CancellationToken token);
    Task<ConflictResolution> ResolveConflictAsync(std::vector<ConflictInfo> conflicts, CancellationToken token);

    struct ConflictResolutionNotification {
        ConflictResolution resolution;
        std::vector<std::string> keys;
        bool deferUntilInitialized;
        int64_t syncAttemptId;  // 0: that of a flush
    };
    void EnqueueConflictResolutionNotification(
        ConflictResolution resolution, std::vector<std::string> keys, int64_t syncAttemptId);
    void ClearPendingConflictNotifications();
    void DropConflictNotificationsOfAttempt(int64_t syncAttemptId);
    void MarkConflictNotificationsDeliverable(int64_t syncAttemptId);
    bool ConflictNotificationQueueContainsAttempt(int64_t syncAttemptId) const;
    bool HasDeliverableConflictNotification() const;
    Task<void> TryDrainConflictNotificationsAsync();

    // ---- StorageService.Apply.cpp: the server's state into file and shared instance

    // What the server has for one key; either part may be missing.
    struct ServerChange {
        std::string key;
        std::optional<SyncedStorageObject> remote;
        std::optional<OverrideObject> serverOverride;
    };
    static std::map<std::string, ServerChange> ChangesOf(
        const RemoteObjects& remoteObjects, const ServerOverrides& serverOverrides);
    // These three log their failures and are false then, but for an override that can't be stored.
    Task<bool> ApplyRemoteChangeAsync(ServerChange change, CancellationToken token);
    Task<bool> ApplyLocalWithRemoteSequenceAsync(ServerChange change, CancellationToken token);
    Task<bool> ProcessServerOverrideAsync(ServerChange change, CancellationToken token);
    Task<bool> MergeServerChangeAsync(Definition definition, ServerChange change, CancellationToken token);
    Task<bool> KeepLocalAsync(Definition definition, ServerChange change, CancellationToken token);
    Task<bool> LogFailureOf(Task<bool> work, std::string message, bool hasOverride);
    Task<std::string> LocalJsonAsync(Definition definition, CancellationToken token);  // empty: there is none
    Task<void> CommitAsync(Definition definition, StorageObjectPtr record, CancellationToken token);
    std::string UpdateShared(Definition definition, StorageObject& shared, const StorageObject& record);

    // ---- State

    std::shared_ptr<INakamaApiService> apiService;
    std::shared_ptr<ISyncedStorageClient> client;
    std::shared_ptr<IIdentityService> identityService;
    std::shared_ptr<ICompressedFileSystem> compressedFileSystem;
    std::shared_ptr<IStorageTypeRegistry> storageTypeRegistry;
    ICloudStorageSettings settings;
    std::shared_ptr<StorageTrackerRegistry> trackerRegistry;
    std::shared_ptr<IConnectivityService> connectivityService;  // or none
    bool objectCacheEnabled = true;

    std::deque<StorageObjectDefinition> typeRegistry;  // in the order of the registry
    std::vector<UserObjectDefinition> userTypeRegistry;
    std::string localStoragePath;  // empty in a run that leaves nothing behind
    std::string ownershipVerifiedUserId;
    int invalidationDepth = 0;

    Executor rwLock;  // none after a shutdown
    Task<void> draining = Task<void>::FromResult();  // the end of the executors before it, and of their wipe
    Task<void> atOnce = Task<void>::FromResult();  // the end of all work past the lock
    int shutdownCount = 0;
    bool disposed = false;
    std::vector<TaskSource<SyncWaitResult>> syncWaiters;

    StorageObjects objectCache;  // an entry without a record is being loaded
    std::vector<std::weak_ptr<StorageObject>> uncachedRecords;  // without the cache: a wipe marks those, too
    LruCache<std::string, std::string> jsonHashCache{128};  // of each key's file
    std::optional<std::map<std::string, std::string>> serializationCache;  // during a flush: each key's file
    std::set<std::string> unwrittenKeys;  // since their last write failed, which was logged once

    DirtyVersions dirtyTypes;
    std::optional<TaskSource<FlushResult>> flushNowChain, flushNowNext;
    bool flushNowRearm = false, flushNowInTrailingPass = false;
    int64_t flushCount = 0, flushTotalMs = 0;
    std::map<SaveSkip, int64_t> skipCounts;  // of flushes that had one

    std::shared_ptr<IConflictResolver> conflictResolverInstance;
    int64_t lastSyncAttemptId = 0;
    std::set<int64_t> completedSyncAttempts;  // while notifications of theirs wait
    std::deque<ConflictResolutionNotification> pendingConflictNotifications;
    bool conflictNotificationDrainRunning = false;
};

}
