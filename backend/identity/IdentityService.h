#pragma once
#include "backend/identity/UserAuthProviders.h"

class IKeychainService;

namespace Nakama {

class StickyIdWrapper;

// The ids of this device, and the user who is signed in on its platform. Found in DravikServices from the
// start of the first package on. Each id is read or minted at its first use. Main thread.
class IIdentityService {
public:
    virtual ~IIdentityService() = default;

    // Outlives a reinstallation. Empty means that its store can't be read yet, never that there is none.
    virtual std::string GetStickyId() = 0;
    // The time-out cancels the task.
    virtual Task<std::string> GetStickyIdAsync(int timeoutSeconds, CancellationToken token = {}) = 0;
    virtual bool IsStickyIdReady() = 0;
    virtual std::string GetLegacyStickyId() { return GetStickyId(); }  // what older builds derived from the hardware
    virtual std::string GetNonStickyId() = 0;   // goes with the app's data
    virtual std::string GetMavrinId() = 0;      // the user, for analytics
    virtual std::string GetInstallationId() = 0;
    virtual void ClearInstallationId() = 0;     // at a change of account and at logout
    virtual void ResetLocalData() {}            // all ids
    virtual void ResetStickyId() {}
    // For which sticky id the change from older ids is over. Stands beside it, and so outlives the preferences.
    virtual std::string GetMigratedStickyId() { return ""; }
    virtual void SetMigratedStickyId(const std::string&) {}

    // The user of the primary provider; empty when nobody is signed in.
    virtual std::string GetCachedUserId() = 0;
    virtual std::string GetCachedToken() = 0;
    virtual bool IsUserAuthenticated() = 0;
    virtual std::optional<UserAuthInfo> GetCachedUserAuthInfo() = 0;
    virtual Task<UserAuthInfoResult> GetUserAuthInfoAsync(CancellationToken token) = 0;
    virtual Task<UserAuthInfoResult> TryRestoreSessionAsync(CancellationToken token);
    virtual std::string GetUserIdOrStickyId() = 0;
    virtual Task<std::string> GetUserIdOrStickyIdAsync() = 0;

    // The same of a certain provider; the primary one answers for one that is missing.
    virtual Task<UserAuthInfoResult> GetUserAuthInfoAsync(const std::string& providerId, CancellationToken token);
    virtual Task<UserAuthInfoResult> TryRestoreSessionAsync(const std::string& providerId, CancellationToken token);
    virtual UserAuthProviderPtr GetUserAuthProvider(const std::string& providerId);  // or none
    virtual std::vector<std::string> GetAvailableProviderIds() { return {}; }
    virtual std::vector<AuthProviderType> GetAvailableProviderTypes() { return {}; }
    Task<UserAuthInfoResult> GetUserAuthInfoAsync(AuthProviderType type, CancellationToken token);
    UserAuthProviderPtr GetUserAuthProvider(AuthProviderType type);
};

// The ids that sign in by device. Whoever has one has the account: they go to the log through SecretLogFormat only.
struct IdentityServiceExtensions {
    static std::string GetDeviceId(IIdentityService& identity, const NakamaSettingsAsset& settings);  // empty: not yet
    static std::string GetLegacyDeviceId(IIdentityService& identity, const NakamaSettingsAsset& settings);  // or empty
};

// The one that the identity package builds; it lasts for the run.
class IdentityService final : public IIdentityService, public std::enable_shared_from_this<IdentityService> {
public:
    IdentityService(
        std::shared_ptr<UserAuthProviderSelector> selector, std::shared_ptr<IKeychainService> keychainService);
    explicit IdentityService(std::shared_ptr<IKeychainService> keychainService);
    IdentityService(UserAuthProviderPtr userAuthProvider, std::shared_ptr<IKeychainService> keychainService);
    IdentityService(UserAuthProviderPtr userAuthProvider, std::shared_ptr<IKeychainService> keychainService,
        std::shared_ptr<StickyIdWrapper> stickyIdWrapper);

    std::string GetStickyId() override;
    Task<std::string> GetStickyIdAsync(int timeoutSeconds, CancellationToken token = {}) override;
    bool IsStickyIdReady() override;
    std::string GetLegacyStickyId() override;
    std::string GetNonStickyId() override;
    std::string GetMavrinId() override;
    std::string GetInstallationId() override;
    void ClearInstallationId() override;
    void ResetLocalData() override;
    void ResetStickyId() override;
    std::string GetMigratedStickyId() override;
    void SetMigratedStickyId(const std::string& id) override;

    std::string GetCachedUserId() override { return userAuthProvider->GetCachedUserId(); }
    std::string GetCachedToken() override { return userAuthProvider->GetCachedToken(); }
    bool IsUserAuthenticated() override { return userAuthProvider->IsAuthenticated(); }
    std::optional<UserAuthInfo> GetCachedUserAuthInfo() override { return userAuthProvider->GetCachedUserAuthInfo(); }
    Task<UserAuthInfoResult> GetUserAuthInfoAsync(CancellationToken token) override;
    Task<UserAuthInfoResult> TryRestoreSessionAsync(CancellationToken token) override;
    std::string GetUserIdOrStickyId() override;
    Task<std::string> GetUserIdOrStickyIdAsync() override;

    using IIdentityService::GetUserAuthInfoAsync;
    using IIdentityService::GetUserAuthProvider;
    Task<UserAuthInfoResult> GetUserAuthInfoAsync(const std::string& providerId, CancellationToken token) override;
    Task<UserAuthInfoResult> TryRestoreSessionAsync(const std::string& providerId, CancellationToken token) override;
    UserAuthProviderPtr GetUserAuthProvider(const std::string& providerId) override;
    std::vector<std::string> GetAvailableProviderIds() override;
    std::vector<AuthProviderType> GetAvailableProviderTypes() override;

private:
    Task<void> KeepSavingStickyId();
    UserAuthProviderPtr ProviderOrPrimary(const std::string& providerId);

    std::string stickyId, legacyStickyId;  // kept only once they are known to last
    bool stickyIdNotReadyLogged = false, stickyIdUnpersistedLogged = false;
    std::string nonStickyId, installationId, mavrinId;
    std::shared_ptr<StickyIdWrapper> stickyIdWrapper;
    UserAuthProviderPtr userAuthProvider;
    std::shared_ptr<UserAuthProviderSelector> selector;  // or none
    std::shared_ptr<IKeychainService> keychainService;
};

}
