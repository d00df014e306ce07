// Two accounts that claim one player: what the game is asked, and how it may answer. It hands its hooks
// to the registries before the packages start.
#pragma once
#include "engine/async/Cancellation.h"
#include "engine/async/Task.h"
#include "engine/base/DateTime.h"
#include <memory>
#include <optional>
#include <string>

namespace Nakama {

enum class LinkResult { Success, Fail, Cancel, AnotherAccountAlreadyExists };
enum class AccountConflictChoice { KeepCurrentAccount, SwitchToIncomingAccount, Abort };
enum class AccountMergeOption { KeepCurrent, KeepOther, Cancel };
enum class LegacyAccountConflictReason { DeviceIdOwnedByAnotherAccount, LegacyAccountNotActive };
enum class LegacyMigrationResult { NotNeeded, Migrated, AlreadyMigrated, Aborted, Failed, BlockedByDeviceIdOwner };
enum class LegacyMigrationChoice { Abort, KeepLegacyAccount, KeepActiveAccount };

struct AccountSide {
    std::string userId;
    bool isCurrentSession = false;
    std::string displayName;                    // may be empty
    std::optional<DateTime> createdAt;
};

// ---- A sign-in method that is being linked belongs to another account

struct AccountConflictIncomingPreview {
    std::string userId;
    std::string sessionToken;                   // of that account; a merge needs it
    std::string displayName;
    std::optional<DateTime> createdAt;
};

struct AccountConflict {
    using PreviewIncomingHook = Callback<Task<AccountConflictIncomingPreview>(CancellationToken)>;
    AccountSide current, incoming;
    std::string provider;                       // one of NakamaAuthenticatorIds
    std::string reason;
    bool requiresFreshEmailCode = false;        // to switch to the incoming account
    PreviewIncomingHook previewIncomingHook;    // none: there is no preview

    // Asks the server each time.
    Task<AccountConflictIncomingPreview> PreviewIncomingAsync(CancellationToken token = {}) const;
};

class IAccountConflictResolver {
public:
    virtual ~IAccountConflictResolver() = default;
    virtual Task<AccountConflictChoice> ResolveAsync(AccountConflict conflict, CancellationToken token) = 0;
};
struct AccountConflictResolverRegistry {
    static std::shared_ptr<IAccountConflictResolver> Resolver();            // or none
    static void Register(std::shared_ptr<IAccountConflictResolver> resolver);       // none is ignored
};

struct MergeClientData {
    std::string userId, sessionToken;
};
class INakamaAccountMergeHandler {
public:
    virtual ~INakamaAccountMergeHandler() = default;
    virtual Task<AccountMergeOption> MergeAccounts(MergeClientData oldClient, MergeClientData newClient) = 0;
};

// ---- The device's old id leads to another account than its present one

struct LegacyAccountConflict {
    AccountSide activeAccount, legacyAccount;
    std::string activeAccountSessionToken, legacyAccountSessionToken;
    std::string legacyDeviceId, deviceId;
    LegacyAccountConflictReason reason = {};
};

class ILegacyDeviceMigrator {
public:
    virtual ~ILegacyDeviceMigrator() = default;
    virtual bool IsMigrationComplete() const = 0;
    virtual void SetMigrationComplete(bool complete) = 0;
    virtual std::string GetLegacyDeviceId() const = 0;
    virtual void SetLegacyDeviceId(const std::string& deviceId) = 0;
    virtual Task<LegacyMigrationChoice> ResolveConflictAsync(
        LegacyAccountConflict conflict, CancellationToken token) = 0;
    virtual void OnMigrationFinished(LegacyMigrationResult result) = 0;
};
struct LegacyDeviceMigratorRegistry {
    static std::shared_ptr<ILegacyDeviceMigrator> Migrator();               // or none
    static void Register(std::shared_ptr<ILegacyDeviceMigrator> migrator);
};

// The report of one attempt to bring the old account over; texts are empty where nothing is known.
struct LegacyMigrationDiagnostics {
    LegacyMigrationResult result = LegacyMigrationResult::NotNeeded;
    std::string legacyDeviceId, deviceId;
    std::optional<LegacyAccountConflictReason> conflictReason;
    std::optional<LegacyMigrationChoice> choice;
    std::string activeUserId, legacyUserId;
    std::string absorbedDeviceOwnerUserId;      // who had the device id before
    std::string failureMessage;
};

}
