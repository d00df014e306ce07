// What the storage tells about its work: to the log, and to the game's analytics.
#pragma once
#include "backend/storage/ConflictResolvers.h"
#include "sdk/LogCategory.h"

namespace Nakama {

struct CloudStorageLogger {
    // Takes the failures of trackers and subscribers, and the storage types that couldn't be
    // resolved.
    static LogCategory& Service();
    static LogCategory& Presence();
};

// objectType is a record's key.
class IStorageEventTracker {
public:
    // Having virtual methods is also what lets the registry ask an object, by dynamic_cast, for
    // the conflict interface.
    virtual ~IStorageEventTracker() = default;
    virtual void TrackReadResult(
        const std::string& objectType, int durationMs, int sizeBytes, bool notFound, bool success) = 0;
    virtual void TrackWriteResult(const std::string& objectType, int durationMs, int sizeBytes, bool success) = 0;
    virtual void TrackConflictOnWrite(
        const std::string& objectType, int64_t attemptSequence, int64_t serverSequence, int retryIndex) = 0;
    // The stackTrace is the described chain of causes, and errorMessage the short message of the
    // same error.
    virtual void TrackCriticalError(const std::string& errorType, const std::string& errorMessage,
        const std::string& stackTrace, bool userDataSafe) = 0;
    virtual void TrackSyncWaitCompleted(
        const std::string& syncingInstallationId, int totalRetries, int totalWaitMs) = 0;
};

// A tracker may be this as well.
class IStorageConflictEventTracker {
public:
    // Not derived from IStorageEventTracker, and Register takes only that one. So a class that
    // wants these events implements both and is registered once.
    virtual ~IStorageConflictEventTracker() = default;
    virtual void TrackConflictAutoResolved(
        const std::string& objectType, const std::string& reason, int retryIndex) = 0;
    virtual void TrackConflictResolved(
        const std::string& objectType, ConflictResolution resolution, int retryIndex) = 0;
};

// Found in DravikServices.
class IStorageTrackerRegistry {
public:
    virtual ~IStorageTrackerRegistry() = default;
    // The only thing offered here: whoever finds the registry can add a tracker, but the Notify
    // methods belong to the concrete class.
    virtual void Register(std::shared_ptr<IStorageEventTracker> tracker) = 0;
};

// Tells all trackers; one that fails is logged and disturbs nobody. Made by the storage module.
class StorageTrackerRegistry final : public IStorageTrackerRegistry {
public:
    // Throws ArgumentNullException on null. There is no way to take a tracker out again.
    void Register(std::shared_ptr<IStorageEventTracker> tracker) override;
    // Like the other Notify methods it calls the trackers directly, in the order they were
    // registered, and returns after the last. A slow tracker holds up the storage.
    void NotifyReadResult(
        const std::string& objectType, int durationMs, int sizeBytes, bool notFound, bool success) const;
    void NotifyWriteResult(const std::string& objectType, int durationMs, int sizeBytes, bool success) const;
    void NotifyConflictOnWrite(
        const std::string& objectType, int64_t attemptSequence, int64_t serverSequence, int retryIndex) const;
    void NotifyCriticalError(const std::string& errorType, const std::exception_ptr& error, bool userDataSafe) const;
    void NotifySyncWaitCompleted(const std::string& syncingInstallationId, int totalRetries, int totalWaitMs) const;
    void NotifyConflictAutoResolved(const std::string& objectType, const std::string& reason, int retryIndex) const;
    void NotifyConflictResolved(const std::string& objectType, ConflictResolution resolution, int retryIndex) const;

private:
    // Defined in the .cpp file, so a new Notify method has to be written there too; from elsewhere
    // the template wouldn't link.
    template <class Tracker, class... Parameters, class... Args>
    void Tell(const char* name, void (Tracker::*method)(Parameters...), const Args&... args) const;
    // Shared ownership: a tracker lives at least as long as the registry.
    std::vector<std::shared_ptr<IStorageEventTracker>> trackers;
};

}
