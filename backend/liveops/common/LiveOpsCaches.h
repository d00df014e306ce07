// The stored records of a live-ops service, from their loading to their wipe. Main thread.
#pragma once
#include "backend/liveops/common/LiveOpsEvent.h"
#include "backend/storage/IStorageService.h"

namespace Nakama {

class INakamaServer;

// One of a service's records, and what the log says of it.
struct CachedRecordKind {
    StorageType type = nullptr;
    const char* loadFailed = "";                // before the failure's message
    const char* flushFailed = "";               // the same
    const char* flushCancelled = "";
    // Set for a journal, which is never written over unread: adds what is stored to what was noted meanwhile.
    void (*merge)(const StorageObject& stored, StorageObject& noted) = nullptr;
};

// One record of one player, shared by a service and its handlers. Who changes it asks for a flush; the change counts as
// unsaved until a write succeeds. A handler that outlives the player can't reach the next one's record through it.
class CachedRecord : public std::enable_shared_from_this<CachedRecord> {
public:
    CachedRecord(CachedRecordKind kind, LogSource log, std::shared_ptr<IStorageService> storage,
        std::shared_ptr<INakamaServer> server);
    Task<void> LoadAsync();  // one that can't be read starts empty; only a cancellation fails

    StorageObject& Get() const { return *record; }
    bool IsGone() const;  // wiped, or another player has signed in
    bool IsUnread() const { return isUnread; }  // a journal that can't tell yet what was noted before this start

    void RequestFlush();  // all requests during a write cost one more
    Task<void> LastFlushTask() const { return currentFlush; }  // of those requests; never fails
    Task<void> FlushImmediatelyAsync();  // fails when the record isn't stored
    Task<void> CatchUpAsync();  // repeats a read or write that failed; never fails

private:
    Task<void> FlushLoopAsync();
    Task<void> MergeStoredAsync();

    CachedRecordKind kind;
    LogSource log;
    std::shared_ptr<IStorageService> storage;
    std::shared_ptr<INakamaServer> server;
    StorageObjectPtr record;
    std::string owner;  // empty when it was loaded before a sign-in
    bool isUnread = false, isUnsaved = false, isFlushRequested = false;
    bool isFailureTold = false;  // to the log: once, until a write succeeds
    Task<void> currentFlush = Task<void>::FromResult();
};

// A CachedRecord with its type: `cache->dataByContainerId` is the record's, `cache.Stored()` its place in the storage.
template <class T> class Cached {
public:
    Cached(std::shared_ptr<CachedRecord> stored = nullptr) : stored(std::move(stored)) {}
    explicit operator bool() const { return stored != nullptr; }
    T* operator->() const { return &static_cast<T&>(stored->Get()); }
    CachedRecord& Stored() const { return *stored; }

private:
    std::shared_ptr<CachedRecord> stored;
};

// Loads a service's records once for each player, runs its binds one after another, and tells it when the records were
// wiped. The storage's notice only sets a mark, which the service applies at its next operation and never in a bind.
class LiveOpsCaches : public std::enable_shared_from_this<LiveOpsCaches> {
public:
    static constexpr int MaxCacheLoadAttempts = 5;
    struct Rules {
        const char* feature = "";  // "Battle Pass"
        LogSource log = nullptr;
        std::vector<CachedRecordKind> records;
        bool heedsEveryWipe = false;  // else only one of its own types, or of everything
        const char* bindAborted = "";
        const char* bindingsDropped = "";
        const char* loadName = "cache load";
    };
    static std::shared_ptr<LiveOpsCaches> Create(
        Rules rules, std::shared_ptr<IStorageService> storage, std::shared_ptr<INakamaServer> server);

    template <class T> Cached<T> Get() const { return Find(StorageTypeOf<T>()); }  // none while not loaded
    int CurrentCacheGeneration() const { return generation; }  // rises whenever records are dropped
    Task<void> EnsureCachesLoadedAsync();  // ends without records after the shutdown
    void ApplyPendingInvalidation();
    Task<void> CatchUpAsync();  // of all records
    Event<> onDeleted;  // the service drops its handlers

    // The body runs after all earlier ones, with the records loaded and caught up; after each of its waits it asks
    // BindCachesAreGone. Once IgnoreBinds was called, no more bodies start.
    Task<void> Bind(Callback<Task<void>()> body);
    bool BindCachesAreGone();
    Task<void> WhenBindsEnded() const;  // never fails
    void IgnoreBinds() { isShutDown = true; }
    bool IsShutDown() const { return isShutDown; }

    Task<void> ShutdownAsync();  // writes what is unsaved and lets the records go

private:
    using Records = std::vector<std::shared_ptr<CachedRecord>>;
    std::shared_ptr<CachedRecord> Find(StorageType type) const;
    bool AreDeleted() const;
    Task<void> LoadCachesAsync();
    Task<void> BindAfterAsync(Task<void> previous, Callback<Task<void>()> body);
    void HandleStorageInvalidated(const StorageTypes& invalidatedTypes);
    Records Drop();

    Rules rules;
    std::shared_ptr<IStorageService> storage;
    std::shared_ptr<INakamaServer> server;
    Records records;  // all, in the order of the rules, or none
    Task<void> cacheLoad;
    Task<void> currentBind = Task<void>::FromResult();
    int generation = 0;
    bool isInvalidated = false, isBinding = false, isShutDown = false;
};

}
