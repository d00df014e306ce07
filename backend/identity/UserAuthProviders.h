// Signing in with the account of the phone's platform. This build has no real provider: the null one
// answers for all of them, and a mock serves development.
#pragma once
#include "backend/core/NakamaApi.h"

namespace Nakama {

enum class AuthProviderType { None, Google, GoogleSignIn, Apple, AppleGameCenter, Mock };
enum class GoogleSignInTokenMode { IdToken, AuthCode };

// The id of a type is its enumerator's name.
struct AuthProviderIds {
    static constexpr const char *None = "None", *Google = "Google", *GoogleSignIn = "GoogleSignIn", *Apple = "Apple",
                                *AppleGameCenter = "AppleGameCenter", *Mock = "Mock";
};
struct AuthProviderDisplayNames {
    static std::string GetDisplayName(const std::string& providerId);  // an unknown id stays as it is
    static std::string GetDisplayName(AuthProviderType type);
};

// How Google Sign-In is set up in this run; the identity package fills it from its settings.
struct GoogleSignInAuthConfig {
    static std::string& WebClientId();
    static GoogleSignInTokenMode& TokenMode();
};

// How a sign-in of the platform ended. A refusal is a result, not an error.
struct UserAuthInfoResult {
    bool success = false;
    std::optional<UserAuthInfo> userAuthInfo;
    std::string error;

    static UserAuthInfoResult Succeeded(UserAuthInfo info) { return {true, std::move(info), ""}; }
    static UserAuthInfoResult Failed(std::string error) { return {false, std::nullopt, std::move(error)}; }
};

// One account system of the platform. User and token live in memory only; both are empty while unknown.
class IUserAuthProvider {
public:
    virtual ~IUserAuthProvider() = default;
    virtual std::string ProviderId() const = 0;
    virtual bool IsAuthenticated() const = 0;
    virtual Task<UserAuthInfoResult> AuthenticateAsync(CancellationToken token) = 0;  // may ask the player
    virtual Task<UserAuthInfoResult> TryRestoreSessionAsync(CancellationToken token);  // never does
    virtual std::optional<UserAuthInfo> GetCachedUserAuthInfo() const = 0;
    virtual std::string GetCachedUserId() const = 0;
    virtual std::string GetCachedToken() const = 0;
    virtual void ClearCache() {}
};
using UserAuthProviderPtr = std::shared_ptr<IUserAuthProvider>;

// Answers where the platform has no account system.
class NullUserAuthProvider final : public IUserAuthProvider {
public:
    std::string ProviderId() const override { return AuthProviderIds::None; }
    bool IsAuthenticated() const override { return false; }
    Task<UserAuthInfoResult> AuthenticateAsync(CancellationToken token) override;
    std::optional<UserAuthInfo> GetCachedUserAuthInfo() const override { return std::nullopt; }
    std::string GetCachedUserId() const override { return ""; }
    std::string GetCachedToken() const override { return ""; }
};

// Makes up a user after a short wait, or fails on demand. For development.
class MockUserAuthProvider final : public IUserAuthProvider, public std::enable_shared_from_this<MockUserAuthProvider> {
public:
    explicit MockUserAuthProvider(bool simulateFailure = false, int authDelayMs = 100)
        : simulateFailure(simulateFailure), authDelayMs(authDelayMs) {}
    void SetSimulateFailure(bool fails) { simulateFailure = fails; }
    void SetAuthDelay(int milliseconds) { authDelayMs = milliseconds; }
    void SetAuthInfo(std::string userId, std::string token) { cached = {std::move(userId), std::move(token)}; }

    std::string ProviderId() const override { return AuthProviderIds::Mock; }
    bool IsAuthenticated() const override { return !cached.userId.empty() && !cached.token.empty(); }
    Task<UserAuthInfoResult> AuthenticateAsync(CancellationToken token) override;
    std::optional<UserAuthInfo> GetCachedUserAuthInfo() const override;
    std::string GetCachedUserId() const override { return cached.userId; }
    std::string GetCachedToken() const override { return cached.token; }
    void ClearCache() override;

private:
    UserAuthInfoResult MakeUpUser(const CancellationToken& token);

    UserAuthInfo cached;
    bool simulateFailure;
    int authDelayMs;
    bool isAuthenticating = false;
};

// Which providers exist on this platform. A build that adds one makes it here.
struct UserAuthProviderFactory {
    static UserAuthProviderPtr Create(AuthProviderType type);  // or none
    static bool IsAvailable(AuthProviderType type);

    static UserAuthProviderPtr CreateMock() { return std::make_shared<MockUserAuthProvider>(); }
    static UserAuthProviderPtr CreateGoogle() { return nullptr; }
    static UserAuthProviderPtr CreateGoogleSignIn() { return nullptr; }
    static UserAuthProviderPtr CreateApple() { return nullptr; }
    static UserAuthProviderPtr CreateAppleGameCenter() { return nullptr; }
    static constexpr bool IsMockAvailable = true, IsGoogleAvailable = false, IsGoogleSignInAvailable = false,
                          IsAppleAvailable = false, IsAppleGameCenterAvailable = false;
};

// Providers that a game brings itself. A .cpp of the game names them:
//     static AutoGeneratedAuthProviders own([] { return AutoGeneratedAuthProviders::List{…}; });
class AutoGeneratedAuthProviders {
public:
    using List = std::vector<UserAuthProviderPtr>;
    explicit AutoGeneratedAuthProviders(List (*make)()) : make(make), next(std::exchange(first, this)) {}
    static List GetProviders();

private:
    List (*make)();
    AutoGeneratedAuthProviders* next;
    static AutoGeneratedAuthProviders* first;
};

// Builds the providers once and picks the primary one: the first that exists, else a null provider.
class UserAuthProviderSelector {
public:
    explicit UserAuthProviderSelector(const std::vector<UserAuthProviderPtr>& customProviders = {});
    explicit UserAuthProviderSelector(const std::vector<AuthProviderType>& providerTypes);
    static std::vector<AuthProviderType> GetDefaultPlatformProviders();

    const UserAuthProviderPtr& GetPrimaryProvider() const { return primaryProvider; }
    UserAuthProviderPtr GetProvider(const std::string& providerId) const;  // or none
    UserAuthProviderPtr GetProvider(AuthProviderType type) const;
    const std::vector<UserAuthProviderPtr>& GetAllProviders() const { return providers; }
    std::vector<std::string> GetAvailableProviderIds() const;
    std::vector<AuthProviderType> GetAvailableProviderTypes() const;  // of those whose id names a type

private:
    void BuildProviders(const std::vector<AuthProviderType>& types, const std::vector<UserAuthProviderPtr>& custom);
    void AddPlatformProvider(AuthProviderType type);
    void RegisterAll(const std::vector<UserAuthProviderPtr>& list, const char* kind);
    void Register(UserAuthProviderPtr provider);

    std::vector<UserAuthProviderPtr> providers;  // in order of registration
    UserAuthProviderPtr primaryProvider;
};

}
