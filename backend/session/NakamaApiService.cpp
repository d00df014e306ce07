#include "backend/session/NakamaApiService.h"

#include "backend/core/NakamaLogger.h"
#include "backend/identity/Authenticators.h"
#include "backend/session/AccountClient.h"
#include "backend/session/NakamaApiClient.h"
#include "backend/session/NakamaAuthenticationHandler.h"
#include "backend/session/ServerClients.h"
#include "engine/base/EnumName.h"
#include "sdk/AppServices.h"

namespace Nakama {

NakamaApiService::NakamaApiService(Parts newParts) : parts(std::move(newParts)) {
    if (!parts.server) throw ArgumentNullException("server");
    if (!parts.settings) throw ArgumentNullException("settings");
    if (!parts.identityService) throw ArgumentNullException("identityService");
    if (!parts.nakamaApiClient) throw ArgumentNullException("nakamaApiClient");
    if (!parts.accountClient) throw ArgumentNullException("accountClient");
    if (!parts.updateCheckClient) throw ArgumentNullException("updateCheckClient");
    if (!parts.authHandler) throw ArgumentNullException("authHandler");
}

std::shared_ptr<NakamaApiService> NakamaApiService::Create(Parts parts) {
    const std::shared_ptr<NakamaApiService> api(new NakamaApiService(std::move(parts)));
    api->CreateAccountHandlers();
    api->parts.authHandler->RaiseEventsOf(api);
    api->parts.authHandler->onSessionRecoveryFailed.Add(api, &NakamaApiService::RelayRecoveryFailure);
    api->onAuthenticationCompleted.Add(api, &NakamaApiService::OnAuthenticationCompleted);
    return api;
}

// ---- What the session layer answers

bool NakamaApiService::IsInitFinished() const { return parts.authHandler->IsInitFinished(); }
bool NakamaApiService::IsInitializing() const { return parts.authHandler->IsInitializing(); }
bool NakamaApiService::IsUserAuthenticated() const { return parts.authHandler->IsUserAuthenticated(); }
std::optional<std::string> NakamaApiService::AuthToken() const { return parts.server->AuthToken(); }
std::string NakamaApiService::UserId() const { return parts.authHandler->UserId(); }
NakamaLoginType NakamaApiService::PlatformLoginType() const { return NakamaAuthenticationHandler::PlatformLoginType(); }
bool NakamaApiService::AreAuthenticatorsReady() const { return parts.authHandler->AreAuthenticatorsReady(); }
Event<const NakamaInitEventArgs&>& NakamaApiService::InitCompleted() { return parts.authHandler->onInitCompleted; }
void NakamaApiService::SaveSessionInfo(SessionPtr session) { parts.authHandler->SaveSessionInfo(std::move(session)); }

std::shared_ptr<const NakamaInitEventArgs> NakamaApiService::LastInitResult() const {
    return parts.authHandler->LastInitResult();
}
bool NakamaApiService::IsLoginTypeSupported(NakamaLoginType loginType) const {
    return parts.authHandler->IsLoginTypeSupported(loginType);
}
std::shared_ptr<INakamaAuthenticator> NakamaApiService::GetAuthenticator(const std::string& authenticatorId) const {
    return parts.authHandler->GetAuthenticator(authenticatorId);
}
std::vector<std::string> NakamaApiService::GetAvailableAuthenticatorIds() const {
    return parts.authHandler->GetAvailableAuthenticatorIds();
}
Task<std::shared_ptr<const NakamaInitEventArgs>> NakamaApiService::InitializeAsync(CancellationToken token) {
    return parts.authHandler->InitializeAsync(std::move(token));
}
Task<void> NakamaApiService::StartAuthentificationForDevice(CancellationToken token) {
    return parts.authHandler->StartAuthentificationForDevice(std::move(token));
}
Task<SessionPtr> NakamaApiService::AuthenticateWithPlatformAsync(
    NakamaLoginType loginType, std::string platformToken, CancellationToken token) {
    return parts.authHandler->AuthenticateWithPlatformAsync(loginType, std::move(platformToken), std::move(token));
}
Task<SessionPtr> NakamaApiService::AuthenticateWithEmailCodeAsync(
    std::string email, std::optional<std::string> code, CancellationToken token) {
    return parts.authHandler->AuthenticateWithPlatformAsyncFromAuthInfo(
        NakamaAuthenticatorInfo::ForEmailCode(std::move(email), code.value_or("")), std::move(token));
}
Task<SessionPtr> NakamaApiService::EnsureFreshSessionAsync(CancellationToken token) {
    return parts.authHandler->EnsureFreshSessionAsync(std::move(token));
}

// ---- What the server answers

template <class Client> static const std::shared_ptr<Client>& Ready(const std::shared_ptr<Client>& client) {
    if (!client->IsReady()) throw InvalidOperationException(ShortName(typeid(Client)) + " is not initialized.");
    return client;
}

Task<bool> NakamaApiService::IsServerReachableAsync(CancellationToken token) {
    const NetworkState network =
        parts.connectivityService ? parts.connectivityService->CurrentState() : NetworkState::Connected;
    if (network != NetworkState::Connected) {
        NakamaLogger::Server().DebugFormat(
            "IsServerReachableAsync short-circuited: connectivity is {0} (Echo skipped).", EnumName(network));
        co_return false;
    }
    try {
        auto echo = Ready(parts.nakamaApiClient)->EchoAsync(token);
        co_await echo;
        co_return true;
    } catch (...) {
        co_return false;
    }
}

Task<std::string> NakamaApiService::GetServerVersionAsync(CancellationToken token) {
    return Ready(parts.nakamaApiClient)->GetVersionAsync(std::move(token));
}

Task<ServerTime> NakamaApiService::GetServerTimeAsync(CancellationToken token) {
    return Ready(parts.nakamaApiClient)->GetServerTimeAsync(std::move(token));
}

Task<UpdateCheckResponse> NakamaApiService::UpdateCheckAsync(
    MobilePlatform platform, std::string currentVersion, CancellationToken token) {
    return Ready(parts.updateCheckClient)->UpdateCheck(platform, std::move(currentVersion), std::move(token));
}

Task<UnlinkDeviceResult> NakamaApiService::ForceUnlinkDeviceAsync(CancellationToken token) {
    return ForceUnlinkDeviceAsync(CurrentDeviceId(), std::move(token));
}

Task<UnlinkDeviceResult> NakamaApiService::ForceUnlinkDeviceAsync(std::string deviceId, CancellationToken token) {
    auto unlinked = Ready(parts.accountClient)->UnlinkDeviceAsync(std::move(deviceId), true, token);
    co_return co_await unlinked;
}

Task<void> NakamaApiService::RequestEmailAuthenticationCodeAsync(std::string email, CancellationToken token) {
    const auto authenticator =
        std::dynamic_pointer_cast<EmailCodeNakamaAuthenticator>(GetAuthenticator(NakamaAuthenticatorIds::EmailCode));
    if (!authenticator) throw InvalidOperationException(EmailCodeNakamaAuthenticator::ConcreteRequiredMessage);
    return authenticator->RequestAuthenticationCodeAsync(
        Ready(parts.nakamaApiClient), std::move(email), std::move(token));
}

}
