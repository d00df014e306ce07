// The built-in sign-in methods. Each is made with make_shared, and throws MissingDeviceIdException while
// the device has no id.
#pragma once
#include "backend/identity/IdentityService.h"

namespace Nakama {

// Asks the player for the code that the server has mailed. The game registers one in DravikServices.
class IEmailCodeVerifier {
public:
    virtual ~IEmailCodeVerifier() = default;
    // Empty: the player gave up.
    virtual Task<std::string> GetVerificationCodeAsync(std::string email, CancellationToken token) = 0;
};

// What all of them share: the device's id, fixed for their life, and the sign-in with it.
class BuiltInAuthenticator : public INakamaAuthenticator, public std::enable_shared_from_this<BuiltInAuthenticator> {
public:
    using ApiClient = std::shared_ptr<INakamaApiClient>;
    using AccountClient = std::shared_ptr<IAccountClient>;
    Task<SessionPtr> AuthenticateAsyncWithDeviceId(ApiClient client, CancellationToken token) override;

protected:
    BuiltInAuthenticator(
        const char* logTag, const INakamaSettings& settings, std::shared_ptr<IIdentityService> identityService);
    void Info(const std::string& line) const;
    void Warn(const std::string& line) const;
    void Error(const std::string& line) const;

    std::shared_ptr<IIdentityService> identityService;

private:
    const char* logTag;
    std::string deviceId;
};

// The platform's method where there is no Google provider. It can't be linked.
class DeviceNakamaAuthenticator : public BuiltInAuthenticator {
public:
    DeviceNakamaAuthenticator(const INakamaSettings& settings, std::shared_ptr<IIdentityService> identityService);
    std::string AuthenticatorId() const override { return NakamaAuthenticatorIds::Device; }
    Task<SessionPtr> AuthenticateAsync(
        ApiClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;
    Task<LinkResult> LinkAsync(AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;
    Task<bool> UnlinkAsync(AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;
    Task<bool> IsLinkedAsync(AccountClient, CancellationToken) override { return Task<bool>::FromResult(false); }
    bool IsLinked() const override { return false; }
};

// ---- E-mail

// Shared by the two e-mail methods: an account has one address, whichever of them linked it.
struct EmailLinkCache {
    bool isLinked = false;
};

class EmailNakamaAuthenticatorBase : public BuiltInAuthenticator {
public:
    Task<bool> UnlinkAsync(AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;
    Task<bool> IsLinkedAsync(AccountClient client, CancellationToken token) override;
    bool IsLinked() const override { return linkCache->isLinked; }
    void InvalidateLinkedCache() override { linkCache->isLinked = false; }
    void MarkLinked() override { linkCache->isLinked = true; }

protected:
    EmailNakamaAuthenticatorBase(const char* logTag, const INakamaSettings& settings,
        std::shared_ptr<IIdentityService> identityService, std::shared_ptr<EmailLinkCache> linkCache);
    void Require(const std::string& value, const char* property, const char* method) const;  // for a sign-in
    bool Has(const std::string& value, const char* property) const;                          // for a link
    LinkResult ResultOfFailedLink(const std::exception_ptr& error) const;  // throws what is no result

private:
    std::shared_ptr<EmailLinkCache> linkCache;
};

class EmailPasswordNakamaAuthenticator : public EmailNakamaAuthenticatorBase {
public:
    // Without a cache it has one of its own.
    EmailPasswordNakamaAuthenticator(const INakamaSettings& settings, std::shared_ptr<IIdentityService> identityService,
        std::shared_ptr<EmailLinkCache> linkCache = nullptr);
    std::string AuthenticatorId() const override { return NakamaAuthenticatorIds::EmailPassword; }
    Task<SessionPtr> AuthenticateAsync(
        ApiClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;
    Task<LinkResult> LinkAsync(AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;
};

// Proves the address by a mailed code. One that isn't given is requested, and asked of the IEmailCodeVerifier.
class EmailCodeNakamaAuthenticator : public EmailNakamaAuthenticatorBase {
public:
    static constexpr const char* ConcreteRequiredMessage =
        "Email code code-request APIs require EmailCodeNakamaAuthenticator (or a subclass). A custom INakamaAuthenticator override of EmailCode supports AuthenticateAsync/LinkAsync only.";

    EmailCodeNakamaAuthenticator(const INakamaSettings& settings, std::shared_ptr<IIdentityService> identityService,
        std::shared_ptr<EmailLinkCache> linkCache = nullptr);
    std::string AuthenticatorId() const override { return NakamaAuthenticatorIds::EmailCode; }
    Task<SessionPtr> AuthenticateAsync(
        ApiClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;
    Task<LinkResult> LinkAsync(AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;

    // Both throw at the call for an empty address.
    Task<void> RequestAuthenticationCodeAsync(ApiClient client, std::string email, CancellationToken token);
    Task<void> RequestLinkCodeAsync(AccountClient client, std::string email, CancellationToken token);

private:
    std::shared_ptr<IEmailCodeVerifier> GetVerifier() const;  // logs and answers none when there is none
};

// ---- Google

// What the two Google methods share. A token that isn't given is fetched from the platform's provider.
class GoogleNakamaAuthenticatorBase : public BuiltInAuthenticator {
public:
    Task<bool> UnlinkAsync(AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;
    Task<bool> IsLinkedAsync(AccountClient client, CancellationToken token) override;
    bool IsLinked() const override { return isLinkedCached; }
    void InvalidateLinkedCache() override { isLinkedCached = false; }
    void MarkLinked() override { isLinkedCached = true; }

protected:
    struct LinkToken {
        std::string token;
        std::optional<LinkResult> earlyResult;  // in place of a token
    };
    GoogleNakamaAuthenticatorBase(const char* logTag, AuthProviderType provider, const INakamaSettings& settings,
        std::shared_ptr<IIdentityService> identityService);
    Task<std::string> TokenForSignIn(std::string given, const char* tokenName, CancellationToken token);
    Task<LinkToken> FetchTokenForLink(const char* failureText, CancellationToken token);

private:
    std::string DisplayName() const { return AuthProviderDisplayNames::GetDisplayName(provider); }

    AuthProviderType provider;
    bool isLinkedCached = false;
};

// Sends the token as a code; a link that is refused is tried once more with it as an ID token.
class GooglePlayGamesNakamaAuthenticator : public GoogleNakamaAuthenticatorBase {
public:
    GooglePlayGamesNakamaAuthenticator(
        const INakamaSettings& settings, std::shared_ptr<IIdentityService> identityService);
    std::string AuthenticatorId() const override { return NakamaAuthenticatorIds::GooglePlayGames; }
    Task<SessionPtr> AuthenticateAsync(
        ApiClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;
    Task<LinkResult> LinkAsync(AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;

private:
    Task<LinkResult> LinkWithIdTokenInstead(AccountClient client, std::string googleToken, CancellationToken token);
};

// Sends the token in the form that GoogleSignInAuthConfig names, and in the other one when that is refused.
class GoogleSignInNakamaAuthenticator : public GoogleNakamaAuthenticatorBase {
public:
    GoogleSignInNakamaAuthenticator(const INakamaSettings& settings, std::shared_ptr<IIdentityService> identityService);
    std::string AuthenticatorId() const override { return NakamaAuthenticatorIds::GoogleSignIn; }
    Task<SessionPtr> AuthenticateAsync(
        ApiClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;
    Task<LinkResult> LinkAsync(AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) override;

private:
    Task<LinkResult> LinkInEitherForm(AccountClient client, std::string googleToken, CancellationToken token);
};

}
