/*
 * Passes each event of the storage to the registered trackers, and keeps their failures away from
 * the storage. Register fills one list; every Notify method names a tracker method and gives it to
 * Tell with the arguments. Tell walks a copy of the list and calls those trackers that have the
 * method's interface, so conflict events that were settled reach only some of them. What a tracker
 * throws is logged, and the next one is still told.
 */
#include "backend/storage/StorageTrackers.h"

#include "backend/core/Errors.h"
#include "backend/storage/IStorageService.h"
#include "sdk/DravikLog.h"

namespace Nakama {

LogCategory& CloudStorageLogger::Service() { return PackageLog("CloudStorageLogger", "Service"); }
LogCategory& CloudStorageLogger::Presence() { return PackageLog("CloudStorageLogger", "Presence"); }

// Call it from inside a catch block: it logs the exception being handled, and elsewhere there is
// none.
void LogStorageSubscriberFailure(const char* eventName) {
    CloudStorageLogger::Service().Exception(std::current_exception(), std::string(eventName) + " subscriber threw");
}

void StorageTrackerRegistry::Register(std::shared_ptr<IStorageEventTracker> tracker) {
    // Refused here, at the caller's mistake, so that Tell needn't expect null. A tracker
    // registered twice is told twice.
    if (!tracker) throw ArgumentNullException("tracker");
    trackers.push_back(std::move(tracker));
}

// The method's parameters and the arguments are deduced apart, because they differ: const
// std::string& in the one is std::string in the other. The arguments stay const, as every tracker
// gets the same ones.
template <class Tracker, class... Parameters, class... Args>
void StorageTrackerRegistry::Tell(const char* name, void (Tracker::*method)(Parameters...), const Args&... args) const {
    // A tracker may register another while it is being told, which could move the list under the
    // loop. The newcomer hears from the next event on.
    const std::vector<std::shared_ptr<IStorageEventTracker>> snapshot = trackers;
    for (const std::shared_ptr<IStorageEventTracker>& any : snapshot) {
        try {
            // The class of the method decides the cast. For IStorageConflictEventTracker it goes
            // sideways to the object's other base, and gives null, thus no call, when there is
            // none.
            if (auto* tracker = dynamic_cast<Tracker*>(any.get())) (tracker->*method)(args...);
        } catch (...) {
            CloudStorageLogger::Service().Exception(
                std::current_exception(), std::string("StorageEventTracker failed on ") + name);
        }
    }
}

void StorageTrackerRegistry::NotifyReadResult(
    const std::string& objectType, int durationMs, int sizeBytes, bool notFound, bool success) const {
    Tell("TrackReadResult", &IStorageEventTracker::TrackReadResult, objectType, durationMs, sizeBytes, notFound,
        success);
}
void StorageTrackerRegistry::NotifyWriteResult(
    const std::string& objectType, int durationMs, int sizeBytes, bool success) const {
    Tell("TrackWriteResult", &IStorageEventTracker::TrackWriteResult, objectType, durationMs, sizeBytes, success);
}
void StorageTrackerRegistry::NotifyConflictOnWrite(
    const std::string& objectType, int64_t attemptSequence, int64_t serverSequence, int retryIndex) const {
    Tell("TrackConflictOnWrite", &IStorageEventTracker::TrackConflictOnWrite, objectType, attemptSequence,
        serverSequence, retryIndex);
}
// Errors carry no stack; the chain of their causes stands in its place.
void StorageTrackerRegistry::NotifyCriticalError(
    const std::string& errorType, const std::exception_ptr& error, bool userDataSafe) const {
    // The type is the caller's own word and isn't taken from the error.
    Tell("TrackCriticalError", &IStorageEventTracker::TrackCriticalError, errorType, MessageOf(error),
        DescribeFully(error), userDataSafe);
}
void StorageTrackerRegistry::NotifySyncWaitCompleted(
    const std::string& syncingInstallationId, int totalRetries, int totalWaitMs) const {
    Tell("TrackSyncWaitCompleted", &IStorageEventTracker::TrackSyncWaitCompleted, syncingInstallationId, totalRetries,
        totalWaitMs);
}
void StorageTrackerRegistry::NotifyConflictAutoResolved(
    const std::string& objectType, const std::string& reason, int retryIndex) const {
    Tell("TrackConflictAutoResolved", &IStorageConflictEventTracker::TrackConflictAutoResolved, objectType, reason,
        retryIndex);
}
void StorageTrackerRegistry::NotifyConflictResolved(
    const std::string& objectType, ConflictResolution resolution, int retryIndex) const {
    Tell("TrackConflictResolved", &IStorageConflictEventTracker::TrackConflictResolved, objectType, resolution,
        retryIndex);
}

}
