// After a sign-in: the account's record, the local backup or what both make together; or a first record.
// The player plays on meanwhile, so the backup is always looked at after the last wait.
#include "app/services/cloud_save/ZubrikEconomyCoordinator.h"
#include "app/services/cloud_save/FreshInstall.h"
#include "app/services/cloud_save/KnownRecord.h"
#include "app/services/cloud_save/UnsentPurchases.h"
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
    return FreshInstall::IsRemembered() || LocalEconomy::WasLastOwner(identity) || LocalEconomy::IsOrphaned(identity);
}

void ZubrikEconomyCoordinator::TryStartHydration(const Identity& identity) {
    const Storage storage = FindSyncedStorage();
    if (!storage || !IsCurrentIdentity(identity)) return;
    // Until this account's own economy comes, what is here stays its owner's, settings included.
    if (!owner || owner == identity) local.ClearRecoveryPreferencesForDifferentLocalOwner(identity);
    if (owner == identity) LocalEconomy::SetLoggedOut(false);
    if (active && active != identity) {
        readComplete = missingSnapshot = std::nullopt;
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

void ZubrikEconomyCoordinator::DecideOnRecord(const Identity& identity, const ZubrikEconomyStorage& record) {
    std::optional<EconomySnapshot> backup = VerifiedBackup(identity);
    const std::optional<KnownRecord> known = backup ? KnownRecord::Of(identity) : std::nullopt;
    if (known && known->IsOldAnswer(record)) {
        isBackupConfirmed = false;
        LogWarning("[NakamaEconomy] The server's answer is older than what it has sent before; the local one goes on.");
        return OpenGate(identity, true);
    }
    isLedgerFromNewerGame = record.economy.ledger.IsUnsupported();
    SavesTogether saves;
    if (known && known->IsOthers(record)) {
        EconomySnapshot merged = record.ToSnapshot();
        merged.AddChanges(known->ContainedIn(record), *backup);
        ApplyRecord(identity, record, merged);
    } else if (backup && backup->checkpoint > record.economy.checkpoint) {
        isLedgerFromNewerGame |= backup->ledger.IsUnsupported();
        backup->recovery = LocalEconomy::MergeRecoveryState(backup->recovery, record.economy.recovery);
        local.ApplySnapshot(*backup, identity);
        Adopt(identity, local.CaptureLocalSnapshot(backup->checkpoint, identity));
        isBackupConfirmed = false;
        LogInfo("[NakamaEconomy] Kept the newer verified local checkpoint and scheduled a cloud write.");
    } else ApplyRecord(identity, record, AddGainsTo(record.ToSnapshot(), identity));
    KnownRecord now = KnownRecord::Of(identity).value_or(KnownRecord());
    if (!known) now.unheard.clear();
    else if (known->sent != record.economy) now.NoteUnheard(known->sent);   // it may still arrive: no other device's
    now.See(record);
    now.sent = now.seen;
    now.Remember(identity);
    saves.Commit();
    OpenGate(identity, true);
}

// What a new installation has gained, or one since its loss, and what was bought without the record hearing of it.
EconomySnapshot ZubrikEconomyCoordinator::AddGainsTo(EconomySnapshot account, const Identity& identity) {
    if (FreshInstall::IsRemembered()) {
        local.boundFields = FreshInstall::FieldsInUse();
        account = FreshInstall::AddGains(account, local.CaptureLocalSnapshot(0, {}));
        LocalEconomy::SetActiveRecoveryOwner(identity, true);
    }
    const auto boughtSinceLoss = UnsentPurchases::Of({});
    LocalEconomy::HandOver(identity);
    if (const auto bought = UnsentPurchases::Of(identity)) account.AddGains({}, *bought);
    return FreshInstall::AddChangesSinceLoss(account, identity, boughtSinceLoss);
}

void ZubrikEconomyCoordinator::ApplyRecord(
    const Identity& identity, const ZubrikEconomyStorage& record, EconomySnapshot result) {
    const bool isChanged = result != record.ToSnapshot();
    if (isChanged) result.checkpoint = std::max(result.checkpoint, localRevision) + 1;
    local.ApplyRemoteSnapshot(identity, record);
    if (isChanged) local.ApplySnapshot(result, identity);
    Adopt(identity, result);
    isBackupConfirmed = !isChanged && !record.RequiresAccountingNormalization();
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

// The backup comes before the write, so that what changes on the way is newer than the record.
void ZubrikEconomyCoordinator::BindToNewAccount(const Identity& identity) {
    SavesTogether saves;
    // Should another phone begin the record, all but the gifts belongs on top of it. Of an economy that had another
    // account, only what that hadn't been sent: the other phone may have brought the rest.
    EconomySnapshot contained = FreshInstall::Gifts();
    if (LocalEconomy::IsOrphaned(identity)) {
        const auto past = owner ? KnownRecord::Of(*owner) : std::nullopt;
        contained = past ? past->sent : local.CaptureLocalSnapshot(0, {});
        LogWarning("[NakamaEconomy] The account of this economy is out of reach; the new one takes it over.");
        // Should the old one ever come back, it has what its record says, and nothing that is the new one's now.
        if (owner) UnsentPurchases::Forget(*owner);
        Preferences::DeleteKey(LocalEconomy::LocalBackupKey);
        LocalEconomy::HandOver(identity);
    }
    local.boundFields = FreshInstall::FieldsInUse();
    EconomySnapshot first = local.CaptureLocalSnapshot(localRevision + 1, identity);
    first.ledger = LocalEconomy::ApplyCoinAccounting({}, first.coins, identity);
    KnownRecord{contained, contained}.Remember(identity);
    Adopt(identity, first);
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
        LocalEconomy::WriteLocalBackup(identity, *snapshot);
    }
    auto writing = FlushAndConfirmAsync(storage, *snapshot, identity, token);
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
