#pragma once
#include "app/services/cloud_save/AccountBook.h"

namespace VroskTemplate::NakamaIntegration {

enum RecoveryPreferenceField : int {
    StarterBundlePurchased = 1,
    InfiniteLivesExpiry = 2,
    ChosenLanguageCode = 4,
    SoundEnabled = 8,
    MusicEnabled = 16,
    VibrationEnabled = 32
};

struct CoinAccountingReport {
    CoinAccountingStatus status = CoinAccountingStatus::Legacy;
    int openingBalance = 0;
    int64_t earned = 0, used = 0;
    int currentBalance = 0;
};

// The economy on this device, and the records in the preferences that say whose it is. It decides nothing and never
// reaches the server. The coordinator keeps one for the run.
class LocalEconomy {
public:
    static constexpr const char* LocalBackupKey = "ZubrikEconomy.LocalBackup.v1";
    static constexpr const char* CoinAccountingKey = "ZubrikEconomy.CoinAccounting.v1";

    int boundFields = 0;                        // the recovery fields that snapshots capture
    static int GetBoundRecoveryFields(const EconomySnapshot& snapshot);
    static int FieldsInUse();                   // those that hold something of the player's

    // ---- snapshots
    EconomySnapshot CaptureLocalSnapshot(int64_t checkpoint, const Identity& owner) const;
    void ApplySnapshot(EconomySnapshot snapshot, const Identity& owner);        // into preferences and running game
    void ApplyRemoteSnapshot(const Identity& identity, const ZubrikEconomyStorage& record);
    static bool HasLegacyLocalInstallationState();

    // ---- the backup: the last snapshot with its owner. It counts only while the preferences still hold just that.
    struct Backup {
        Identity owner;
        EconomySnapshot snapshot;
    };
    static bool HasEverHadOwner();  // also when the preferences were lost since, and the backup with them
    static bool WasLastOwner(const Identity& identity);
    static void NoteOwner(const Identity& identity);
    // The account of the last owner is out of reach: the phone has lost its ids and made itself another one, or the
    // player has merged it into another one. Who logs out leaves it on purpose, and comes back.
    static bool IsOrphaned(const Identity& signedIn);
    static void SetLoggedOut(bool isLoggedOut);
    static void WriteLocalBackup(const Identity& identity, const EconomySnapshot& snapshot);
    static std::optional<Backup> ReadLocalBackup();  // intact, whatever the preferences hold
    static std::optional<Backup> TryLoadAnyVerifiedLocalBackup();
    static std::optional<EconomySnapshot> TryLoadLocalBackup(const Identity& identity);
    // Another account has the device now. What the one before it holds stands aside, for the server may not have all of
    // it, and takes its place again when it comes back. What goes along with the new owner is added to theirs: what they
    // have bought meanwhile, and what an account that is out of reach hadn't been sent.
    static void HandOver(AccountBook& newOwners);
    std::optional<EconomySnapshot> BringBack(const Identity& identity);

    // ---- before the first scene: LocalEconomy.Start.cpp
    static std::optional<AccountBook> FindLost();  // what only the second file still knows
    void TakeBackWhatWasLost();
    static void BeginWithoutOwner();
    static bool IsNew();  // an installation that has had no owner yet

    // ---- the coin ledger: LocalEconomy.Ledger.cpp
    static bool RecordBalanceChange(const Identity& owner, int previous, int current);  // false: a newer game's ledger
    static CoinLedger ApplyCoinAccounting(CoinLedger ledger, int coins, const Identity& owner);  // gives what is stored
    static CoinAccountingReport GetCoinAccountingReport(const Identity& owner);

    // ---- whose the recovery fields are: LocalEconomy.Recovery.cpp
    static void SetActiveRecoveryOwner(const Identity& identity, bool accountScoped);
    void ClearRecoveryPreferencesForDifferentLocalOwner(const Identity& identity);
    static RecoveryState MergeRecoveryState(RecoveryState preferred, const RecoveryState& fallback);
    static bool HasQuarantinedEntitlements();

private:
    struct RecoveryOwner {
        Identity identity;
        bool accountScoped = false;
    };
    void Show(AccountBook& book);  // what it holds becomes the device's
    static int CurrentBalance();
    static EconomySnapshot Capture(
        int64_t checkpoint, int fields, const Identity& owner, bool preserveInvalidAccounting);
    static bool MatchesLocal(const EconomySnapshot& snapshot, const Identity& owner);
    static CoinLedger LoadAccounting(int coins, const Identity& owner, bool preserveInvalidAccounting);

    static std::optional<RecoveryOwner> TryGetActiveRecoveryOwner();
    static RecoveryState CaptureRecoveryState(int fields);
    static void ApplyRecoverySnapshot(const RecoveryState& recovery);
    static void ApplyRecoveredRuntimeState(const RecoveryState& recovery);
    static void RefreshRecoveryRuntimeState();
    void SaveRecoveryPreferencesCache(const Identity& identity) const;
    void QuarantineUnboundEntitlements(const RecoveryState& remote);

    std::optional<Identity> cleanedUpFor;  // the owner change runs once for an account
};

}
