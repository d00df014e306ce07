// Keeps the account's record in step. A write counts once it has been read back.
#include "app/services/cloud_save/ZubrikEconomyCoordinator.h"
#include "app/services/cloud_save/KnownRecord.h"
#include "app/services/cloud_save/UnsentPurchases.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"

namespace VroskTemplate::NakamaIntegration {

void ZubrikEconomyCoordinator::RequestCheckpoint() {
    if (!owner || !areCloudWritesAllowed || isLedgerFromNewerGame) return;
    isCheckpointPending = true;
    StartCheckpointIfNeeded(*owner);
}

bool ZubrikEconomyCoordinator::MayWrite(const Identity& identity) const {
    return isCheckpointPending && areCloudWritesAllowed && !isLedgerFromNewerGame && owner == identity &&
           IsCurrentIdentity(identity);
}

void ZubrikEconomyCoordinator::StartCheckpointIfNeeded(const Identity& identity) {
    if (isCheckpointRunning || !MayWrite(identity)) return;
    if (const Storage storage = FindSyncedStorage()) CheckpointLoopAsync(identity, storage).Forget();
}

Task<void> ZubrikEconomyCoordinator::CheckpointLoopAsync(Identity identity, Storage storage) {
    isCheckpointRunning = true;
    const CancellationSource budget(RequestTimeout);
    bool isConfirmed = true;
    try {
        auto pause = Delay(Debounce, budget.Token());       // a burst of changes costs one write
        co_await pause;
        while (MayWrite(identity)) {
            isCheckpointPending = false;
            const int64_t revision = localRevision;
            auto writing =
                FlushAndConfirmAsync(storage, local.CaptureLocalSnapshot(revision, identity), identity, budget.Token());
            isConfirmed = co_await writing;
            if (!isConfirmed) break;
            retry.Reset();
            if (revision == localRevision) isBackupConfirmed = true;
        }
    } catch (const std::exception& error) {
        isConfirmed = false;
        LogWarning("[NakamaEconomy] Economy checkpoint was not confirmed: {0}", error.what());
    }
    if (!isConfirmed && owner == identity && !isBackupConfirmed) {
        isCheckpointPending = true;
        retry.Fail();
    }
    isCheckpointRunning = false;
}

Task<bool> ZubrikEconomyCoordinator::FlushAndConfirmAsync(
    Storage storage, EconomySnapshot snapshot, Identity identity, CancellationToken token) {
    const ZubrikEconomyStorage wanted =
        ZubrikEconomyStorage::FromSnapshot(snapshot, identity.environment, identity.userId);
    if (!IsCurrentIdentity(identity) || !wanted.IsValid()) co_return false;

    // The server's own object is written back, for it carries the sequence.
    auto reading = storage->GetObjectsAsync({Nakama::StorageTypeOf<ZubrikEconomyStorage>()}, false, true, token);
    co_await reading;
    const Record candidate = reading.Result().Get<ZubrikEconomyStorage>();
    if (!candidate || !IsCurrentIdentity(identity)) co_return false;
    const bool isFirst = candidate->IsUninitializedPlaceholder() || candidate->IsDefault();
    const auto before = KnownRecord::Of(identity);
    const bool isOldAnswer = !isFirst && before && before->IsOldAnswer(*candidate);
    if (!isFirst && !isOldAnswer) {
        if (!candidate->IsValidFor(identity.environment, identity.userId)) co_return false;
        if (candidate->economy.ledger.IsUnsupported()) {
            BlockCoinAccountingCloudWrites();
            co_return false;
        }
        if (candidate->economy.checkpoint > snapshot.checkpoint || (before && before->IsOthers(*candidate))) {
            DecideOnRecord(identity, *candidate);
            co_return false;
        }
    }
    KnownRecord known = before.value_or(KnownRecord{snapshot, snapshot});
    if (known.sent != known.seen) known.NoteUnheard(known.sent);
    if (!isFirst && !isOldAnswer) known.See(*candidate);
    if (known.device.empty()) known.NameDevice(identity);
    known.sent = snapshot;
    known.Remember(identity);
    UnsentPurchases::Forget(identity);          // in one save with what tells that they are in the record
    Preferences::SaveLightly();
    candidate->CopyEconomyFields(wanted);
    known.Sign(*candidate);
    auto flushing = storage->Flush(candidate, token);
    co_await flushing;
    if (!IsCurrentIdentity(identity) || !IsAccepted(flushing.Result())) co_return false;
    if (candidate->economy != snapshot) {       // another device was quicker, and its record has won
        known.NoteUnheard(std::exchange(known.sent, known.seen));
        known.Remember(identity);
        co_return false;
    }
    auto readingBack = ReadRemoteAsync<ZubrikEconomyStorage>(storage, token);
    const Record stored = co_await readingBack;
    if (!stored || !IsCurrentIdentity(identity) || !stored->Matches(wanted)) co_return false;
    known.See(*stored);
    known.sequence = std::max(stored->sequence, candidate->sequence);   // a lower one than was written is damaged
    known.sent = known.seen;
    known.unheard.clear();
    known.Remember(identity);
    co_return true;
}

}
