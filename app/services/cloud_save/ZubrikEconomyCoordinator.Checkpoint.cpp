// Keeps the account's record in step. A write counts once it has been read back.
#include "app/services/cloud_save/ZubrikEconomyCoordinator.h"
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
            CatchUpBackup();
            const int64_t revision = localRevision;
            auto writing = FlushAndConfirmAsync(storage, identity, budget.Token());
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

Task<bool> ZubrikEconomyCoordinator::FlushAndConfirmAsync(Storage storage, Identity identity, CancellationToken token) {
    const std::optional<AccountBook> now = AccountBook::Of(identity);
    if (!now || !IsCurrentIdentity(identity)) co_return false;
    ZubrikEconomyStorage wanted =
        ZubrikEconomyStorage::FromSnapshot(now->held.economy, identity.environment, identity.userId);
    wanted.changes = now->held.changes;
    wanted.ForgetOldest(now->seen);

    // The server's own object is written back, for it carries the sequence.
    auto reading = storage->GetObjectsAsync({Nakama::StorageTypeOf<ZubrikEconomyStorage>()}, false, true, token);
    co_await reading;
    const Record candidate = reading.Result().Get<ZubrikEconomyStorage>();
    if (!candidate || !IsCurrentIdentity(identity)) co_return false;
    const bool isFirst = candidate->IsUninitializedPlaceholder() || candidate->IsDefault();
    if (!isFirst && !now->IsOldAnswer(*candidate)) {
        if (!candidate->IsValidFor(identity.environment, identity.userId)) co_return false;
        if (candidate->economy.ledger.IsUnsupported()) {
            BlockCoinAccountingCloudWrites();
            co_return false;
        }
        if (now->seen != *candidate) {          // somebody else has written, or a write has arrived unheard
            DecideOnRecord(identity, *candidate);
            co_return false;
        }
    }
    candidate->CopyEconomyFields(wanted);
    auto flushing = storage->Flush(candidate, token);
    co_await flushing;
    if (!IsCurrentIdentity(identity) || !IsAccepted(flushing.Result())) co_return false;
    if (!candidate->Matches(wanted)) co_return false;       // another device was quicker, and its record has won
    auto readingBack = ReadRemoteAsync<ZubrikEconomyStorage>(storage, token);
    const Record stored = co_await readingBack;
    if (!stored || !IsCurrentIdentity(identity) || !stored->Matches(wanted)) co_return false;
    if (std::optional<AccountBook> book = AccountBook::Of(identity)) {  // else the saves were wiped meanwhile
        book->SeeSaved(*stored, now->held);
        book->sequence = std::max(stored->sequence, candidate->sequence);  // a lower one than was written is damaged
        book->Remember();
    }
    co_return true;
}

}
