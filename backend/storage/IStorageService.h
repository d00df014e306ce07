#pragma once
#include "backend/storage/StorageObject.h"
#include "engine/async/Task.h"
#include "engine/base/Event.h"
#include "engine/base/Exceptions.h"
#include <map>

namespace Nakama {

enum class FlushStatus {
    Success,                                    // in the file and on the server
    SuccessLocalOnly,                           // a local-only record, or the storage isn't synced yet
    SuccessAfterSync,  // a synchronisation took its place, in which the server's copy may have won
    LocalSavedRemoteFailed,
    SequenceOutOfOrder,
    Skipped,  // nothing to write or send; also when the server's copy won
    Failed  // only from FlushDirtyNow
};
struct FlushResult {
    FlushStatus status = FlushStatus::Success;
    std::string errorMessage;  // empty on success
    std::exception_ptr exception;
    std::map<std::string, int64_t> sequenceMismatches;  // the server's sequences, with SequenceOutOfOrder
};

// A record's file couldn't be written, so nothing was sent either.
class FailedToSaveLocalError : public Exception {
public:
    FailedToSaveLocalError(std::string message, StorageObjectDefinition definition, std::exception_ptr inner)
        : Exception(std::move(message), std::move(inner)), definition(std::move(definition)) {}
    const char* TypeName() const override { return "FailedToSaveLocalError"; }
    const StorageObjectDefinition& Definition() const { return definition; }

private:
    StorageObjectDefinition definition;
};

enum class SyncWaitResult { Synced, Failed };

using StorageTypes = std::vector<StorageType>;

// Records by their type.
struct StorageObjects : std::map<StorageType, StorageObjectPtr> {
    template <class T> std::shared_ptr<T> Get() const {  // or none
        const auto found = find(StorageTypeOf<T>());
        return found == end() ? nullptr : std::static_pointer_cast<T>(found->second);
    }
};
using UserStorageObjects = std::map<std::string, std::vector<StorageObjectPtr>>;  // by user id

void LogStorageSubscriberFailure(const char* eventName);  // within a catch block

// An Event whose failing subscribers go to the storage's log. While it is latched, a new one is called at once.
template <class... Args> class StorageEvent : public Event<Args...> {
public:
    explicit StorageEvent(const char* name) : name(name) {}
    template <class... Subscriber> void Add(Subscriber... subscriber) {
        Event<Args...>::Add(subscriber...);
        if constexpr (sizeof...(Args) == 0)
            if (isLatched) Call(EventHandler(this->handlers->back()));
    }
    void Raise(Args... args) const {
        if (const auto snapshot = this->handlers)
            for (const EventHandler& handler : *snapshot) Call(handler, args...);
    }
    void operator()(Args... args) const { Raise(args...); }
    bool isLatched = false;

private:
    void Call(const EventHandler& handler, Args... args) const {
        if (!this->CanRun(handler)) return;
        const std::shared_ptr<void> keepAlive = handler.shared.lock();
        try {
            reinterpret_cast<typename StorageEvent::Caller>(handler.call)(handler, args...);
        } catch (...) {
            LogStorageSubscriberFailure(name);
        }
    }
    const char* name;
};

// Typed records in files of the signed-in user, the shareable ones in step with the server. StorageModule hands it
// out. Main thread. Wrong arguments and a wrong state throw at the call, the rest fails the task.
// Each sign-in and session recovery synchronises anew: that cancels what is running, and for a moment calls throw
// "Storage service has been shut down". Callers try again.
//     auto loading = storage->LoadAsync<StorageKeyValueStore>();
//     auto values = co_await loading;
//     values->SetInt("level", 7);
//     auto saving = storage->Flush(values);
class IStorageService {
public:
    virtual ~IStorageService() = default;

    // ---- Synchronising

    virtual bool IsSynced() const = 0;  // only then do loads and flushes reach the server
    virtual Task<void> SynchronizeAsync(CancellationToken token = {}) = 0;
    virtual Task<void> ReSynchronizeAsync() = 0;
    virtual Task<void> EnsureSyncedAsync(CancellationToken token = {}) = 0;  // whichever of the two is due
    virtual Task<SyncWaitResult> WaitUntilSyncedAsync(CancellationToken token = {}) = 0;

    // Subscribers run outside the lock. A logout drops those of the first two.
    StorageEvent<> onSynced{"OnSynced"};  // at once for who comes later
    StorageEvent<const std::exception_ptr&> onSyncFailed{"OnSyncFailed"};
    // The local data were wiped, for a logout or another user: drop the records of these types and load them anew.
    StorageEvent<const StorageTypes&> onStorageInvalidated{"OnStorageInvalidated"};
    virtual bool IsInvalidating() const = 0;

    // ---- Loading: the file, else the server's copy, else a default. All callers share one instance.

    virtual bool IsLoaded(StorageType type) const = 0;
    virtual Task<StorageObjectPtr> LoadAsync(StorageType type, CancellationToken token = {}) = 0;
    virtual Task<StorageObjects> LoadsAsync(StorageTypes types, CancellationToken token = {}) = 0;
    template <class T> bool IsLoaded() const { return IsLoaded(StorageTypeOf<T>()); }
    template <class T> Task<std::shared_ptr<T>> LoadAsync(CancellationToken token = {}) {
        return As<T>(LoadAsync(StorageTypeOf<T>(), std::move(token)));
    }

    // ---- The server's copies, as instances of their own. A missing one without a default is a KeyNotFoundException.

    virtual Task<StorageObjects> GetObjectsAsync(
        StorageTypes types, bool persist = false, bool createDefaultIfMissing = true, CancellationToken token = {}) = 0;
    virtual Task<StorageObjects> GetRemoteObjectsAsync(std::string sessionToken, StorageTypes types,
        bool createDefaultIfMissing = true, CancellationToken token = {}) = 0;

    // ---- Saving: the file first, then the server. The instance becomes the shared one.

    virtual Task<FlushResult> Flush(StorageObjectPtr obj, CancellationToken token = {}) = 0;
    virtual Task<FlushResult> FlushMany(std::vector<StorageObjectPtr> objects, CancellationToken token = {}) = 0;
    virtual void MarkDirty(StorageType type) = 0;
    virtual void MarkDirty(const StorageObjectPtr& obj) = 0;
    virtual bool IsDirty(StorageType type) const = 0;
    virtual Task<FlushResult> FlushDirty(CancellationToken token = {}) = 0;
    virtual Task<FlushResult> FlushDirtyNow() = 0;  // joins the one that runs; its task never fails
    template <class T> void MarkDirty() { MarkDirty(StorageTypeOf<T>()); }
    template <class T> bool IsDirty() const { return IsDirty(StorageTypeOf<T>()); }

    // ---- Other players' records

    // None when that player has no such object.
    virtual Task<StorageObjectPtr> GetUserObjectAsync(
        std::string userId, StorageType type, CancellationToken token = {}) = 0;
    virtual Task<UserStorageObjects> GetUserObjectsAsync(
        std::vector<std::pair<std::string, StorageTypes>> userIdTypes, CancellationToken token = {}) = 0;
    virtual Task<UserStorageObjects> GetUserObjectsAsync(
        std::vector<std::string> userIds, StorageType type, CancellationToken token = {}) = 0;
    template <class T> Task<std::shared_ptr<T>> GetUserObjectAsync(std::string userId, CancellationToken token = {}) {
        return As<T>(GetUserObjectAsync(std::move(userId), StorageTypeOf<T>(), std::move(token)));
    }

    // ---- The end

    virtual Task<void> DeleteAsync(StorageType type, CancellationToken token = {}) = 0;  // here and on the server
    template <class T> Task<void> DeleteAsync(CancellationToken token = {}) {
        return DeleteAsync(StorageTypeOf<T>(), std::move(token));
    }
    virtual Task<void> ShutdownAsync(bool clearData) = 0;  // until the next synchronisation
    virtual void Dispose() = 0;

private:
    template <class T> static Task<std::shared_ptr<T>> As(Task<StorageObjectPtr> task) {
        const StorageObjectPtr record = co_await task;
        co_return std::static_pointer_cast<T>(record);
    }
};

}
