// A device that becomes master sorts the server's records against its own, and tells an observer what was decided.
#include "backend/storage/StorageService.h"
#include "backend/core/Errors.h"
#include "backend/storage/StorageAncestorHash.h"
#include "backend/storage/SyncedStorageSerializer.h"

namespace Nakama {

// Keys by what becomes of them. The others go the way of the conflicts.
struct StorageService::Gathering {
    std::vector<std::string> toIgnore;          // the server's copy is older
    // Keys whose records the classifier could settle alone: autoFastForward takes the server's
    // copy after one more check, autoKeepLocal keeps the local content and adopts the server's
    // sequence. A key is on one list at most.
    std::vector<std::string> autoFastForward, autoKeepLocal;
    std::vector<ConflictInfo> conflicts;
};

// Sorts first and applies afterwards: each settled key is taken out of changes as it is handled,
// so the loop at the end meets only the real conflicts and what no list claimed. The observer's
// entry is queued last, once everything has been applied.
Task<void> StorageService::ResolveAndApplySyncConflictsAsync(
    RemoteObjects remoteObjects, ServerOverrides serverOverrides, int64_t syncAttemptId, CancellationToken token) {
    Gathering gathering;
    for (const auto& [key, remote] : remoteObjects) {
        auto gathered = GatherAsync(&gathering, key, remote, token);
        co_await gathered;
    }
    for (const std::string& key : gathering.toIgnore) remoteObjects.erase(key);     // their overrides still apply
    std::map<std::string, ServerChange> changes = ChangesOf(remoteObjects, serverOverrides);

    for (const std::string& key : gathering.autoFastForward) {
        // extract both reads the change and removes it, so the last loop can't apply it a second
        // time. This relies on ChangesOf having an entry with a remote for each key left in
        // remoteObjects: mapped() on an empty node is undefined.
        const ServerChange change = changes.extract(key).mapped();
        auto checking = StillQualifiesForFastForwardAsync(GetDefinitionByKey(key), *change.remote, token);
        const bool qualifies = co_await checking;
        if (!qualifies)
            Log().Info("Fast-forward classification for " + key +
                       " went stale; preserving local content instead of force-applying remote.");
        auto applying =
            qualifies ? ApplyRemoteChangeAsync(change, token) : ApplyLocalWithRemoteSequenceAsync(change, token);
        co_await applying;
    }
    for (const std::string& key : gathering.autoKeepLocal) {
        auto keeping = ApplyLocalWithRemoteSequenceAsync(changes.extract(key).mapped(), token);
        if (const bool isKept = co_await keeping; !isKept)
            Log().Warn("Failed to apply local-with-remote-sequence for remote-unchanged key " + key +
                       "; local content is unaffected, sequence bookkeeping will retry on the next flush/sync.");
    }

    // Also holds for changes that aren't conflicts in the strict sense, such as a payload that
    // couldn't be read or a record with no local copy. Without conflicts nobody is asked and these
    // take the server's side; with some, they follow the resolver's answer.
    ConflictResolution resolution = ConflictResolution::UseRemote;
    std::vector<std::string> decidedKeys;
    if (!gathering.conflicts.empty()) {
        auto resolving = ResolveConflictAsync(gathering.conflicts, token);
        resolution = co_await resolving;
    }
    for (const ConflictInfo& conflict : gathering.conflicts) {
        decidedKeys.push_back(conflict.key);
        trackerRegistry->NotifyConflictResolved(conflict.key, resolution, 0);
    }
    for (const auto& [key, change] : changes) {
        auto applying = resolution == ConflictResolution::UseLocal ? ApplyLocalWithRemoteSequenceAsync(change, token)
                                                                   : ApplyRemoteChangeAsync(change, token);
        co_await applying;
    }
    if (!decidedKeys.empty()) EnqueueConflictResolutionNotification(resolution, decidedKeys, syncAttemptId);
}

// Puts the key on one list or on none. Each early co_return but the one for an older copy leaves
// it unlisted, and so in the last loop of ResolveAndApplySyncConflictsAsync. The gathering must
// outlive the task, which holds as the caller awaits each task before the next.
Task<void> StorageService::GatherAsync(
    Gathering* gathering, std::string key, SyncedStorageObject remote, CancellationToken token) {
    const Definition definition = TryGetDefinitionByKey(key);
    if (!definition || definition->localOnly) {
        Log().Info((definition ? "Skipping conflict resolution for LocalOnly key "
                               : "Skipping conflict resolution for unknown key ") +
                   key);
        co_return;
    }
    StorageObjectPtr remoteObject, localObject;
    std::string unreadable = "Cannot pre-deserialize payload for conflict gathering on " + key;
    try {
        remoteObject = SyncedStorageSerializer::Deserialize(definition->type, remote.data);
        unreadable = "Cannot deserialize local data for " + key + " during conflict gathering";
        auto reading = LocalObjectAsync(definition, token);
        localObject = co_await reading;
    } catch (...) {
        const std::exception_ptr error = Caught();
        if (IsJsonError(error)) Log().Warn(unreadable + "; deferring to resilient merge. Error: " + MessageOf(error));
        else Log().Exception(error, "Error preparing conflict for " + key);
    }
    if (!remoteObject || !localObject) co_return;

    remoteObject->sequence = remote.sequence;
    // Strictly older only: remote 4 against local 5 is ignored, while 5 against 5 goes on to
    // Classify, since equal sequences may still carry different content.
    if (remote.sequence < localObject->sequence) {
        gathering->toIgnore.push_back(key);
        Log().InfoFormat("Remote object for {0} is older than local (Remote: {1}, Local: {2}). Ignoring remote.", key,
            remote.sequence, localObject->sequence);
        co_return;
    }
    RecognizeOwnCopy(*localObject, *remoteObject);
    const StorageConflictClassification kind = StorageConflictClassifier::Classify(*localObject, *remoteObject);
    // A tracking reason means that the pair can be settled without the resolver; IsFastForwardable
    // then picks the list. Without a reason the pair becomes a conflict for the resolver.
    if (const auto reason = StorageConflictClassifier::TryGetTrackingReason(kind)) {
        (StorageConflictClassifier::IsFastForwardable(kind) ? gathering->autoFastForward : gathering->autoKeepLocal)
            .push_back(key);
        trackerRegistry->NotifyConflictAutoResolved(key, *reason, 0);
    } else
        gathering->conflicts.push_back(
            {key, localObject, remoteObject, localObject->sequence, remote.sequence, remote.updatedAtUnix});
}

// The shared instance, else that of the file.
Task<StorageObjectPtr> StorageService::LocalObjectAsync(Definition definition, CancellationToken token) {
    // The shared instance comes first as it may hold changes that no flush has written yet.
    if (const StorageObjectPtr shared = Cached(definition->type)) co_return shared;
    auto reading = ReadFile(definition, token);
    const std::optional<std::string> text = co_await reading;
    co_return text ? SyncedStorageSerializer::DeserializeText(definition->type, *text) : nullptr;
}

// The game may have changed the shared instance while the others were looked at.
Task<bool> StorageService::StillQualifiesForFastForwardAsync(
    Definition definition, SyncedStorageObject remote, CancellationToken token) {
    StorageObjectPtr local;
    try {
        auto reading = LocalObjectAsync(definition, token);
        local = co_await reading;
    } catch (...) {
        // Unreadable is no reason to keep it: that would put it over the server's newer copy.
        Log().Exception(Caught(), "Error re-validating fast-forward classification for " + definition->key);
        co_return true;
    }
    co_return !local || StorageConflictClassifier::IsFastForwardable(StorageConflictClassifier::Classify(
                            *local, *SyncedStorageSerializer::Deserialize(definition->type, remote.data)));
}

// The resolver is made on first need and kept, because TryDrainConflictNotificationsAsync later
// looks for the observer in this same instance. With no resolver the server's side wins.
Task<ConflictResolution> StorageService::ResolveConflictAsync(
    std::vector<ConflictInfo> conflicts, CancellationToken token) {
    if (!conflictResolverInstance) conflictResolverInstance = storageTypeRegistry->ConflictResolver();
    if (!conflictResolverInstance) return Task<ConflictResolution>::FromResult(ConflictResolution::UseRemote);
    return conflictResolverInstance->Resolve(std::move(conflicts), std::move(token));
}

// ---- Decisions wait in a queue until their synchronisation has completed; the first one holds back all others.

void StorageService::EnqueueConflictResolutionNotification(
    ConflictResolution resolution, std::vector<std::string> keys, int64_t syncAttemptId) {
    pendingConflictNotifications.push_back({resolution, std::move(keys), !IsSynced(), syncAttemptId});
}

void StorageService::ClearPendingConflictNotifications() {
    pendingConflictNotifications.clear();
    completedSyncAttempts.clear();
}

// The dropped entry may have been the head that held back the others, hence the new drain.
void StorageService::DropConflictNotificationsOfAttempt(int64_t syncAttemptId) {
    std::erase_if(
        pendingConflictNotifications, [&](const auto& entry) { return entry.syncAttemptId == syncAttemptId; });
    TryDrainConflictNotificationsAsync().Forget("Conflict-resolution notifications");
}

// An id is kept only while an entry waits for it. The drain removes it together with that
// attempt's last entry, so an id without entries would stay in the set.
void StorageService::MarkConflictNotificationsDeliverable(int64_t syncAttemptId) {
    if (ConflictNotificationQueueContainsAttempt(syncAttemptId)) completedSyncAttempts.insert(syncAttemptId);
}

bool StorageService::ConflictNotificationQueueContainsAttempt(int64_t syncAttemptId) const {
    return std::ranges::count(
               pendingConflictNotifications, syncAttemptId, &ConflictResolutionNotification::syncAttemptId) > 0;
}

// Looks at the head alone. With entries of attempts 7 and 8 queued in this order, completing 8
// delivers nothing until 7 has completed too or been dropped. An id of 0 means no attempt: such an
// entry waits for IsSynced() only if it was queued before that held.
bool StorageService::HasDeliverableConflictNotification() const {
    if (pendingConflictNotifications.empty()) return false;
    const ConflictResolutionNotification& head = pendingConflictNotifications.front();
    return head.syncAttemptId ? completedSyncAttempts.contains(head.syncAttemptId)
                              : !head.deferUntilInitialized || IsSynced();
}

Task<void> StorageService::TryDrainConflictNotificationsAsync() {
    // One drain at a time, so that entries are told in order. A second caller returns at once and
    // loses nothing, because the running loop looks at the queue again after each observer call.
    if (std::exchange(conflictNotificationDrainRunning, true)) co_return;
    while (HasDeliverableConflictNotification()) {
        // Taken out before the observer is awaited, since the queue may be cleared or grow
        // meanwhile and a reference into it would not hold.
        const ConflictResolutionNotification entry = std::move(pendingConflictNotifications.front());
        pendingConflictNotifications.pop_front();
        // With two entries of attempt 7, the first leaves the id in place and the second, being
        // the last, removes it.
        if (!ConflictNotificationQueueContainsAttempt(entry.syncAttemptId))
            completedSyncAttempts.erase(entry.syncAttemptId);
        if (!conflictResolverInstance)
            Log().Debug("Dropped conflict-resolution notification: resolver cache is null (wiped/reset).");
        const auto observer = std::dynamic_pointer_cast<IConflictResolutionObserver>(conflictResolverInstance);
        if (!observer) continue;
        // An observer that throws must not stop the drain: the flag would stay set and later
        // entries would never be told.
        try {
            auto telling = observer->OnConflictResolutionApplied(entry.resolution, entry.keys, CancellationToken());
            co_await telling;
        } catch (...) {
            Log().Exception(std::current_exception(), "IConflictResolutionObserver threw");
        }
    }
    conflictNotificationDrainRunning = false;
}

}
