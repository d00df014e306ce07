/*
 * Signs the player in with the device's id and supplies the method for a build without a Google
 * provider. The shared constructor resolves the id once, and the later sign-in uses that stored
 * copy. The device-only method passes a request without a platform token on to that sign-in;
 * requests with a token, links and unlinks are answered here, without a call to the server.
 */
#include "backend/identity/Authenticators.h"

#include "backend/core/NakamaLogger.h"
#include "backend/session/NakamaApiClient.h"
#include "engine/base/Text.h"

namespace Nakama {

BuiltInAuthenticator::BuiltInAuthenticator(
    const char* logTag, const INakamaSettings& settings, std::shared_ptr<IIdentityService> identity)
    : identityService(std::move(identity)), logTag(logTag) {
    // The parameter is called identity and has been moved from, so this checks the member, before
    // the next line dereferences it.
    if (!identityService) throw ArgumentNullException("identityService");
    deviceId = IdentityServiceExtensions::GetDeviceId(*identityService, *settings);
    // Since a blank id ends construction, the sign-in below can use the id without checking it
    // again.
    if (IsBlank(deviceId)) throw MissingDeviceIdException(settings->useStickyId, "settings");
    Info("Initialized with deviceId: " + SecretLogFormat::Describe(deviceId));
}

Task<SessionPtr> BuiltInAuthenticator::AuthenticateAsyncWithDeviceId(ApiClient client, CancellationToken token) {
    Info("Authenticating with device ID: " + SecretLogFormat::Describe(deviceId));
    // Unlike the device id, the Mavrin id is read anew at each sign-in.
    return client->AuthenticateDeviceAsync(deviceId, identityService->GetMavrinId(), std::move(token));
}

void BuiltInAuthenticator::Info(const std::string& line) const { NakamaLogger::Auth().InfoTag(logTag, line); }
void BuiltInAuthenticator::Warn(const std::string& line) const { NakamaLogger::Auth().WarnTag(logTag, line); }
void BuiltInAuthenticator::Error(const std::string& line) const { NakamaLogger::Auth().ErrorTag(logTag, line); }

// ---- Device

DeviceNakamaAuthenticator::DeviceNakamaAuthenticator(
    const INakamaSettings& settings, std::shared_ptr<IIdentityService> identity)
    : BuiltInAuthenticator("DeviceNakamaAuthenticator", settings, std::move(identity)) {}

Task<SessionPtr> DeviceNakamaAuthenticator::AuthenticateAsync(
    ApiClient client, NakamaAuthenticatorInfo info, CancellationToken token) {
    // A token means that the caller wants a platform account. Going on with the device id could
    // sign the player in to a different one, so the returned task fails instead.
    if (!info.token.empty()) {
        Warn(
            "AuthenticateAsync received a platform token on a device-only build (no Google provider). Refusing silent guest downgrade.");
        return Task<SessionPtr>::FromException(InvalidOperationException(
            "Device-only Android build has no Google provider, but a platform token was provided. Install exactly one of com.google.signin or io.mavrin.play.games, or authenticate with device ID only (AuthenticateAsyncWithDeviceId / Auto Auth)."));
    }
    Info("AuthenticateAsync has no platform token on device-only; using device ID.");
    return AuthenticateAsyncWithDeviceId(std::move(client), std::move(token));
}

Task<LinkResult> DeviceNakamaAuthenticator::LinkAsync(AccountClient, NakamaAuthenticatorInfo, CancellationToken) {
    Warn("Link is not supported without a Google provider package.");
    return Task<LinkResult>::FromResult(LinkResult::Fail);
}

Task<bool> DeviceNakamaAuthenticator::UnlinkAsync(AccountClient, NakamaAuthenticatorInfo, CancellationToken) {
    Warn("Unlink is not supported without a Google provider package.");
    return Task<bool>::FromResult(false);
}

}
