/*
 * Makes the authenticators for the sign-in methods and keeps them in a registry that can be
 * searched by login type or by string id. The constructor fills it in a fixed order: built-ins
 * first, then custom ones, which may replace them, and last the list of ids to offer. Lookups give
 * null when nothing matches, while the builder throws for the login types of other platforms. The
 * static queries at the end work from the same table of built-ins and need no registry.
 */
#include "backend/identity/NakamaAuthProviderManager.h"

#include "backend/core/NakamaLogger.h"
#include "backend/identity/Authenticators.h"
#include "engine/base/EnumName.h"
#include "engine/base/PerRun.h"
#include <algorithm>

namespace Nakama {

using Type = NakamaLoginType;

// The registry builds these and lists them in this order. The two Google types can be made by the
// builder but aren't here, so they are not registered as built-ins and
// IsLoginTypeSupportedForPlatform is false for them.
static constexpr NakamaLoginType platformBuiltIns[] = {Type::Device, Type::EmailPassword, Type::EmailCode};

static LogCategory& Log() { return NakamaLogger::Auth(); }

AuthenticatorPtr NakamaAuthenticatorBuilder::Create(NakamaLoginType loginType, const INakamaSettings& settings,
    const std::shared_ptr<IIdentityService>& identity, const std::shared_ptr<EmailLinkCache>& emailLinkCache) {
    Log().InfoFormat("Creating authenticator for {0}", EnumName(loginType));
    switch (loginType) {
        case Type::Device: return std::make_shared<DeviceNakamaAuthenticator>(settings, identity);
        case Type::EmailPassword:
            return std::make_shared<EmailPasswordNakamaAuthenticator>(settings, identity, emailLinkCache);
        case Type::EmailCode: return std::make_shared<EmailCodeNakamaAuthenticator>(settings, identity, emailLinkCache);
        case Type::GooglePlayGames: return std::make_shared<GooglePlayGamesNakamaAuthenticator>(settings, identity);
        case Type::GoogleSignIn: return std::make_shared<GoogleSignInNakamaAuthenticator>(settings, identity);
        case Type::Apple: throw InvalidOperationException("Apple Auth is only available in iOS");
        case Type::Mock: throw InvalidOperationException("Mock Auth is only available in Editor");
        case Type::GameCenter: throw InvalidOperationException("Game Center Auth is only available on iOS");
    }
    // Reached for a value that no case handles, such as a number cast to the enum, so callers with
    // unchecked values must test for null.
    return nullptr;
}

// Keep this in step with the cases of Create that return an object: AddBuiltIns asks here first,
// and a type let through wrongly would make Create throw out of the constructor.
bool NakamaAuthenticatorBuilder::IsAvailable(NakamaLoginType loginType) {
    return loginType == Type::GooglePlayGames || loginType == Type::GoogleSignIn || loginType == Type::EmailPassword ||
           loginType == Type::EmailCode || loginType == Type::Device;
}

NakamaLoginType NakamaAuthenticatorBuilder::GetPlatformLoginType() {
    Log().Debug("GetPlatformLoginType");
    return Type::Device;
}

AuthenticatorPtr NakamaAuthenticatorFactory::Create(
    const INakamaSettings& settings, const std::shared_ptr<IIdentityService>& identity) {
    return Create(NakamaAuthenticatorBuilder::GetPlatformLoginType(), settings, identity);
}
AuthenticatorPtr NakamaAuthenticatorFactory::Create(
    NakamaLoginType loginType, const INakamaSettings& settings, const std::shared_ptr<IIdentityService>& identity) {
    // No EmailLinkCache is passed, so an e-mail authenticator made this way gets null, not the
    // cache that a registry shares between its two.
    return NakamaAuthenticatorBuilder::Create(loginType, settings, identity);
}

// Empty until PretendProvider sets it, and the three queries below all rest on it.
static constinit PerRun<std::optional<NakamaLoginType>> pretendedProvider;

void NakamaGoogleProviderConfig::PretendProvider(NakamaLoginType provider) { pretendedProvider = provider; }
bool NakamaGoogleProviderConfig::HasConfiguredGoogleProvider() { return pretendedProvider.Get().has_value(); }

bool NakamaGoogleProviderConfig::TryGetActiveGoogleProvider(NakamaLoginType& provider) {
    // The output is written even on failure, with the enum's zero value, so it means nothing
    // unless the function returns true.
    provider = pretendedProvider.Get().value_or(NakamaLoginType());
    return HasConfiguredGoogleProvider();
}

NakamaLoginType NakamaGoogleProviderConfig::ActiveGoogleProvider() {
    if (NakamaLoginType provider; TryGetActiveGoogleProvider(provider)) return provider;
    throw InvalidOperationException(
        "No Google provider is configured on Android. Install exactly one of com.google.signin or io.mavrin.play.games (or call TryGetActiveGoogleProvider).");
}

// ---- The registry

NakamaAuthProviderManager::NakamaAuthProviderManager(const INakamaSettings& settings,
    const std::shared_ptr<IIdentityService>& identityService,
    const std::vector<AuthenticatorPtr>& customAuthenticators) {
    if (!settings) throw ArgumentNullException("settings");
    if (!identityService) throw ArgumentNullException("identityService");
    AddBuiltIns(settings, identityService);
    for (const AuthenticatorPtr& custom : customAuthenticators)
        if (custom) AddCustom(custom);
    // Must come after the custom ones, which may have added entries. Device is left out even when
    // a custom authenticator has taken its place.
    for (const auto& [id, authenticator] : authenticatorsByStringId)
        if (id != NakamaAuthenticatorIds::Device) cachedAuthenticatorIds.push_back(id);
}

void NakamaAuthProviderManager::AddBuiltIns(
    const INakamaSettings& settings, const std::shared_ptr<IIdentityService>& identity) {
    // One cache for both e-mail methods, so that they work on the same link state.
    const auto emailLinkCache = std::make_shared<EmailLinkCache>();
    for (NakamaLoginType type : platformBuiltIns) {
        const std::string name = EnumName(type);
        Log().DebugFormat("Building authenticator for {0}", name);
        if (!NakamaAuthenticatorBuilder::IsAvailable(type)) {
            Log().WarnFormat("Login type {0} is not available on this platform, skipping.", name);
            continue;
        }
        const AuthenticatorPtr authenticator =
            NakamaAuthenticatorBuilder::Create(type, settings, identity, emailLinkCache);
        authenticators[type] = authenticator;
        authenticatorsByStringId.emplace_back(authenticator->AuthenticatorId(), authenticator);
        if (type != Type::Device) supportedLoginTypes.push_back(type);
        Log().InfoFormat("Registered authenticator for {0}", name);
    }
    if (authenticators.empty()) Log().Error("No authenticators were registered. Authentication will fail.");
}

void NakamaAuthProviderManager::AddCustom(const AuthenticatorPtr& custom) {
    // Reads the class of the object itself, so the pointer must not be null; the constructor has
    // already skipped null entries.
    const std::string id = custom->AuthenticatorId(), className = ShortName(typeid(*custom));
    if (id.empty())
        return Log().WarnFormat("Custom authenticator {0} has a null or empty AuthenticatorId, skipping.", className);

    const auto known =
        std::ranges::find_if(authenticatorsByStringId, [&](const auto& entry) { return entry.first == id; });
    if (known == authenticatorsByStringId.end()) authenticatorsByStringId.emplace_back(id, custom);
    else {
        Log().WarnFormat(
            "An authenticator with id '{0}' is already registered. The custom authenticator {1} will override it.", id,
            className);
        // Replaced in place, so the id keeps its position in the list. Of two custom
        // authenticators with one id, the later wins.
        known->second = custom;
    }
    // Keeps the lookup by type in step with the one by id. A custom authenticator with the id of a
    // built-in takes over both; one with a new id, say "guild", matches nothing here and is found
    // by its string id alone.
    for (auto& [type, authenticator] : authenticators)
        if (authenticator->AuthenticatorId() == id) authenticator = custom;
    Log().InfoFormat("Registered custom authenticator '{0}' ({1})", id, className);
}

bool NakamaAuthProviderManager::IsSupported(NakamaLoginType loginType) const {
    return loginType != Type::Device && authenticators.contains(loginType);
}

AuthenticatorPtr NakamaAuthProviderManager::GetAuthenticator(NakamaLoginType loginType) const {
    const auto found = authenticators.find(loginType);
    return found == authenticators.end() ? nullptr : found->second;
}

AuthenticatorPtr NakamaAuthProviderManager::GetAuthenticator(const std::string& authenticatorId) const {
    for (const auto& [id, authenticator] : authenticatorsByStringId)
        if (id == authenticatorId) return authenticator;
    return nullptr;
}

void NakamaAuthProviderManager::InvalidateLinkedCaches() const {
    for (const auto& [id, authenticator] : authenticatorsByStringId) {
        // Caught one by one, so that an authenticator that throws doesn't keep the rest from
        // dropping their caches. The list by id is used because it also holds custom ones that
        // have no login type.
        try {
            authenticator->InvalidateLinkedCache();
        } catch (...) {
            Log().Exception(std::current_exception(),
                "InvalidateLinkedCache threw for authenticator '" + id + "'; continuing session reset.");
        }
    }
}

bool NakamaAuthProviderManager::IsLoginTypeSupportedForPlatform(NakamaLoginType loginType) {
    return loginType != Type::Device && std::ranges::count(platformBuiltIns, loginType) > 0 &&
           NakamaAuthenticatorBuilder::IsAvailable(loginType);
}

std::vector<std::string> NakamaAuthProviderManager::AvailableAuthenticatorIdsForPlatform(
    const std::vector<AuthenticatorPtr>& customAuthenticators) {
    std::vector<std::string> ids;
    // Nothing is constructed here, so built-ins go by their enum names. These must equal their
    // AuthenticatorId() for this list to agree with that of a registry.
    for (NakamaLoginType type : platformBuiltIns)
        if (IsLoginTypeSupportedForPlatform(type)) ids.push_back(EnumName(type));
    for (const AuthenticatorPtr& custom : customAuthenticators) {
        const std::string id = custom ? custom->AuthenticatorId() : "";
        // A custom one that replaces a built-in adds no second entry. Custom ids "guild", "" and
        // "guild" add just one.
        if (!id.empty() && id != NakamaAuthenticatorIds::Device && std::ranges::count(ids, id) == 0) ids.push_back(id);
    }
    return ids;
}

}
