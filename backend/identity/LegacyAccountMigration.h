#pragma once
#include "backend/core/Records.h"
#include "backend/core/Session.h"
#include "backend/identity/DeviceMigrators.h"
#include "engine/base/Exceptions.h"

namespace Nakama {

class IAccountClient;
class INakamaApiClient;
class INakamaServer;

class LegacyDeviceAuthenticationTimeoutException : public TimeoutException {
public:
    explicit LegacyDeviceAuthenticationTimeoutException(std::exception_ptr inner)
        : TimeoutException("Legacy device authentication timed out.", std::move(inner)) {}
    const char* TypeName() const override { return "LegacyDeviceAuthenticationTimeoutException"; }
};

// How the first half of an attempt ended.
struct LegacyMigrationDecision {
    std::optional<LegacyMigrationResult> result;
    SessionPtr survivingSession;                // to be installed before FinishAsync; or none
    bool shouldFinish = false;

    static LegacyMigrationDecision Done(LegacyMigrationResult result) { return {result, nullptr, false}; }
    static LegacyMigrationDecision Finish(SessionPtr survivingSession) {
        return {std::nullopt, std::move(survivingSession), true};
    }
};

// Brings a returning player from the device id of older builds onto the present one, without losing the
// account, and then unlinks the old id. The session layer makes one with make_shared and drives it at
// each start: NoteLaunch, sign-in, ResolveAsync, FinishAsync, and in every case EnsureLegacyStickyIdUnlinkedAsync.
// A failure is reported and tried again at the next start; only cancellations and the time-out are thrown.
// The legacy id is read once, so nothing may be asked before the sticky id is ready.
class LegacyAccountMigration : public std::enable_shared_from_this<LegacyAccountMigration> {
public:
    using Authentication = Callback<Task<SessionPtr>(CancellationToken)>;
    using DeviceAuthExecutor = Callback<Task<SessionPtr>(Authentication, CancellationToken)>;  // adds the time-out

    LegacyAccountMigration(std::shared_ptr<INakamaServer> server, INakamaSettings settings,
        std::shared_ptr<IIdentityService> identityService, DeviceAuthExecutor deviceAuthExecutor);

    bool IsPending();
    void NoteLaunch(bool hasStoredSession) { builtInMigrator->NoteLaunch(hasStoredSession); }
    void NoteLogout() { builtInMigrator->NoteLogout(); }
    std::string PendingUnlinkUserId() const { return builtInMigrator->PendingUnlinkUserId(); }
    bool IsLegacyStickyIdUnlinkPending() const { return !builtInMigrator->PendingUnlinkLegacyId().empty(); }
    std::shared_ptr<const LegacyMigrationDiagnostics> LastAttempt() const {  // new for each; or none
        return lastAttempt;
    }

    // With the old id.
    Task<SessionPtr> AuthenticateAsync(std::shared_ptr<INakamaApiClient> client, CancellationToken token);
    Task<LegacyMigrationDecision> ResolveAsync(SessionPtr currentSession, CancellationToken token);
    Task<LegacyMigrationResult> FinishAsync(CancellationToken token);  // links the present id to the installed account
    // After FinishAsync: of the player's own account, where the installed one turned out to be new; to be installed
    // and resolved in its turn. Or none.
    SessionPtr TakeSessionToReturnTo() { return std::exchange(sessionToReturnTo, nullptr); }
    Task<void> EnsureLegacyStickyIdUnlinkedAsync(CancellationToken token);

private:
    using AccountClient = std::shared_ptr<IAccountClient>;
    IDeviceMigrator& Migrator();
    const std::string& LegacyDeviceId();
    bool IsMigrationComplete();
    std::string DeviceId() const;
    void LogMigratorThrew(const std::string& where);  // within a catch block

    Task<LegacyMigrationDecision> Decide(SessionPtr currentSession, CancellationToken token);
    Task<LegacyMigrationDecision> ResolveAndMergeAsync(AccountClient accountClient, SessionPtr currentSession,
        Account activeAccount, LegacyAccountConflictReason reason, CancellationToken token);
    Task<LegacyMigrationDecision> CarryOut(LegacyMigrationChoice choice, AccountClient accountClient,
        SessionPtr currentSession, SessionPtr legacySession, CancellationToken token);
    Task<LegacyMigrationResult> LinkVerifyAndReportAsync(
        AccountClient accountClient, std::string deviceId, CancellationToken token);
    Task<LegacyMigrationResult> AbsorbDeviceIdOwnerAsync(AccountClient accountClient, std::string deviceId,
        Account surviving, std::exception_ptr linkFailure, CancellationToken token);
    Task<void> LinkIdOfNobodyAsync(AccountClient accountClient, std::string userId, CancellationToken token);
    Task<void> Unlink(std::string legacyId, CancellationToken token);

    LegacyMigrationResult Report(LegacyMigrationResult result, std::string failureMessage = "");
    LegacyMigrationResult LogAndReport(LegacyMigrationResult result, const std::string& message);
    LegacyMigrationResult ReportFailure(const std::string& line, std::string failureMessage);
    LegacyMigrationResult ReportDeferred(const std::string& clientName);
    LegacyMigrationResult ReportError(const std::exception_ptr& error);
    LegacyMigrationResult ReportOwnerOutOfReach(const std::string& shownId, const char* why, const char* inShort);
    LegacyMigrationResult ReportAbsorbed(const Account& merged, const std::string& deviceId,
        const std::string& survivingUserId, const std::exception_ptr& linkFailure);
    bool IsBuiltInDriving();
    void NotePendingUnlinkForBuiltIn();
    void NoteUnlinkDidNotStick(const std::string& shownId, const std::string& userId, UnlinkDeviceStatus status);
    void NoteLegacyIdAbsent(const std::string& shownId, const std::string& userId);

    std::shared_ptr<INakamaServer> server;
    INakamaSettings settings;
    std::shared_ptr<IIdentityService> identityService;
    std::shared_ptr<StickyIdDeviceMigrator> builtInMigrator;
    DeviceAuthExecutor deviceAuthExecutor;
    std::shared_ptr<IDeviceMigrator> migrator;  // composed at its first use
    std::optional<std::string> legacyDeviceId;  // read at its first use; empty when there is none
    bool migrationVerified = false;
    SessionPtr sessionToReturnTo;
    LegacyMigrationDiagnostics attempt;  // what is known of the running one
    std::shared_ptr<const LegacyMigrationDiagnostics> lastAttempt;
};

}
