// What the testers' pages ask and change.
#include "backend/session/NakamaApiService.h"

#include "backend/core/Errors.h"
#include "backend/core/NakamaLogger.h"
#include "backend/identity/DeviceMigrators.h"
#include "backend/identity/IdentityService.h"
#include "backend/session/AccountClient.h"
#include "backend/session/NakamaApiClient.h"
#include "backend/session/NakamaAuthenticationHandler.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"

namespace Nakama {

// ---- Start and recovery

int NakamaApiService::InitializationGeneration() const { return parts.authHandler->InitializationGeneration(); }
int NakamaApiService::LastInitResultGeneration() const { return parts.authHandler->LastInitResultGeneration(); }
SessionRecoveryDebugSnapshot NakamaApiService::Snapshot() const { return parts.authHandler->RecoveryDebugSnapshot(); }

bool NakamaApiService::TryInvalidateAccessToken(std::string& failureReason) {
    return parts.authHandler->TryInvalidateTokensForDebug(false, failureReason);
}
bool NakamaApiService::TryInvalidateAccessAndRefreshTokens(std::string& failureReason) {
    return parts.authHandler->TryInvalidateTokensForDebug(true, failureReason);
}

// ---- Accounts of older builds

std::string NakamaApiService::StickyTransitionArmedFor() const { return StickyIdDeviceMigrator::TransitionArmedFor(); }
std::string NakamaApiService::StickyMigratedTo() const { return StickyIdDeviceMigrator::MigratedTo(); }
std::string NakamaApiService::PendingUnlinkLegacyId() const { return StickyIdDeviceMigrator::PendingUnlink(); }
std::string NakamaApiService::PendingUnlinkUserId() const { return StickyIdDeviceMigrator::PendingUnlinkUser(); }
std::string NakamaApiService::AbandonedUnlinkLegacyId() const { return StickyIdDeviceMigrator::AbandonedUnlink(); }

std::string NakamaApiService::CurrentDeviceId() const {
    return IdentityServiceExtensions::GetDeviceId(*parts.identityService, *parts.settings);
}

std::optional<LegacyMigrationDiagnostics> NakamaApiService::LastAttempt() const {
    return parts.authHandler->LastLegacyMigrationAttempt();
}

std::shared_ptr<IDeviceMigrator> NakamaApiService::LegacyMigratorForDebug(bool logWhenUnavailable) const {
    LegacyDeviceMigratorLookup lookup = {};
    std::string error;
    const std::shared_ptr<IDeviceMigrator> migrator = LegacyDeviceMigratorComposer::Compose(
        parts.settings, std::make_shared<StickyIdDeviceMigrator>(parts.identityService, parts.settings), lookup, error);
    if (lookup == LegacyDeviceMigratorLookup::LoadFailed && logWhenUnavailable)
        NakamaLogger::Auth().Error("[Debug] Legacy migrator could not be loaded: " + error);
    return migrator;
}

bool NakamaApiService::IsLegacyMigrationComplete() const {
    try {
        return LegacyMigratorForDebug(false)->IsMigrationComplete();
    } catch (...) {
        NakamaLogger::Auth().Warn(
            "[Debug] Migrator threw reading IsMigrationComplete: " + MessageOf(std::current_exception()));
        return false;
    }
}

std::string NakamaApiService::SeededLegacyDeviceId() const {
    try {
        return LegacyMigratorForDebug(false)->GetLegacyDeviceId();
    } catch (...) {
        NakamaLogger::Auth().Warn(
            "[Debug] Migrator threw reading the legacy device id: " + MessageOf(std::current_exception()));
        return "";
    }
}

static void LogMigratorFailure(const IDeviceMigrator& migrator, const char* operation) {
    NakamaLogger::Auth().ExceptionFormat(
        std::current_exception(), "[Debug] Migrator '{0}' threw from {1}.", ReadableName(typeid(migrator)), operation);
}

bool NakamaApiService::SetLegacyMigrationComplete(bool complete) {
    const std::shared_ptr<IDeviceMigrator> migrator = LegacyMigratorForDebug(true);
    try {
        migrator->SetMigrationComplete(complete);
    } catch (...) {
        LogMigratorFailure(*migrator, "SetMigrationComplete");
        return false;
    }
    NakamaLogger::Auth().InfoFormat(
        "[Debug] Migration-complete flag set to {0} via {1}; takes effect on the next launch.", complete,
        ShortName(typeid(*migrator)));
    return true;
}

bool NakamaApiService::SetLegacyDeviceId(const std::string& deviceId) {
    const std::shared_ptr<IDeviceMigrator> migrator = LegacyMigratorForDebug(true);
    try {
        migrator->SetLegacyDeviceId(deviceId);
    } catch (...) {
        LogMigratorFailure(*migrator, "SetLegacyDeviceId");
        return false;
    }
    NakamaLogger::Auth().InfoFormat(
        "[Debug] Legacy device id seeded via {0} with '{1}'; takes effect on the next launch.",
        ShortName(typeid(*migrator)), SecretLogFormat::Describe(deviceId));
    return true;
}

// Finds or makes the account of that device, beside the present session.
Task<std::string> NakamaApiService::EnsureAccountForDeviceIdAsync(std::string deviceId, CancellationToken token) {
    if (IsBlank(deviceId)) throw ArgumentException("Device id cannot be null or empty.", "deviceId");
    auto signedIn =
        parts.nakamaApiClient->AuthenticateDeviceAsync(deviceId, parts.identityService->GetMavrinId(), token);
    const SessionPtr session = co_await signedIn;
    const std::string userId = session ? session->userId : "";
    NakamaLogger::Auth().Info(
        "[Debug] Device id '" + SecretLogFormat::Describe(deviceId) + "' resolves to user '" + userId + "'.");
    co_return userId;
}

Task<std::vector<std::string>> NakamaApiService::GetLinkedDeviceIdsAsync(CancellationToken token) {
    std::vector<std::string> ids;
    const std::shared_ptr<IAccountClient> client = parts.server->TryGetClient<IAccountClient>();
    if (!client || !client->IsReady()) co_return ids;
    auto answer = client->GetAccountAsync(token);
    const Account account = co_await answer;
    for (const Device& device : account.devices)
        if (!device.id.empty()) ids.push_back(device.id);
    co_return ids;
}

}
