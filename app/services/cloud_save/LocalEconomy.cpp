#include "app/services/cloud_save/LocalEconomy.h"

#include "app/services/cloud_save/StoredText.h"
#include "engine/base/Log.h"
#include "engine/platform/SaveOrLog.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/coins/CoinPanelPolishBinder.h"
#include "game/flow/hud/GamePanel.h"
#include <algorithm>

namespace {
struct LocalBackup {
    int schemaVersion = 0;
    std::string environment, userId, accountHash, snapshotJson, checksum;
};
}
RECORD_TABLE(LocalBackup, FIELD(schemaVersion), FIELD(environment), FIELD(userId), FIELD(accountHash),
    FIELD(snapshotJson), FIELD(checksum));

namespace VroskTemplate::NakamaIntegration {

static constexpr struct {
    const char* key;
    int EconomySnapshot::* count;
} Boosters[] = {{"ExtraSlotCount", &EconomySnapshot::extraSlot},
    {"MoveBlockedBucketCount", &EconomySnapshot::moveBlockedBucket},
    {"FillABucketCount", &EconomySnapshot::fillABucket}, {"ShuffleBoosterCount", &EconomySnapshot::shuffle},
    {"StashBoosterCount", &EconomySnapshot::stash}, {"ManiaBoosterCount", &EconomySnapshot::mania}};
static constexpr const char *BoosterSchemaKey = "BoosterSaveSchemaVersion", *OldShuffleKey = "BoosterCount4";
static constexpr const char *StartingCoinsKey = "DefualtGiven", *StartingBoostersKey = "HasReceivedStartingBoosters";

// ---- snapshots

int LocalEconomy::CurrentBalance() {
    if (DataManager::instance) return DataManager::instance->money;
    return Preferences::GetInt(DataManager::MONEY_DATA, Preferences::Backup().GetInt(DataManager::MONEY_DATA));
}

EconomySnapshot LocalEconomy::Capture(
    int64_t checkpoint, int fields, const Identity& owner, bool preserveInvalidAccounting) {
    EconomySnapshot snapshot;
    snapshot.coins = std::max(CurrentBalance(), 0);
    snapshot.ledger = LoadAccounting(snapshot.coins, owner, preserveInvalidAccounting);
    for (const auto& [key, count] : Boosters) snapshot.*count = std::max(Preferences::GetInt(key), 0);
    if (!BoosterManager::HasSaveSchema()) snapshot.shuffle = std::max(Preferences::GetInt(OldShuffleKey), 0);
    snapshot.hasReceivedStartingCoins = Preferences::GetInt(StartingCoinsKey) == 1;
    snapshot.hasReceivedStartingBoosters = Preferences::GetInt(StartingBoostersKey) == 1;
    snapshot.checkpoint = std::max<int64_t>(checkpoint, 0);
    snapshot.recovery = CaptureRecoveryState(fields);
    return snapshot;
}

EconomySnapshot LocalEconomy::CaptureLocalSnapshot(int64_t checkpoint, const Identity& owner) const {
    return Capture(checkpoint, boundFields, owner, false);
}

bool LocalEconomy::MatchesLocal(const EconomySnapshot& snapshot, const Identity& owner) {
    EconomySnapshot local = Capture(snapshot.checkpoint, GetBoundRecoveryFields(snapshot), owner, true);
    const auto hasInvalidLedger = [](const EconomySnapshot& one) {
        return one.ledger.State(one.coins) == CoinAccountingStatus::Invalid;
    };
    // A broken ledger alone doesn't cost the backup its trust; an old snapshot says nothing of the recovery fields.
    if (hasInvalidLedger(local) || hasInvalidLedger(snapshot)) local.ledger = snapshot.ledger;
    if (snapshot.recovery.schemaVersion == 0) local.recovery = snapshot.recovery;
    return local == snapshot;
}

static void ShowInRunningGame(int coins) {
    if (DataManager::instance) {
        const int before = std::exchange(DataManager::instance->money, coins);
        if (GameManager::instance) GameManager::instance->money = coins;
        if (coins != before) {  // the menu is open by now, or a level
            CoinPanelPolishBinder::MoveFlyCoinHudRange(coins - before);
            BusSystem::OnCoinSimulate(coins);
            if (GamePanel* hud = UIManager::Hud()) hud->SyncCoinHudWithGameState(true);
        }
    }
    if (BoosterManager::instance) BoosterManager::instance->LoadBoosterData();
}

void LocalEconomy::ApplySnapshot(EconomySnapshot snapshot, const Identity& owner) {
    if (!snapshot.IsValid()) throw FormatException("Economy snapshot failed validation.");
    boundFields = GetBoundRecoveryFields(snapshot);
    SavesTogether saves;
    Preferences::SetInt(DataManager::MONEY_DATA, snapshot.coins);
    for (const auto& [key, count] : Boosters) Preferences::SetInt(key, snapshot.*count);
    Preferences::SetInt(BoosterSchemaKey, 1);
    Preferences::SetInt(StartingCoinsKey, snapshot.hasReceivedStartingCoins);
    Preferences::SetInt(StartingBoostersKey, snapshot.hasReceivedStartingBoosters);
    ApplyRecoverySnapshot(snapshot.recovery);
    ApplyCoinAccounting(snapshot.ledger, snapshot.coins, owner);
    Preferences::Save();
    ApplyRecoveredRuntimeState(snapshot.recovery);
    try {
        Preferences::Backup().SetInt(DataManager::MONEY_DATA, snapshot.coins);
        Preferences::Backup().Save();
    } catch (const std::exception& error) {
        LogWarning("[NakamaEconomy] The coin recovery copy was not updated: {0}", error.what());
    }
    ShowInRunningGame(snapshot.coins);
}

void LocalEconomy::ApplyRemoteSnapshot(const Identity& identity, const ZubrikEconomyStorage& record) {
    const auto isMarked = [&] {
        const auto marker = TryGetActiveRecoveryOwner();
        return marker && marker->accountScoped && marker->identity == identity;
    };
    const auto backup = TryGetActiveRecoveryOwner() ? std::nullopt : TryLoadAnyVerifiedLocalBackup();
    bool isBound = isMarked() || (backup && backup->owner == identity);
    if (!isBound) {
        ClearRecoveryPreferencesForDifferentLocalOwner(identity);
        isBound = isMarked();
    }
    const EconomySnapshot snapshot = record.ToSnapshot();
    if (!isBound) QuarantineUnboundEntitlements(snapshot.recovery);
    ApplySnapshot(snapshot, identity);
    SetActiveRecoveryOwner(identity, isBound || snapshot.recovery.HasAny());
    Preferences::Save();
}

bool LocalEconomy::HasLegacyLocalInstallationState() {
    for (const auto& [key, count] : Boosters)
        if (Preferences::HasKey(key)) return true;
    for (const char* key : {DataManager::MONEY_DATA, OldShuffleKey, StartingCoinsKey, StartingBoostersKey,
             DataManager::LEVEL_DATA, DataManager::NON_LOOP_LEVEL_DATA})
        if (Preferences::HasKey(key)) return true;
    return Preferences::Backup().HasKey(DataManager::MONEY_DATA) ||
           Preferences::Backup().HasKey(DataManager::LEVEL_DATA);
}

// ---- the backup

static constexpr const char* HadOwnerKey = "ZubrikEconomy.HadOwner";  // in the second file: the account's hash

bool LocalEconomy::HasEverHadOwner() {
    return Preferences::HasKey(LocalBackupKey) || Preferences::Backup().HasKey(HadOwnerKey);
}

bool LocalEconomy::WasLastOwner(const Identity& identity) {
    return Preferences::Backup().GetText(HadOwnerKey) == identity.AccountHash();
}

static constexpr const char* LoggedOutKey = "ZubrikEconomy.LoggedOut";  // there, too

bool LocalEconomy::IsOrphaned(const Identity& signedIn) {
    return !Preferences::Backup().GetText(HadOwnerKey).empty() && !WasLastOwner(signedIn) &&
           !Preferences::Backup().HasKey(LoggedOutKey);
}

void LocalEconomy::SetLoggedOut(bool isLoggedOut) {
    if (Preferences::Backup().HasKey(LoggedOutKey) == isLoggedOut) return;
    if (isLoggedOut) Preferences::Backup().SetInt(LoggedOutKey, 1);
    else Preferences::Backup().DeleteKey(LoggedOutKey);
    SaveOrLog(Preferences::Backup());
}

void LocalEconomy::NoteOwner(const Identity& identity) {
    if (!WasLastOwner(identity)) Preferences::Backup().SetText(HadOwnerKey, identity.AccountHash());
}

void LocalEconomy::WriteLocalBackup(const Identity& identity, const EconomySnapshot& snapshot) {
    if (!snapshot.IsValid()) return;
    const std::string json = ToJson(snapshot);
    Preferences::SetText(LocalBackupKey,
        ToJson(LocalBackup{1, identity.environment, identity.userId, identity.AccountHash(), json, Hash(json)}));
    NoteOwner(identity);
    const SavesTogether saves;  // before the account hears of it, all is saved once more
    SaveOrLog();
    SaveOrLog(Preferences::Backup());
}

std::optional<LocalEconomy::Backup> LocalEconomy::ReadLocalBackup() {
    const auto stored = ReadPreference<LocalBackup>(LocalBackupKey);
    if (!stored || stored->schemaVersion != 1 || stored->environment.empty() || stored->userId.empty()) return {};
    const Identity owner{stored->environment, stored->userId};
    if (stored->accountHash != owner.AccountHash() || stored->checksum != Hash(stored->snapshotJson)) return {};
    const auto snapshot = ParseOrNone<EconomySnapshot>(stored->snapshotJson);
    if (!snapshot || !snapshot->IsValid()) return {};
    return Backup{owner, *snapshot};
}

std::optional<LocalEconomy::Backup> LocalEconomy::TryLoadAnyVerifiedLocalBackup() {
    const auto backup = ReadLocalBackup();
    return backup && MatchesLocal(backup->snapshot, backup->owner) ? backup : std::nullopt;
}

std::optional<EconomySnapshot> LocalEconomy::TryLoadLocalBackup(const Identity& identity) {
    const auto backup = TryLoadAnyVerifiedLocalBackup();
    if (!backup || backup->owner != identity) return {};
    if (const auto marker = TryGetActiveRecoveryOwner(); !marker || marker->identity != identity)
        SetActiveRecoveryOwner(identity, true);
    return backup->snapshot;
}

void LocalEconomy::HandOver(AccountBook& newOwners) {
    const std::optional<AccountBook> nobodys = AccountBook::Of({});
    const std::optional<Backup> backup = ReadLocalBackup();
    std::optional<AccountBook> past = backup ? AccountBook::Of(backup->owner) : std::nullopt;
    if (past && past->owner != newOwners.owner) {
        if (nobodys)
            for (const auto& [name, change] : nobodys->held.changes) past->held.economy.TakeAway(change.amounts);
        if (IsOrphaned(newOwners.owner)) {
            newOwners.TakeOver(*past);
            past->held = past->seen;  // should it ever come back, it has what its record says
        }
        past->PutAside();
    }
    if (nobodys) newOwners.TakeOver(*nobodys);
    AccountBook::Close({});
}

std::optional<EconomySnapshot> LocalEconomy::BringBack(const Identity& identity) {
    std::optional<AccountBook> book = AccountBook::Of(identity);
    if (!book) return {};
    SavesTogether saves;
    HandOver(*book);
    Show(*book);
    book->Remember();
    saves.Commit();
    return book->held.economy;
}

void LocalEconomy::Show(AccountBook& book) {
    ClearRecoveryPreferencesForDifferentLocalOwner(book.owner);
    ApplySnapshot(book.held.economy, book.owner);
    SetActiveRecoveryOwner(book.owner, true);
    book.held.economy = CaptureLocalSnapshot(book.held.economy.checkpoint + 1, book.owner);
    WriteLocalBackup(book.owner, book.held.economy);
}

}
