// What a flush does after a put that failed, or that the server refused for its sequences.
#include "backend/core/ConnectivityAwaiter.h"
#include "backend/storage/FlushOperation.h"
#include "backend/storage/StorageAncestorHash.h"
#include "backend/storage/SyncedStorageSerializer.h"
#include "engine/base/EnumName.h"

namespace Nakama {

// A refused record whose copy on the server has changed.
struct StorageService::SequenceConflictCandidate {
    Definition definition;
    // Kept in its raw form, since adopting the change applies this copy and not the record that
    // was read from it for comparison.
    SyncedStorageObject remoteDto;
    // Its localObject is the flush's own record, not a copy. A sequence set through it is what the
    // next pass sends.
    ConflictInfo conflictInfo;
    int64_t sequenceMismatch;                   // the server's sequence
};

// True for another pass.
Task<bool> StorageService::RetryFlush(FlushOperation* operation, FlushResult result) {
    // Refused sequences need a correction before another pass, while a failed put needs only time.
    // Other statuses end the flush.
    if (result.status == FlushStatus::SequenceOutOfOrder)
        return RetrySequenceOutOfOrderAsync(operation, result.sequenceMismatches);
    if (result.status == FlushStatus::LocalSavedRemoteFailed) return DelayFlushRetryAsync(operation);
    return Task<bool>::FromResult(false);
}

Task<bool> StorageService::DelayFlushRetryAsync(FlushOperation* operation) {
    BackOff& backOff = operation->backOff;
    Task<void> delay;
    int delayMs = 0;
    // TryDelay fills in both the delay and its length, and returns false when no further retry is
    // allowed.
    if (!backOff.TryDelay(delay, delayMs, operation->token)) {
        // Without a single retry made, there is no maximum to report, and the flush ends without
        // this line.
        if (backOff.RetryCount() >= 1)
            Log().ErrorFormat("Maximum retry attempts ({0}) reached, giving up", backOff.MaxRetries());
        co_return false;
    }
    Log().InfoFormat(
        "Retrying flush (attempt {0}/{1}) after {2}ms back-off", backOff.RetryCount(), backOff.MaxRetries(), delayMs);
    auto waiting = WaitOutRetryAsync(delay, "Flush", settings->retryMaxDelayMs, operation->token);
    co_await waiting;
    co_return true;
}

// The delay, then the network, together for no longer than the cap.
Task<void> StorageService::WaitOutRetryAsync(Task<void> delay, const char* work, int capMs, CancellationToken token) {
    // The deadline is set before the delay, so the delay uses up part of the budget. With a cap of
    // 10000 ms and a delay of 4000 ms, about 6000 ms are left to wait for the network.
    const DateTime deadline = ConnectivityAwaiter::StartCycleDeadlineUtc(capMs);
    co_await delay;
    // The deadline is a time of day, so a clock set back during the delay would make the rest look
    // longer. The minimum keeps it within the cap.
    const int remainingMs = std::min(ConnectivityAwaiter::RemainingMs(deadline), capMs);
    // With no connectivity service, a working connection or a spent budget there is nothing to
    // wait for. In the last case the retry goes ahead even while offline.
    if (!connectivityService || connectivityService->CurrentState() == NetworkState::Connected || remainingMs <= 0)
        co_return;
    Log().InfoFormat("{0} retry waiting on connectivity ({1}); up to {2}ms remaining in cycle budget (cap {3}ms).",
        work, EnumName(connectivityService->CurrentState()), remainingMs, capMs);
    auto connected = ConnectivityAwaiter::WaitForConnectedAsync(connectivityService, remainingMs, token);
    co_await connected;
}

// ---- Contents that were sent without an answer. When the server shows one, it is no other device's change.

void StorageService::NoteSent(StorageObject& record, const std::string& hash) {
    // Contents sent several times are listed once.
    if (!std::ranges::count(record.unconfirmedHashes, hash)) record.unconfirmedHashes.push_back(hash);
}

// Called when the server is known to hold these contents. They become the base for later
// comparisons, and the earlier sends no longer matter, so the list is emptied.
void StorageService::NoteAgreed(StorageObject& record, const std::string& hash) {
    record.ancestorHash = hash;
    record.unconfirmedHashes.clear();
}

// A copy as a new record has it, which each account gets with its first synchronisation, is nobody's change either.
void StorageService::RecognizeOwnCopy(StorageObject& local, const StorageObject& remote) {
    // Suppose the ancestor is A, B was sent without an answer, and the player then changed the
    // record to C. If the server shows B, B becomes the ancestor, and only the step from B to C is
    // left as a change. Without this, both sides would seem to have moved away from A.
    const std::string hash = StorageAncestorHash::Compute(remote);
    // The comparison with a default is made only while there is no ancestor. Once there is one, a
    // default on the server may be a real change by another device.
    if (std::ranges::count(local.unconfirmedHashes, hash) ||
        (!local.ancestorHash && hash == StorageAncestorHash::Compute(*CreateDefault(StorageTypeOf(local)))))
        NoteAgreed(local, hash);
}

// ---- Refused sequences

Task<bool> StorageService::RetrySequenceOutOfOrderAsync(
    FlushOperation* operation, std::map<std::string, int64_t> mismatches) {
    using enum StorageConflictClassification;
    Log().Info("Retrying flush immediately due to sequence conflict");
    // The two lists run in parallel: definitions[i] belongs to affected[i]. The request and the
    // loop below depend on it.
    Records affected;
    Definitions definitions;
    for (const StorageObjectPtr& record : operation->objects) {
        // Deleted and local-only records are left as they are. If the server named keys, the
        // others are passed over too, while an empty map means that it named none and each
        // remaining record is a suspect.
        const Definition definition = GetDefinitionByType(StorageTypeOf(*record));
        if (record->IsDeleted() || definition->localOnly ||
            (!mismatches.empty() && !mismatches.contains(definition->key)))
            continue;
        affected.push_back(record);
        definitions.push_back(definition);
    }
    // Nothing to correct, so the flush simply makes another pass.
    if (affected.empty()) co_return true;
    auto fetching = TryFetchAsync(definitions, operation->token);
    std::optional<RemoteObjects> copies = co_await fetching;

    const int retryIndex = operation->backOff.RetryCount();
    std::vector<SequenceConflictCandidate> fastForward, diverged;
    bool mustSeeCopy = false;
    for (size_t i = 0; i < affected.size(); i++) {
        StorageObject& local = *affected[i];
        const std::string& key = definitions[i]->key;
        // Without a reported number the record's own stands in for the server's, so a local 5 is
        // sent next as 6. With a map, the filter above has made sure that the key is in it.
        const int64_t serverSequence = mismatches.empty() ? local.sequence : mismatches[key];
        // Reported before the correction, so the tracker gets the number that was refused.
        trackerRegistry->NotifyConflictOnWrite(key, local.sequence, serverSequence, retryIndex);
        // Unseen, only a copy from before this record may be written over: one of the same number can be another
        // device's.
        if (!copies &&
            (mismatches.empty() || serverSequence >= local.sequence || (serverSequence > 0 && !local.ancestorHash))) {
            // The record keeps its sequence for now. Other records in the loop may still be
            // corrected, as the decision to wait falls after it.
            mustSeeCopy = true;
            continue;
        }
        // Null stands for a fetch that failed, a copy that cannot be read, or one without data.
        // All of these are classified as Unknown.
        const StorageObjectPtr remote = copies ? TryReadServerCopy(definitions[i], (*copies)[key]) : nullptr;
        // Must come before Classify, because it can change the ancestor hash that the two copies
        // are judged by.
        if (remote) RecognizeOwnCopy(local, *remote);
        const StorageConflictClassification kind =
            remote ? StorageConflictClassifier::Classify(local, *remote) : Unknown;
        if (const auto reason = StorageConflictClassifier::TryGetTrackingReason(kind))
            trackerRegistry->NotifyConflictAutoResolved(key, *reason, retryIndex);
        // The local contents are to be sent again, so the record needs just the number after the
        // server's. That can also be lower than before: a local 5 against a server's 3 becomes 4.
        if (kind != AncestorFastForward && kind != RealConflict) {
            local.sequence = serverSequence + 1;
            continue;
        }
        // Both remaining kinds have a readable copy, so copies is set here. The candidate keeps
        // the fetched sequence in its conflict info and the reported one beside it, as they can
        // differ.
        const SyncedStorageObject& copy = (*copies)[key];
        (kind == RealConflict ? diverged : fastForward)
            .push_back({definitions[i], copy,
                {key, affected[i], remote, local.sequence, copy.sequence, copy.updatedAtUnix}, serverSequence});
    }
    // This is set only when the fetch failed. Then each record is Unknown and both candidate lists
    // are empty, so leaving here drops no work.
    if (mustSeeCopy) {
        auto delaying = DelayFlushRetryAsync(operation);
        co_return co_await delaying;
    }
    for (const SequenceConflictCandidate& candidate : fastForward) {
        auto forwarding = FastForwardForFlushAsync(operation, candidate);
        co_await forwarding;
    }
    if (!diverged.empty()) {
        auto resolving = ResolveForFlushAsync(operation, diverged);
        co_await resolving;
    }
    // The next pass sends what is still in the operation: adopted records have left it, and the
    // others carry corrected numbers.
    co_return true;
}

// An empty optional means that the copies were not seen, which is not the same as an answer
// without data. The caller may hold a record back for the first, but not for the second.
Task<std::optional<RemoteObjects>> StorageService::TryFetchAsync(Definitions definitions, CancellationToken token) {
    try {
        auto fetching = GetOwnersClient().GetObjectsAsync(KeysOf(definitions), token);
        co_await fetching;
        co_return fetching.Result().objects;
    } catch (...) {
        Log().Exception(Caught(),
            "Failed to fetch remote content for sequence-conflict resolution; falling back to sequence-only correction");
    }
    co_return std::nullopt;
}

StorageObjectPtr StorageService::TryReadServerCopy(Definition definition, const SyncedStorageObject& remote) {
    try {
        const StorageObjectPtr record = SyncedStorageSerializer::Deserialize(definition->type, remote.data);
        // The server's number is kept without the +1 that Absorb adds, since this record serves
        // for comparison and does not become the local one.
        if (record) record->sequence = remote.sequence;
        // Null passes through when there was nothing to read. Errors other than a bad format are
        // not caught here and reach the flush.
        return record;
    } catch (const FormatException& error) {
        Log().Warn("Cannot deserialize remote payload for " + definition->key +
                   " during sequence-conflict resolution; falling back to sequence-only correction. Error: " +
                   error.Message());
        return nullptr;
    }
}

Task<void> StorageService::FastForwardForFlushAsync(FlushOperation* operation, SequenceConflictCandidate candidate) {
    // Checked again because time has passed since the classification: other candidates were
    // awaited in between, and the player may have changed the record.
    auto checking = StillQualifiesForFastForwardAsync(candidate.definition, candidate.remoteDto, operation->token);
    if (const bool qualifies = co_await checking; qualifies) {
        auto adopting = TryAdoptRemoteChangeAsync(operation, candidate);
        co_await adopting;
        co_return;
    }
    Log().Info("Fast-forward classification for " + candidate.definition->key +
               " went stale during flush retry; falling back to sequence-bump-and-repush.");
    // The local record now holds changes of its own, so it is kept and sent with the next number
    // instead of being replaced.
    candidate.conflictInfo.localObject->sequence = candidate.sequenceMismatch + 1;
}

Task<void> StorageService::ResolveForFlushAsync(
    FlushOperation* operation, std::vector<SequenceConflictCandidate> diverged) {
    std::vector<ConflictInfo> conflicts;
    for (const SequenceConflictCandidate& candidate : diverged) conflicts.push_back(candidate.conflictInfo);
    // One decision is asked for and applied to all diverged records, however many there are.
    auto resolving = ResolveConflictAsync(conflicts, operation->token);
    const ConflictResolution resolution = co_await resolving;

    std::vector<std::string> appliedKeys;
    for (const SequenceConflictCandidate& candidate : diverged) {
        trackerRegistry->NotifyConflictResolved(candidate.definition->key, resolution, operation->backOff.RetryCount());
        // Keeping the local side needs only a number above the server's: against a reported 9 the
        // record goes out as 10. The other side replaces the local record, which can fail.
        if (resolution == ConflictResolution::UseLocal)
            candidate.conflictInfo.localObject->sequence = candidate.sequenceMismatch + 1;
        else {
            auto adopting = TryAdoptRemoteChangeAsync(operation, candidate);
            // A copy that could not be adopted stays in the flush and out of the notification,
            // which names the keys where the decision took effect.
            if (const bool isAdopted = co_await adopting; !isAdopted) continue;
        }
        appliedKeys.push_back(candidate.definition->key);
    }
    if (!appliedKeys.empty()) EnqueueConflictResolutionNotification(resolution, appliedKeys, 0);
}

// The candidate is taken by value, so its pointer keeps the local record alive after it has been
// removed from the operation.
Task<bool> StorageService::TryAdoptRemoteChangeAsync(FlushOperation* operation, SequenceConflictCandidate candidate) {
    auto applying = ApplyRemoteChangeAsync({candidate.definition->key, candidate.remoteDto}, operation->token);
    const bool isAdopted = co_await applying;
    // Without this, the next pass would send the old local contents over the change just adopted.
    // The callers loop over their own candidate lists, so erasing from the operation does not
    // disturb them.
    if (isAdopted) std::erase(operation->objects, candidate.conflictInfo.localObject);
    co_return isAdopted;
}

}
