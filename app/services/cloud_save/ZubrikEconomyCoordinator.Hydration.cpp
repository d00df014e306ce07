// After a sign-in: the account's record, the local backup or what both make together; or a first record.
// The player plays on meanwhile, so the backup is always looked at after the last wait.
#include "app/services/cloud_save/ZubrikEconomyCoordinator.h"
#include "app/services/cloud_save/ZubrikProgressionStorage.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"

namespace VroskTemplate::NakamaIntegration {

namespace {
// Holds a flag for the life of a run, which may stand within another one and end with the coordinator itself.
struct Raised {
    explicit Raised(bool& flag) : flag(flag), before(std::exchange(flag, true)) {}
    ~Raised() {
        if (coordinator) flag = before;
    }
    bool& flag;
    bool before;
    Ref<ZubrikEconomyCoordinator> coordinator = &ZubrikEconomyCoordinator::Get();
};
}

static bool IsAbsent(const std::shared_ptr<ZubrikEconomyStorage>& record) {
    return !record || record->IsUninitializedPlaceholder();
}
static bool HasBackupKey() { return Preferences::HasKey(LocalEconomy::LocalBackupKey); }
// What the device holds without a backup is a new player's, or that of its last owner, who has lost the preferences,
// and maybe the way into the account, too.
static bool IsOwnedBy(const Identity& identity) {
    return LocalEconomy::IsNew() || LocalEconomy::WasLastOwner(identity) || LocalEconomy::IsOrphaned(identity);
}

void ZubrikEconomyCoordinator::TryStartHydration(const Identity& identity) {
    const Storage storage = FindSyncedStorage();
    if (!storage || !IsCurrentIdentity(identity)) return;
    // Until this account's own economy comes, what is here stays its owner's, settings included.
    if (!owner || owner == identity) local.ClearRecoveryPreferencesForDifferentLocalOwner(identity);
    if (owner == identity) LocalEconomy::SetLoggedOut(false);
    if (active && active != identity) {
        readComplete.reset();
        missingSnapshot.reset();
        retry.Reset();
        isReady = areCloudWritesAllowed = isBackupConfirmed = isLedgerFromNewerGame = isCheckpointPending = false;
    }
    active = identity;
    if (isHydrating || !retry.IsOver() || readComplete == identity) return;
    HydrateAsync(identity, storage).Forget();
}

void ZubrikEconomyCoordinator::TrySeedMissingSnapshotForFreshPlayer(const Identity& identity) {
    const Storage storage = FindSyncedStorage();
    if (storage && !isHydrating && (!HasBackupKey() || VerifiedBackup(identity) || LocalEconomy::IsOrphaned(identity)))
        SeedWhenReadyAsync(identity, storage).Forget();
}

Task<void> ZubrikEconomyCoordinator::HydrateAsync(Identity identity, Storage storage) {
    const Raised hydrating(isHydrating);
    const CancellationSource budget(RequestTimeout);
    try {
        auto reading = ReadRemoteAsync<ZubrikEconomyStorage>(storage, budget.Token());
        const Record record = co_await reading;
        if (!IsCurrentIdentity(identity)) co_return;
        if (!IsAbsent(record)) {
            if (record->IsValidFor(identity.environment, identity.userId)) DecideOnRecord(identity, *record);
            else DecideOnInvalidRecord(identity);
        } else if (!DecideWithoutRecord(identity)) {
            auto seeding = SeedWhenReadyAsync(identity, storage);
            co_await seeding;
        }
        co_return;
    } catch (const OperationCanceledException&) {
        LogWarning(
            "[NakamaEconomy] Economy hydration timed out; startup remains gated unless a verified local snapshot is available.");
    } catch (const std::exception& error) {
        LogWarning("[NakamaEconomy] Economy hydration failed: {0}", error.what());
    }
    retry.Fail();
    if (IsCurrentIdentity(identity)) AllowMatchingLocalBackup(identity);
}

void ZubrikEconomyCoordinator::OpenGate(const Identity& identity, bool allowsCloudWrites) {
    readComplete = identity;
    isReady = true;
    retry.Reset();
    areCloudWritesAllowed = allowsCloudWrites && !isLedgerFromNewerGame;
    if (allowsCloudWrites) missingSnapshot.reset();
    if (!isBackupConfirmed) RequestCheckpoint();
    NotifyIapEconomyReady();
}

// False: a fresh installation, whose record can be seeded at once.
bool ZubrikEconomyCoordinator::DecideWithoutRecord(const Identity& identity) {
    missingSnapshot = identity;
    if (const auto backup = VerifiedBackup(identity)) {
        isLedgerFromNewerGame = backup->ledger.IsUnsupported();
        OpenGate(identity, false);              // the seed comes with the next retry
    } else if (HasBackupKey() && !LocalEconomy::IsOrphaned(identity)) {
        retry.Fail();
        LogError("[NakamaEconomy] Local economy marker does not match this account; startup remains gated.");
    } else if (!IsOwnedBy(identity)) {
        LeaveUnbound(identity,
            "[NakamaEconomy] Legacy local economy has no identity-bound snapshot; preserving it without account binding or reinstall protection.");
    } else return false;
    return true;
}

void ZubrikEconomyCoordinator::LeaveUnbound(const Identity& identity, const char* reason) {
    missingSnapshot.reset();
    LogWarning("{0}", reason);
    OpenGate(identity, false);
}

void ZubrikEconomyCoordinator::DecideOnInvalidRecord(const Identity& identity) {
    if (VerifiedBackup(identity)) {
        LogWarning(
            "[NakamaEconomy] Remote snapshot is invalid; preserving the verified local snapshot without overwriting it.");
        return OpenGate(identity, false);
    }
    retry.Fail();
    LogError("[NakamaEconomy] Remote snapshot is invalid and no matching local backup exists; startup remains gated.");
}

// The record, with all that has changed on this device and isn't in it yet.
void ZubrikEconomyCoordinator::DecideOnRecord(const Identity& identity, const ZubrikEconomyStorage& record) {
    const bool isKnown = VerifiedBackup(identity).has_value();
    AccountBook book = AccountBook::Open(identity);
    if (isKnown && book.IsOldAnswer(record)) {
        isBackupConfirmed = false;
        LogWarning("[NakamaEconomy] The server's answer is older than what it has sent before; the local one goes on.");
        return OpenGate(identity, true);
    }
    SavesTogether saves;
    CountedEconomy joined{record.ToSnapshot(), record.changes};
    if (joined.changes.empty()) joined.changes = book.seen.changes;     // by a game that doesn't tell them
    if (isKnown) joined.Join(book.held, book.seen);
    book.held = joined;
    if (!isKnown) {
        if (LocalEconomy::IsNew()) {
            local.boundFields = LocalEconomy::FieldsInUse();
            LocalEconomy::SetActiveRecoveryOwner(identity, true);
        }
        LocalEconomy::HandOver(book);
        local.ApplyRemoteSnapshot(identity, record);
    }
    EconomySnapshot& result = book.held.economy;
    isLedgerFromNewerGame = result.ledger.IsUnsupported();
    const bool isChanged = result != record.ToSnapshot() || book.held.changes != record.changes;
    if (isChanged) {
        result.checkpoint = std::max(result.checkpoint, localRevision) + 1;
        if (isKnown) LogInfo("[NakamaEconomy] Kept the newer verified local checkpoint and scheduled a cloud write.");
    }
    if (isKnown || isChanged) local.ApplySnapshot(result, identity);
    book.See(record);
    book.Remember();
    Adopt(identity, result);
    isBackupConfirmed = !isChanged && !record.RequiresAccountingNormalization();
    saves.Commit();
    OpenGate(identity, true);
}

// ---- a first record

// Whether the account has never played: then it can't have lost an economy.
Task<bool> ZubrikEconomyCoordinator::ReadFreshAccountProofAsync(Storage storage, CancellationToken token) {
    auto reading = ReadRemoteAsync<ZubrikProgressionStorage>(storage, token);
    const auto progression = co_await reading;
    co_return !progression || progression->IsNewPlayer();
}

Task<void> ZubrikEconomyCoordinator::SeedWhenReadyAsync(Identity identity, Storage storage) {
    const Raised hydrating(isHydrating);
    const CancellationSource budget(RequestTimeout);
    try {
        auto proving = ReadFreshAccountProofAsync(storage, budget.Token());
        const bool isFreshCloudPlayer = co_await proving;
        if (!IsCurrentIdentity(identity)) co_return;
        auto reading = ReadRemoteAsync<ZubrikEconomyStorage>(storage, budget.Token());
        const Record record = co_await reading;
        if (!IsCurrentIdentity(identity)) co_return;

        if (IsAbsent(record)) {
            if (!HasBackupKey() && !IsOwnedBy(identity))
                co_return LeaveUnbound(identity,
                    "[NakamaEconomy] Legacy local economy appeared during hydration; preserving it without account binding or reinstall protection.");
            if (!HasBackupKey() && !isFreshCloudPlayer)
                LogWarning(
                    "[NakamaEconomy] Historical economy backup is unavailable for this returning account; initializing a new default baseline, not restoring the prior balance.");
            auto seeding = SeedAndConfirmAsync(identity, storage, budget.Token());
            co_await seeding;
        } else if (record->IsValidFor(identity.environment, identity.userId)) DecideOnRecord(identity, *record);
        else {
            retry.Fail();
            LogError("[NakamaEconomy] Economy snapshot appeared with an invalid owner; refusing to overwrite it.");
        }
    } catch (const std::exception& error) {
        retry.Fail();
        LogWarning("[NakamaEconomy] Deferred fresh-account seed failed: {0}", error.what());
    }
}

// The backup comes before the write, so that what changes on the way is newer than the record. Should another phone begin
// it, only what no account has got yet belongs on top.
void ZubrikEconomyCoordinator::BindToNewAccount(const Identity& identity) {
    SavesTogether saves;
    if (LocalEconomy::IsOrphaned(identity))
        LogWarning("[NakamaEconomy] The account of this economy is out of reach; the new one takes it over.");
    AccountBook book = AccountBook::Open(identity);
    LocalEconomy::HandOver(book);
    local.boundFields = LocalEconomy::FieldsInUse();
    book.held.economy = local.CaptureLocalSnapshot(localRevision + 1, identity);
    book.held.economy.ledger = LocalEconomy::ApplyCoinAccounting({}, book.held.economy.coins, identity);
    book.Remember();
    Adopt(identity, book.held.economy);
    saves.Commit();
}

Task<void> ZubrikEconomyCoordinator::SeedAndConfirmAsync(Identity identity, Storage storage, CancellationToken token) {
    if (!HasBackupKey() || LocalEconomy::IsOrphaned(identity)) BindToNewAccount(identity);
    std::optional<EconomySnapshot> snapshot = VerifiedBackup(identity);
    if (!snapshot) {
        retry.Fail();
        LogWarning(
            "[NakamaEconomy] Local economy changed before seed and no matching identity-bound checkpoint exists; refusing to write a stale snapshot.");
        co_return;
    }
    if (snapshot->ledger.IsUnsupported()) {
        isLedgerFromNewerGame = true;
        co_return OpenGate(identity, true);
    }
    if (snapshot->ledger == CoinLedger()) {  // the backup is older than the ledger
        snapshot->ledger = LocalEconomy::ApplyCoinAccounting({}, snapshot->coins, identity);
        Count(*snapshot);
        LocalEconomy::WriteLocalBackup(identity, *snapshot);
    }
    auto writing = FlushAndConfirmAsync(storage, identity, token);
    const bool isConfirmed = co_await writing;
    if (!isConfirmed || !IsCurrentIdentity(identity)) {
        retry.Fail();
        LogWarning("[NakamaEconomy] Economy seed was not confirmed; startup remains gated.");
        co_return;
    }
    if (!VerifiedBackup(identity)) {
        retry.Fail();
        LogWarning(
            "[NakamaEconomy] Local economy changed during seed; preserving it and deferring backup confirmation.");
        co_return;
    }
    isBackupConfirmed = localRevision == snapshot->checkpoint;
    if (isBackupConfirmed) LogInfo("[NakamaEconomy] Economy snapshot was read back and confirmed.");
    OpenGate(identity, true);
}

}
