// The session layer's own life, and its sign-in methods.
#include "backend/session/NakamaAuthenticationHandler.h"

#include "backend/core/NakamaLogger.h"
#include "backend/identity/IdentityService.h"
#include "backend/identity/LegacyAccountMigration.h"
#include "backend/identity/NakamaAuthProviderManager.h"
#include "backend/session/NakamaApiClient.h"
#include "backend/session/NakamaAutoAuthSuppress.h"
#include "backend/session/NativeDeviceAuthCalls.h"
#include "backend/session/UpdateCheckGate.h"
#include "engine/base/EnumName.h"
#include "sdk/AppServices.h"

namespace Nakama {

NakamaAuthenticationHandler::NakamaAuthenticationHandler(std::shared_ptr<INakamaServer> newServer,
    INakamaSettings newSettings, std::shared_ptr<IIdentityService> identity, std::shared_ptr<IKeychainService> keychain,
    std::shared_ptr<NakamaTrackerRegistry> trackers, std::shared_ptr<IConnectivityService> connectivity,
    Authenticators custom, std::shared_ptr<IPlayerProfileService> profiles)
    : server(std::move(newServer)),
      settings(std::move(newSettings)),
      identityService(std::move(identity)),
      keychainService(std::move(keychain)),
      trackerRegistry(std::move(trackers)),
      connectivityService(std::move(connectivity)),
      playerProfileService(std::move(profiles)),
      customAuthenticators(std::move(custom)) {
    if (!server) throw ArgumentNullException("server");
    if (!settings) throw ArgumentNullException("settings");
    if (!identityService) throw ArgumentNullException("identityService");
    if (!keychainService) throw ArgumentNullException("keychainService");
    if (!trackerRegistry) throw ArgumentNullException("trackerRegistry");
    NakamaAutoAuthSuppress::Prime();
    updateCheck = std::make_shared<UpdateCheckGate>(server, settings);
    deviceAuthCalls = std::make_shared<NativeDeviceAuthCalls>();
    legacyMigration = std::make_shared<LegacyAccountMigration>(
        server, settings, identityService, [this](Authenticate authenticate, CancellationToken token) {
            return AuthenticateLegacyMigrationDeviceOperationAsync(std::move(authenticate), std::move(token));
        });
}

NakamaAuthenticationHandler::~NakamaAuthenticationHandler() = default;

std::shared_ptr<INakamaApiEvents> NakamaAuthenticationHandler::Events() const {
    const std::shared_ptr<INakamaApiEvents> listeners = events.lock();
    return listeners ? listeners : std::make_shared<INakamaApiEvents>();
}

std::shared_ptr<INakamaApiClient> NakamaAuthenticationHandler::GetApiClient() const {
    const std::shared_ptr<INakamaApiClient> client = server->GetClient<INakamaApiClient>();
    if (!client->IsReady()) throw InvalidOperationException("INakamaApiClient is not initialized.");
    return client;
}

bool NakamaAuthenticationHandler::IsOffline() const {
    return connectivityService && connectivityService->CurrentState() != NetworkState::Connected;
}

std::optional<std::string> NakamaAuthenticationHandler::AuthToken() const {
    return session ? std::optional(session->token) : std::nullopt;
}

std::optional<std::string> NakamaAuthenticationHandler::RefreshToken() const {
    return session ? std::optional(session->refreshToken) : std::nullopt;
}

std::optional<LegacyMigrationDiagnostics> NakamaAuthenticationHandler::LastLegacyMigrationAttempt() const {
    const auto attempt = legacyMigration->LastAttempt();
    return attempt ? std::optional(*attempt) : std::nullopt;
}

// ---- Endings

void NakamaAuthenticationHandler::Logout(bool resetDeviceIdentity) {
    std::exchange(signInLifetime, {}).Cancel();
    authLoopTask = {};
    DropSession();
    Reset();
    ClearStoredTokens();
    legacyMigration->NoteLogout();
    identityService->ClearInstallationId();
    if (resetDeviceIdentity) {
        identityService->ResetStickyId();
        providerManager = nullptr;  // its authenticators hold the old id
        legacyMigration->NoteLogout();
        NakamaLogger::Auth().Info("Device identity reset: sticky id rotated and authenticators rebuilt");
    }
    NakamaLogger::Auth().Info("User logged out, tokens and installation id cleared");
}

void NakamaAuthenticationHandler::Reset() {
    AbandonRecovery();
    diagnostics.Clear();
    CancelPostAuthScope();
    DisarmReconnectRetry();
    CancelInFlightInitialize();
    updateCheck->Reset();
    isInitialized = isInitFinished = false;
    initializeTask = {};
    lastInitResult = nullptr;
}

void NakamaAuthenticationHandler::Close() {
    DisarmReconnectRetry();
    closing.Cancel();
}

// ---- Sign-in methods

std::shared_ptr<NakamaAuthProviderManager> NakamaAuthenticationHandler::TryGetProviderManager() {
    if (providerManager) return providerManager;
    if (settings->useStickyId && !identityService->IsStickyIdReady()) {
        WarnProviderManagerUnavailableOnce("the device id store is not readable");
    } else if (IdentityServiceExtensions::GetDeviceId(*identityService, *settings).empty()) {
        WarnProviderManagerUnavailableOnce("the device id is not available yet");
    } else {
        try {
            providerManager =
                std::make_shared<NakamaAuthProviderManager>(settings, identityService, customAuthenticators);
            providerManagerNotReadyLogged = false;
        } catch (const MissingDeviceIdException& missing) {
            WarnProviderManagerUnavailableOnce(missing.Message());
        }
    }
    return providerManager;
}

void NakamaAuthenticationHandler::WarnProviderManagerUnavailableOnce(const std::string& reason) {
    if (std::exchange(providerManagerNotReadyLogged, true)) return;
    NakamaLogger::Auth().Warn(
        "Authenticators not available yet: " + reason + ". Login-UI queries answer 'not supported' until it clears.");
}

bool NakamaAuthenticationHandler::IsLoginTypeSupported(NakamaLoginType loginType) {
    const auto manager = TryGetProviderManager();
    return manager ? manager->IsSupported(loginType)
                   : NakamaAuthProviderManager::IsLoginTypeSupportedForPlatform(loginType);
}

AuthenticatorPtr NakamaAuthenticationHandler::GetAuthenticator(const std::string& authenticatorId) {
    const auto manager = TryGetProviderManager();
    return manager ? manager->GetAuthenticator(authenticatorId) : nullptr;
}

AuthenticatorPtr NakamaAuthenticationHandler::GetAuthenticator(NakamaLoginType loginType) {
    const auto manager = TryGetProviderManager();
    return manager ? manager->GetAuthenticator(loginType) : nullptr;
}

AuthenticatorPtr NakamaAuthenticationHandler::GetPlatformAuthenticator() {
    const auto manager = TryGetProviderManager();
    return manager ? manager->GetPlatformAuthenticator() : nullptr;
}

std::vector<std::string> NakamaAuthenticationHandler::GetAvailableAuthenticatorIds() {
    const auto manager = TryGetProviderManager();
    return manager ? manager->GetAvailableAuthenticatorIds()
                   : NakamaAuthProviderManager::AvailableAuthenticatorIdsForPlatform(customAuthenticators);
}

NakamaLoginType NakamaAuthenticationHandler::PlatformLoginType() {
    return NakamaAuthenticatorBuilder::GetPlatformLoginType();
}

Task<SessionPtr> NakamaAuthenticationHandler::AuthenticateWithPlatformAsync(
    NakamaLoginType loginType, std::string platformToken, CancellationToken token) {
    return AuthenticateWithPlatformAsyncFromAuthInfo(
        {.token = std::move(platformToken), .loginType = loginType}, std::move(token));
}

Task<SessionPtr> NakamaAuthenticationHandler::AuthenticateWithPlatformAsyncFromAuthInfo(
    NakamaAuthenticatorInfo info, CancellationToken token) {
    const AuthenticatorPtr authenticator = GetAuthenticator(info.loginType);
    if (!authenticator)
        throw InvalidOperationException(Format("Authenticator for {0} is not available.", EnumName(info.loginType)));
    auto signedIn = authenticator->AuthenticateAsync(GetApiClient(), std::move(info), token);
    co_return co_await signedIn;
}

}
