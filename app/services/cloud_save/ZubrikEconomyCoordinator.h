#pragma once
#include "app/services/cloud_save/LocalEconomy.h"
#include "engine/base/Ref.h"

enum class PlayerValue : uint8_t;
namespace Nakama {
struct NakamaInitEventArgs;
}

namespace VroskTemplate::NakamaIntegration {

// The cloud save of coins, boosters and settings; one for the run, and nobody waits for it.
// After a sign-in it reads the account's record and keeps the newer of that and the local backup, joins the two when
// another device has written meanwhile, or seeds the record. Every change that PlayerChanges tells of goes into the
// backup at once, and to the server soon after.
class ZubrikEconomyCoordinator : public Living {
public:
    static ZubrikEconomyCoordinator& Get();
    void Initialize();  // before the first scene

    bool CanEnterGame() const { return isReady; }  // whose economy this is has been decided
    bool CanMutateEconomy() const { return isReady; }
    bool CanDeliverEconomyPurchases() const;
    bool HasConfirmedBackup() const { return isBackupConfirmed; }  // the server has the newest change
    bool RecoveryNeedsManualReview() const { return LocalEconomy::HasQuarantinedEntitlements(); }
    const std::optional<Identity>& Owner() const { return owner; }
    bool HasGiven(const std::string& reason) const;  // on whichever phone; see GivenOnce
    CoinAccountingReport GetCoinAccountingReport() const;

    void RetryPendingWork();
    void RegisterLocalEconomy();
    void SetEconomyConfigurationReady();
    void NotifyRuntimeEconomyManagersReady();
    void Tick();  // each frame; looks after all of the above once a second

    // After the new value is in the preferences.
    void NotifyCoinBalanceChanged(int previousBalance, int currentBalance);
    void NotifyLocalRecoveryStateChanged(RecoveryPreferenceField changedField);
    void NotifyLocalRecoveryStateChanged() { NotifyLocalEconomyChanged(); }  // of fields that are the account's already
    void NotifyLocalEconomyChanged();

private:
    using Record = std::shared_ptr<ZubrikEconomyStorage>;
    static constexpr double RequestTimeout = 20, SyncRetryDelay = 120, Debounce = 0.2;  // seconds

    void OnPlayerChanged(PlayerValue value, int before, int after);
    void OnApiServiceRegistered(std::shared_ptr<Nakama::INakamaApiService> service);
    void OnNakamaInitializationCompleted(const Nakama::NakamaInitEventArgs& result);
    void OnInitializationFailed();
    Task<void> OnLogout();
    bool AllowMatchingLocalBackup(const Identity& identity);  // false: there is none, and the gate stays as it is
    bool AllowOfflineLocalBackup() { return owner && AllowMatchingLocalBackup(*owner); }
    bool IsCurrentIdentity(const Identity& identity) const { return SignedInIdentity() == identity; }
    void OnStorageSyncFailed(const std::exception_ptr& error);
    void OnStorageInvalidated(const std::vector<const TypeInfo*>& types);
    void RetryStorageSync();
    Task<void> SynchronizeStorageAsync(Storage storage);
    void NotifyIapEconomyReady();

    // The backup and its owner.
    void Adopt(const Identity& identity, const EconomySnapshot& snapshot);
    void Count(const EconomySnapshot& now);
    void CatchUpBackup();
    std::optional<EconomySnapshot> VerifiedBackup(const Identity& identity);
    Identity GetAccountingOwner() const { return owner.value_or(Identity()); }
    void BlockCoinAccountingCloudWrites();  // the ledger is a newer game's: not to be written over

    // Restoring and seeding: ZubrikEconomyCoordinator.Hydration.cpp.
    void TryStartHydration(const Identity& identity);
    void TrySeedMissingSnapshotForFreshPlayer(const Identity& identity);
    Task<void> HydrateAsync(Identity identity, Storage storage);
    Task<bool> ReadFreshAccountProofAsync(Storage storage, CancellationToken token);
    Task<void> SeedWhenReadyAsync(Identity identity, Storage storage);
    Task<void> SeedAndConfirmAsync(Identity identity, Storage storage, CancellationToken token);
    bool DecideWithoutRecord(const Identity& identity);
    void BindToNewAccount(const Identity& identity);
    void LeaveUnbound(const Identity& identity, const char* reason);
    void DecideOnInvalidRecord(const Identity& identity);
    void DecideOnRecord(const Identity& identity, const ZubrikEconomyStorage& record);
    void OpenGate(const Identity& identity, bool allowsCloudWrites);

    // Writing: ZubrikEconomyCoordinator.Checkpoint.cpp.
    void RequestCheckpoint();
    void StartCheckpointIfNeeded(const Identity& identity);
    bool MayWrite(const Identity& identity) const;
    Task<void> CheckpointLoopAsync(Identity identity, Storage storage);
    Task<bool> FlushAndConfirmAsync(Storage storage, Identity identity, CancellationToken token);

    std::weak_ptr<Nakama::INakamaApiService> api;  // it goes when the package is shut down
    LocalEconomy local;
    std::optional<Identity> owner;  // of the economy on this device: its changes are recorded, gate open or not
    std::optional<Identity> active;  // the account that is being decided, or was
    std::optional<Identity> readComplete;  // whose record isn't read again
    std::optional<Identity> missingSnapshot;  // who still needs a seed
    int64_t localRevision = 0;  // the checkpoint of the newest change
    RetryPause retry{.first = 3, .longest = 60};  // what only another device can mend isn't asked for all day
    std::optional<double> nextSync;  // of the storage, once it has failed; as Time::RealSinceStart
    double nextTick = 0;  // unscaled

    bool isReady = false, isHydrating = false, isBackupConfirmed = false;
    bool isCheckpointPending = false, isCheckpointRunning = false;
    bool areCloudWritesAllowed = false, isLedgerFromNewerGame = false;
    bool isConfigurationReady = false, areManagersReady = false, wasPurchaseRetryIssued = false;
};

}
