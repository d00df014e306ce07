#pragma once
#include "backend/core/NakamaApi.h"
#include <map>

namespace Nakama {

class IIdentityService;
struct EmailLinkCache;
using AuthenticatorPtr = std::shared_ptr<INakamaAuthenticator>;

// Makes the built-in authenticators.
struct NakamaAuthenticatorBuilder {
    // Throws for a method of another platform, and MissingDeviceIdException; none for an unknown value.
    static AuthenticatorPtr Create(NakamaLoginType loginType, const INakamaSettings& settings,
        const std::shared_ptr<IIdentityService>& identityService,
        const std::shared_ptr<EmailLinkCache>& emailLinkCache = nullptr);
    static bool IsAvailable(NakamaLoginType loginType);  // it can be made, though its provider may be missing
    static NakamaLoginType GetPlatformLoginType();
};

struct NakamaAuthenticatorFactory {
    // The one for the platform it runs on.
    static AuthenticatorPtr Create(
        const INakamaSettings& settings, const std::shared_ptr<IIdentityService>& identityService);
    static AuthenticatorPtr Create(NakamaLoginType loginType, const INakamaSettings& settings,
        const std::shared_ptr<IIdentityService>& identityService);
};

// Which Google provider this build carries: none.
struct NakamaGoogleProviderConfig {
    static constexpr const char *GoogleSignInDefine = "MAVRIN_NAKAMA_GOOGLE_SIGN_IN",
                                *GooglePlayGamesDefine = "MAVRIN_NAKAMA_GOOGLE_PLAY_GAMES";
    static bool HasConfiguredGoogleProvider();
    static bool TryGetActiveGoogleProvider(NakamaLoginType& provider);
    static NakamaLoginType ActiveGoogleProvider();  // throws when there is none
    static void PretendProvider(NakamaLoginType provider);  // for the run of a test
};

// The sign-in methods of one session layer, which builds it once the device has its id; before that the
// constructor throws MissingDeviceIdException. A custom method replaces the built-in one of its id.
// Device is registered, but neither supported nor listed: it can't be linked.
class NakamaAuthProviderManager {
public:
    NakamaAuthProviderManager(const INakamaSettings& settings, const std::shared_ptr<IIdentityService>& identityService,
        const std::vector<AuthenticatorPtr>& customAuthenticators = {});
    virtual ~NakamaAuthProviderManager() = default;

    const std::vector<NakamaLoginType>& SupportedLoginTypes() const { return supportedLoginTypes; }
    const std::map<NakamaLoginType, AuthenticatorPtr>& Authenticators() const { return authenticators; }
    const std::vector<std::string>& GetAvailableAuthenticatorIds() const { return cachedAuthenticatorIds; }
    bool IsSupported(NakamaLoginType loginType) const;

    virtual AuthenticatorPtr GetAuthenticator(NakamaLoginType loginType) const;  // or none
    AuthenticatorPtr GetAuthenticator(const std::string& authenticatorId) const;
    template <class Key> bool TryGetAuthenticator(const Key& key, AuthenticatorPtr& authenticator) const {
        authenticator = GetAuthenticator(key);
        return authenticator != nullptr;
    }
    NakamaLoginType GetPlatformLoginType() const { return NakamaAuthenticatorBuilder::GetPlatformLoginType(); }
    AuthenticatorPtr GetPlatformAuthenticator() const { return GetAuthenticator(GetPlatformLoginType()); }
    void InvalidateLinkedCaches() const;

    // The same answers while there is no registry yet.
    static bool IsLoginTypeSupportedForPlatform(NakamaLoginType loginType);
    static std::vector<std::string> AvailableAuthenticatorIdsForPlatform(
        const std::vector<AuthenticatorPtr>& customAuthenticators);

private:
    void AddBuiltIns(const INakamaSettings& settings, const std::shared_ptr<IIdentityService>& identityService);
    void AddCustom(const AuthenticatorPtr& custom);

    std::map<NakamaLoginType, AuthenticatorPtr> authenticators;
    std::vector<std::pair<std::string, AuthenticatorPtr>> authenticatorsByStringId;  // in order of registration
    std::vector<NakamaLoginType> supportedLoginTypes;
    std::vector<std::string> cachedAuthenticatorIds;
};

}
