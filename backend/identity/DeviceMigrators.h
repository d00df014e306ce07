// Who knows, for this device, whether an older build signed in with another id, and what became of that.
#pragma once
#include "backend/core/AccountConflict.h"
#include "backend/core/NakamaSettings.h"

namespace Nakama {

class IIdentityService;

// A migrator as the migration drives it; an empty id means none. Each call may throw.
class IDeviceMigrator : public ILegacyDeviceMigrator {};

// The built-in transition from the id of the hardware to the backed-up one. It never merges accounts. All
// it knows stands in the preferences, saved at each change; so does the unlink of the old id that follows. That it
// is over also stands beside the sticky id: who lost the preferences would else be signed in with the old id.
class StickyIdDeviceMigrator final : public IDeviceMigrator {
public:
    static constexpr const char *MigratedStickyIdKey = "nakama.sticky_id.migrated_to",
                                *TransitionArmedKey = "nakama.sticky_id.transition_armed",
                                *LegacyIdOverrideKey = "nakama.sticky_id.legacy_override",
                                *UnlinkPendingKey = "nakama.sticky_id.unlink_pending",
                                *UnlinkPendingUserKey = "nakama.sticky_id.unlink_pending_user",
                                *UnlinkPendingAttemptsKey = "nakama.sticky_id.unlink_pending_attempts",
                                *UnlinkAbandonedKey = "nakama.sticky_id.unlink_abandoned";
    static constexpr int MaxUnlinkAttempts = 5;

    StickyIdDeviceMigrator(std::shared_ptr<IIdentityService> identityService, INakamaSettings settings);
    bool IsMigrationComplete() const override;
    void SetMigrationComplete(bool complete) override;
    std::string GetLegacyDeviceId() const override;
    void SetLegacyDeviceId(const std::string& deviceId) override;
    Task<LegacyMigrationChoice> ResolveConflictAsync(LegacyAccountConflict conflict, CancellationToken token) override;
    void OnMigrationFinished(LegacyMigrationResult result) override;

    void NoteLaunch(bool hasStoredSession);     // arms the transition, or closes it on a fresh installation
    void NoteLogout();                          // closes it

    std::string PendingUnlinkLegacyId() const { return PendingUnlink(); }
    std::string PendingUnlinkUserId() const { return PendingUnlinkUser(); }
    void NotePendingUnlink(const std::string& legacyDeviceId, const std::string& userId);
    void ClearPendingUnlink();
    void AbandonPendingUnlink();
    int IncrementUnlinkAttempts();              // the new count
    static bool ClearPendingUnlinkForDeletedAccount(const std::string& deletedUserId);

    static std::string PendingUnlink();
    static std::string PendingUnlinkUser();
    static std::string AbandonedUnlink();
    static std::string TransitionArmedFor();
    static std::string MigratedTo();

private:
    std::string DeviceId() const;
    bool IsRecordedAsComplete() const;
    bool IsDerivedTransitionPending() const;

    std::shared_ptr<IIdentityService> identityService;
    INakamaSettings settings;
};

// The game's own migrator, in the place of a built-in one.
class GameLegacyDeviceMigratorAdapter final : public IDeviceMigrator {
public:
    explicit GameLegacyDeviceMigratorAdapter(std::shared_ptr<ILegacyDeviceMigrator> game);
    static std::string NameOf(const IDeviceMigrator& migrator);  // for the log: of the game's class, where it wraps one

    bool IsMigrationComplete() const override { return game->IsMigrationComplete(); }
    void SetMigrationComplete(bool complete) override { game->SetMigrationComplete(complete); }
    std::string GetLegacyDeviceId() const override { return game->GetLegacyDeviceId(); }
    void SetLegacyDeviceId(const std::string& deviceId) override { game->SetLegacyDeviceId(deviceId); }
    Task<LegacyMigrationChoice> ResolveConflictAsync(LegacyAccountConflict conflict, CancellationToken token) override {
        return game->ResolveConflictAsync(std::move(conflict), std::move(token));
    }
    void OnMigrationFinished(LegacyMigrationResult result) override { game->OnMigrationFinished(result); }

private:
    std::shared_ptr<ILegacyDeviceMigrator> game;
};

// Asks two migrators in order; the one that has an id to migrate from drives the attempt. What is set goes
// to the second one only.
class ChainedLegacyDeviceMigrator final : public IDeviceMigrator {
public:
    ChainedLegacyDeviceMigrator(std::shared_ptr<IDeviceMigrator> first, std::shared_ptr<IDeviceMigrator> second);
    const IDeviceMigrator* Active() const { return active; }  // chosen by GetLegacyDeviceId; or none

    bool IsMigrationComplete() const override;
    void SetMigrationComplete(bool complete) override;
    std::string GetLegacyDeviceId() const override;
    void SetLegacyDeviceId(const std::string& deviceId) override { second->SetLegacyDeviceId(deviceId); }
    Task<LegacyMigrationChoice> ResolveConflictAsync(LegacyAccountConflict conflict, CancellationToken token) override {
        return Driver().ResolveConflictAsync(std::move(conflict), std::move(token));
    }
    void OnMigrationFinished(LegacyMigrationResult result) override { Driver().OnMigrationFinished(result); }

private:
    IDeviceMigrator& Driver() const { return active ? *active : *first; }

    std::shared_ptr<IDeviceMigrator> first, second;
    mutable IDeviceMigrator* active = nullptr;
};

enum class LegacyDeviceMigratorLookup { Found, NotConfigured, LoadFailed };

// Finds the migrator that the game has registered; LoadFailed when the settings name one that isn't there.
struct LegacyDeviceMigratorLocator {
    static LegacyDeviceMigratorLookup TryGet(
        INakamaSettings settings, std::shared_ptr<ILegacyDeviceMigrator>& migrator, std::string& errorMessage);
};

// The built-in migrator, chained before the game's when there is one.
struct LegacyDeviceMigratorComposer {
    static std::shared_ptr<IDeviceMigrator> Compose(const INakamaSettings& settings,
        std::shared_ptr<IDeviceMigrator> builtIn, LegacyDeviceMigratorLookup& lookup, std::string& errorMessage);
};

}
