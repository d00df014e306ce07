#include "backend/identity/IdentityService.h"

#include "backend/identity/IdentityLogger.h"
#include "backend/identity/StickyId.h"
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"

namespace Nakama {

static constexpr const char *mavrinIdKey = "MAVRIN_ANALYTICS_USER_IDENTIFIER",
                            *mavrinIdNormalizedKey = "MAVRIN_ANALYTICS_USER_IDENTIFIER_NORMALIZED",
                            *installationIdKey = "identity.installationid", *nonStickyIdKey = "identity.nonstickyid";

// ---- What the interface answers by itself

Task<UserAuthInfoResult> IIdentityService::TryRestoreSessionAsync(CancellationToken token) {
    return GetUserAuthInfoAsync(std::move(token));
}
Task<UserAuthInfoResult> IIdentityService::GetUserAuthInfoAsync(const std::string&, CancellationToken token) {
    return GetUserAuthInfoAsync(std::move(token));
}
Task<UserAuthInfoResult> IIdentityService::TryRestoreSessionAsync(const std::string&, CancellationToken token) {
    return TryRestoreSessionAsync(std::move(token));
}
UserAuthProviderPtr IIdentityService::GetUserAuthProvider(const std::string&) { return nullptr; }
Task<UserAuthInfoResult> IIdentityService::GetUserAuthInfoAsync(AuthProviderType type, CancellationToken token) {
    return GetUserAuthInfoAsync(EnumName(type), std::move(token));
}
UserAuthProviderPtr IIdentityService::GetUserAuthProvider(AuthProviderType type) {
    return GetUserAuthProvider(EnumName(type));
}

std::string IdentityServiceExtensions::GetDeviceId(IIdentityService& identity, const NakamaSettingsAsset& settings) {
    return settings.useStickyId ? identity.GetStickyId() : identity.GetNonStickyId();
}
std::string IdentityServiceExtensions::GetLegacyDeviceId(
    IIdentityService& identity, const NakamaSettingsAsset& settings) {
    return settings.useStickyId ? identity.GetLegacyStickyId() : "";
}

// ---- Construction

IdentityService::IdentityService(
    std::shared_ptr<UserAuthProviderSelector> newSelector, std::shared_ptr<IKeychainService> keychain)
    : selector(std::move(newSelector)), keychainService(std::move(keychain)) {
    if (!keychainService) throw ArgumentNullException("keychainService");
    if (!selector) throw ArgumentNullException("selector");
    stickyIdWrapper = std::make_shared<StickyIdWrapper>();
    userAuthProvider = selector->GetPrimaryProvider();
    GetMavrinId();
}
IdentityService::IdentityService(std::shared_ptr<IKeychainService> keychain)
    : IdentityService(std::make_shared<UserAuthProviderSelector>(), std::move(keychain)) {}
IdentityService::IdentityService(UserAuthProviderPtr provider, std::shared_ptr<IKeychainService> keychain)
    : IdentityService(std::move(provider), std::move(keychain), std::make_shared<StickyIdWrapper>()) {}
IdentityService::IdentityService(
    UserAuthProviderPtr provider, std::shared_ptr<IKeychainService> keychain, std::shared_ptr<StickyIdWrapper> wrapper)
    : stickyIdWrapper(std::move(wrapper)), userAuthProvider(std::move(provider)), keychainService(std::move(keychain)) {
    if (!stickyIdWrapper) throw ArgumentNullException("stickyIdWrapper");
    if (!userAuthProvider) throw ArgumentNullException("userAuthProvider");
    if (!keychainService) throw ArgumentNullException("keychainService");
    GetMavrinId();
}

// ---- Ids in the preferences; each may be the only way into an account, so it is saved at once

static std::string ReadId(const char* key) {
    const std::string id = Preferences::GetText(key);
    return IsUsableId(id) ? id : "";
}

static const std::string& ReadOrMint(std::string& cached, const char* key) {
    if (cached.empty()) cached = ReadId(key);
    if (cached.empty()) {
        cached = Crypto::NewGuid();
        Preferences::SetText(key, cached);
        SaveOrLog();
    }
    return cached;
}

std::string IdentityService::GetNonStickyId() { return ReadOrMint(nonStickyId, nonStickyIdKey); }
std::string IdentityService::GetInstallationId() { return ReadOrMint(installationId, installationIdKey); }

std::string IdentityService::GetMavrinId() {
    if (!mavrinId.empty()) return mavrinId;
    mavrinId = ReadId(mavrinIdKey);
    if (!mavrinId.empty() && Preferences::HasKey(mavrinIdNormalizedKey)) return mavrinId;
    mavrinId = ToLower(mavrinId.empty() ? Crypto::NewGuid() : mavrinId);
    Preferences::SetText(mavrinIdKey, mavrinId);
    Preferences::SetInt(mavrinIdNormalizedKey, 1);
    SaveOrLog();
    return mavrinId;
}

void IdentityService::ClearInstallationId() {
    installationId.clear();
    Preferences::DeleteKey(installationIdKey);
    SaveOrLog();
}

void IdentityService::ResetLocalData() {
    IdentityLogger::Auth().Warn("ResetLocalData: clearing all local identity data.");
    for (const UserAuthProviderPtr& provider : selector ? selector->GetAllProviders() : std::vector{userAuthProvider})
        provider->ClearCache();
    installationId = nonStickyId = mavrinId = "";
    for (const char* key : {installationIdKey, nonStickyIdKey, mavrinIdKey, mavrinIdNormalizedKey})
        Preferences::DeleteKey(key);
    ResetStickyId();
    Preferences::Save();
}

// ---- The sticky id

bool IdentityService::IsStickyIdReady() { return stickyIdWrapper->IsReady(); }

std::string IdentityService::GetStickyId() {
    if (!stickyId.empty()) return stickyId;
    bool persisted = false;
    const std::string id = stickyIdWrapper->Get(&persisted);
    if (id.empty()) {
        if (!std::exchange(stickyIdNotReadyLogged, true))
            IdentityLogger::StickyId().Error(
                "[IdentityService] Sticky id unavailable: the backing store is not ready yet. Wait on IsStickyIdReady/GetStickyIdAsync before authenticating.");
        return id;
    }
    stickyIdNotReadyLogged = false;
    if (persisted) {
        stickyId = id;
        stickyIdUnpersistedLogged = false;
    } else if (!std::exchange(stickyIdUnpersistedLogged, true)) {
        IdentityLogger::StickyId().Error(
            "[IdentityService] Sticky id could not be persisted; using the in-memory id for this session and retrying on every call.");
        KeepSavingStickyId().Forget("Saving of the sticky id");
    }
    return id;
}

// Without it the next start would make the player a second account.
Task<void> IdentityService::KeepSavingStickyId() {
    while (stickyIdUnpersistedLogged) {
        auto pause = Delay(10);
        co_await pause;
        GetStickyId();
    }
}

Task<std::string> IdentityService::GetStickyIdAsync(int timeoutSeconds, CancellationToken token) {
    if (!stickyId.empty()) co_return stickyId;
    const CancellationSource limit{token};
    limit.CancelAfter(timeoutSeconds);
    while (true) {
        limit.Token().ThrowIfCancelled();
        const std::string id = IsStickyIdReady() ? GetStickyId() : "";
        if (!id.empty()) co_return id;
        auto pause = Delay(0.1, limit.Token());
        co_await pause;
    }
}

std::string IdentityService::GetLegacyStickyId() {
    if (!legacyStickyId.empty()) return legacyStickyId;
    bool persisted = false;
    const std::string id = stickyIdWrapper->GetLegacy(&persisted);
    if (persisted) legacyStickyId = id;
    return id;
}

void IdentityService::ResetStickyId() {
    IdentityLogger::StickyId().Warn("ResetStickyId: rotating the sticky id.");
    stickyId = legacyStickyId = "";
    stickyIdNotReadyLogged = stickyIdUnpersistedLogged = false;
    if (!stickyIdWrapper->Reset())
        IdentityLogger::StickyId().Error(
            "[IdentityService] ResetStickyId: the persisted sticky id could NOT be deleted; the previous id will be loaded again on the next call.");
}

std::string IdentityService::GetMigratedStickyId() { return stickyIdWrapper->GetMigratedId(); }
void IdentityService::SetMigratedStickyId(const std::string& id) { stickyIdWrapper->SetMigratedId(id); }

// ---- The platform's user

Task<UserAuthInfoResult> IdentityService::GetUserAuthInfoAsync(CancellationToken token) {
    return userAuthProvider->AuthenticateAsync(std::move(token));
}
Task<UserAuthInfoResult> IdentityService::TryRestoreSessionAsync(CancellationToken token) {
    return userAuthProvider->TryRestoreSessionAsync(std::move(token));
}
Task<UserAuthInfoResult> IdentityService::GetUserAuthInfoAsync(const std::string& providerId, CancellationToken token) {
    return ProviderOrPrimary(providerId)->AuthenticateAsync(std::move(token));
}
Task<UserAuthInfoResult> IdentityService::TryRestoreSessionAsync(
    const std::string& providerId, CancellationToken token) {
    return ProviderOrPrimary(providerId)->TryRestoreSessionAsync(std::move(token));
}

UserAuthProviderPtr IdentityService::ProviderOrPrimary(const std::string& providerId) {
    if (UserAuthProviderPtr provider = GetUserAuthProvider(providerId)) return provider;
    IdentityLogger::Auth().WarnFormat(
        "Requested provider '{0}' is not available. Falling back to primary provider '{1}'.", providerId,
        userAuthProvider->ProviderId());
    return userAuthProvider;
}

UserAuthProviderPtr IdentityService::GetUserAuthProvider(const std::string& providerId) {
    return selector ? selector->GetProvider(providerId) : nullptr;
}
std::vector<std::string> IdentityService::GetAvailableProviderIds() {
    return selector ? selector->GetAvailableProviderIds() : std::vector<std::string>();
}
std::vector<AuthProviderType> IdentityService::GetAvailableProviderTypes() {
    return selector ? selector->GetAvailableProviderTypes() : std::vector<AuthProviderType>();
}

std::string IdentityService::GetUserIdOrStickyId() {
    const std::string userId = GetCachedUserId();
    return userId.empty() ? GetStickyId() : userId;
}

Task<std::string> IdentityService::GetUserIdOrStickyIdAsync() {
    if (!GetCachedUserId().empty()) co_return GetCachedUserId();
    auto signIn = userAuthProvider->AuthenticateAsync({});
    const UserAuthInfoResult& result = co_await signIn;
    if (result.success && result.userAuthInfo && !result.userAuthInfo->userId.empty())
        co_return result.userAuthInfo->userId;
    auto sticky = GetStickyIdAsync(10);
    co_return co_await sticky;
}

}
