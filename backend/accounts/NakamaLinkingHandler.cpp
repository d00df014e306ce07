#include "backend/accounts/NakamaLinkingHandler.h"

#include "backend/accounts/AccountCalls.h"
#include "backend/accounts/NakamaAuthProviderMapping.h"
#include "backend/identity/Authenticators.h"
#include "backend/identity/NakamaAuthProviderManager.h"
#include "backend/session/AccountClient.h"
#include "backend/session/NakamaTrackerRegistry.h"
#include "engine/base/EnumName.h"
#include "sdk/DravikServices.h"

namespace Nakama {

static bool IsEmail(NakamaLoginType loginType) {
    return NakamaAuthProviderMapping::ToIdentityGroup(loginType) == AuthIdentityGroup::Email;
}

NakamaLinkingHandler::NakamaLinkingHandler(std::shared_ptr<INakamaServer> newServer, GetProviderManager getManager,
    std::shared_ptr<NakamaTrackerRegistry> trackers)
    : server(std::move(newServer)), getProviderManager(std::move(getManager)), trackerRegistry(std::move(trackers)) {
    if (!server) throw ArgumentNullException("server");
    if (!getProviderManager) throw ArgumentNullException("getProviderManager");
    if (!trackerRegistry) throw ArgumentNullException("trackerRegistry");
}

const TaggedLog& NakamaLinkingHandler::Log() {
    static constexpr TaggedLog log{&NakamaLogger::Linking, "NakamaLinkingHandler"};
    return log;
}

AuthenticatorPtr NakamaLinkingHandler::GetAuthenticator(NakamaLoginType loginType) const {
    const auto manager = getProviderManager();
    Log().Debug("ProviderManager is null: {0}", !manager);
    return manager ? manager->GetAuthenticator(loginType) : nullptr;
}

AuthenticatorPtr NakamaLinkingHandler::GetAuthenticatorOrComplain(NakamaLoginType loginType) const {
    Authenticator authenticator = GetAuthenticator(loginType);
    if (!authenticator) Log().Error("Authenticator for {0} not available.", EnumName(loginType));
    return authenticator;
}

void NakamaLinkingHandler::ResetSessionState() {
    sessionGeneration++;
    providersCache = nullptr;
    hasUnstoredLinks = false;
    lastLinkInfo = nullptr;
    if (const auto manager = getProviderManager()) manager->InvalidateLinkedCaches();
}

void NakamaLinkingHandler::ThrowIfSessionChanged(int generation) const {
    if (generation != sessionGeneration) throw OperationCanceledException("The session changed meanwhile.");
}

// ---- Linking

Task<LinkResult> NakamaLinkingHandler::LinkPlatformAccountAsync(CancellationToken token) {
    return LinkAccountAsync(NakamaAuthenticatorBuilder::GetPlatformLoginType(), std::move(token));
}

Task<LinkResult> NakamaLinkingHandler::LinkAccountAsync(NakamaLoginType loginType, CancellationToken token) {
    Log().Warn("Attempting to link account to {0}", EnumName(loginType));
    Authenticator authenticator;
    if (IsEmail(loginType))
        Log().Error(
            "{0} is not supported via LinkAccountAsync. Use LinkEmailAccountAsync or LinkEmailAccountWithCodeAsync.",
            EnumName(loginType));
    else if (loginType == NakamaLoginType::Device)
        Log().Error("Device login cannot be linked. Install exactly one of com.google.signin or io.mavrin.play.games.");
    else authenticator = GetAuthenticatorOrComplain(loginType);
    if (!authenticator) co_return LinkResult::Fail;

    auto fetch = GetLinkInfoAsync(loginType, token);
    const LinkInfoFetchResult& fetched = co_await fetch;
    if (fetched.earlyResult) {
        Announce(loginType, *fetched.earlyResult);
        co_return *fetched.earlyResult;
    }
    auto link = Link(authenticator, fetched.info, token);
    co_return co_await link;
}

// The platform's own sign-in runs here. If the user changes while it is open, nothing is linked to the next one.
Task<NakamaLinkingHandler::LinkInfoFetchResult> NakamaLinkingHandler::GetLinkInfoAsync(
    NakamaLoginType loginType, CancellationToken token) {
    const std::string name = EnumName(loginType);
    const int generation = sessionGeneration;
    LinkInfoFetchResult fetched;
    try {
        auto signIn = DravikServices::Get<IIdentityService>()->GetUserAuthInfoAsync(
            NakamaAuthProviderMapping::ToAuthProviderType(loginType), token);
        const UserAuthInfoResult& result = co_await signIn;
        ThrowIfSessionChanged(generation);
        if (result.success) fetched.info = NakamaAuthenticatorInfo::FromUserAuthInfo(result.userAuthInfo, loginType);
        else if (NakamaAuthProviderMapping::IsUserCancelled(result.error)) {
            Log().Warn("User cancelled {0} link: {1}", name, result.error);
            fetched.earlyResult = LinkResult::Cancel;
        } else {
            Log().Error("Failed to get {0} token: {1}", name, result.error);
            fetched.earlyResult = LinkResult::Fail;
        }
    } catch (const OperationCanceledException&) {
        fetched.earlyResult = LinkResult::Cancel;
    } catch (...) {
        Log().Error("Failed to get {0} link info: {1}", name, CaughtMessage());
        fetched.earlyResult = LinkResult::Fail;
    }
    co_return fetched;
}

Task<LinkResult> NakamaLinkingHandler::LinkEmailAccountAsync(
    std::string email, std::string password, CancellationToken token) {
    if (const Authenticator authenticator = GetAuthenticator(NakamaLoginType::EmailPassword))
        return Link(authenticator, NakamaAuthenticatorInfo::ForEmailPassword(email, password), std::move(token));
    Log().Error("Email password authenticator not available.");
    return Task<LinkResult>::FromResult(LinkResult::Fail);
}

static std::shared_ptr<EmailCodeNakamaAuthenticator> AsEmailCode(
    const AuthenticatorPtr& authenticator, const TaggedLog& log) {
    auto concrete = std::dynamic_pointer_cast<EmailCodeNakamaAuthenticator>(authenticator);
    if (!concrete) log.Error(EmailCodeNakamaAuthenticator::ConcreteRequiredMessage);
    return concrete;
}

Task<LinkResult> NakamaLinkingHandler::LinkEmailAccountWithCodeAsync(
    std::string email, std::optional<std::string> code, CancellationToken token) {
    const auto authenticator = AsEmailCode(GetAuthenticator(NakamaLoginType::EmailCode), Log());
    if (!authenticator) return Task<LinkResult>::FromResult(LinkResult::Fail);
    return Link(authenticator, NakamaAuthenticatorInfo::ForEmailCode(email, code.value_or("")), std::move(token));
}

Task<void> NakamaLinkingHandler::RequestEmailLinkCodeAsync(std::string email, CancellationToken token) {
    const auto authenticator = AsEmailCode(GetAuthenticator(NakamaLoginType::EmailCode), Log());
    if (!authenticator) throw InvalidOperationException(EmailCodeNakamaAuthenticator::ConcreteRequiredMessage);
    auto request = authenticator->RequestLinkCodeAsync(ReadyClient<IAccountClient>(*server), email, token);
    co_await request;
}

// What the refused link has spent can't open the other account; the merge asks for it anew.
static LinkInfoPtr NormalizeForMerge(NakamaAuthenticatorInfo info, const TaggedLog& log) {
    const bool isSingleUse = info.loginType == NakamaLoginType::GooglePlayGames ||
                             info.loginType == NakamaLoginType::GameCenter ||
                             info.loginType == NakamaLoginType::GoogleSignIn;
    if (isSingleUse && !info.token.empty()) {
        log.Info("Dropping consumed {0} token from LastLinkInfo; merge re-auth will fetch a fresh token.",
            EnumName(info.loginType));
        info.token.clear();
    }
    info.verificationCode.clear();
    return std::make_shared<NakamaAuthenticatorInfo>(std::move(info));
}

// A later link may have put its own conflict in this one's place: that one is never touched.
Task<LinkResult> NakamaLinkingHandler::Link(
    Authenticator authenticator, NakamaAuthenticatorInfo info, CancellationToken token) {
    const int generation = sessionGeneration;
    const LinkInfoPtr own = lastLinkInfo = std::make_shared<NakamaAuthenticatorInfo>(info);
    LinkResult result = LinkResult::Fail;
    std::exception_ptr error;
    try {
        auto link = authenticator->LinkAsync(ReadyClient<IAccountClient>(*server), info, token);
        result = co_await link;
    } catch (...) {
        error = std::current_exception();
    }
    const bool wasOwn = lastLinkInfo == own;
    if (wasOwn) lastLinkInfo = nullptr;
    if (error) co_return EndWithError(info.loginType, error, wasOwn);

    if (generation != sessionGeneration) authenticator->InvalidateLinkedCache();  // it spoke of the user before
    else if (result == LinkResult::AnotherAccountAlreadyExists && !lastLinkInfo)
        lastLinkInfo = NormalizeForMerge(info, Log());
    if (result == LinkResult::Success) trackerRegistry->NotifyAccountLinkSuccess(info.loginType);
    if (result == LinkResult::Success && generation == sessionGeneration) {
        auto record = RecordLinkedProviderAsync(info.loginType, token);
        co_await record;
    }
    Announce(info.loginType, result);
    co_return result;
}

LinkResult NakamaLinkingHandler::EndWithError(
    NakamaLoginType loginType, const std::exception_ptr& error, bool clearedConflict) {
    const bool isCancelled = GrpcCallCancellation::IsCancellation(error);
    const char* conflict = clearedConflict ? " (LastLinkInfo cleared)" : " (no pending conflict touched)";
    const char* emailLink = loginType == NakamaLoginType::EmailCode ? "Email code link" : "Email link";
    if (isCancelled && IsEmail(loginType)) Log().Warn("{0} cancelled{1}.", emailLink, conflict);
    else if (isCancelled) Log().Warn("Link cancelled for {0}{1}.", EnumName(loginType), conflict);
    else if (IsEmail(loginType)) Log().Error("{0} failed: {1}", emailLink, DescribeFully(error));
    else Log().Error("Link failed for {0}: {1}", EnumName(loginType), DescribeFully(error));
    const LinkResult result = isCancelled ? LinkResult::Cancel : LinkResult::Fail;
    Announce(loginType, result);
    return result;
}

void NakamaLinkingHandler::Announce(NakamaLoginType loginType, LinkResult result) {
    if (result == LinkResult::Fail) trackerRegistry->NotifyAccountLinkFailed(loginType);
    onAccountLinked(result);
}

// ---- Unlinking

Task<bool> NakamaLinkingHandler::UnlinkPlatformAccountAsync(CancellationToken token) {
    return UnlinkAccountAsync(NakamaAuthenticatorBuilder::GetPlatformLoginType(), std::move(token));
}

Task<bool> NakamaLinkingHandler::UnlinkAccountAsync(NakamaLoginType loginType, CancellationToken token) {
    if (IsEmail(loginType))
        Log().Error("{0} is not supported via UnlinkAccountAsync. Use UnlinkEmailAccountAsync.", EnumName(loginType));
    else if (loginType == NakamaLoginType::Device)
        Log().Error("Device login cannot be unlinked — there is no platform identity without a Google package.");
    else if (const Authenticator authenticator = GetAuthenticatorOrComplain(loginType))
        return Unlink(authenticator, {.loginType = loginType}, std::move(token));
    return Task<bool>::FromResult(false);
}

Task<bool> NakamaLinkingHandler::UnlinkEmailAccountAsync(std::optional<std::string> email, CancellationToken token) {
    if (const Authenticator authenticator = GetAuthenticator(NakamaLoginType::EmailPassword))
        return Unlink(
            authenticator, NakamaAuthenticatorInfo::ForEmailPassword(email.value_or(""), ""), std::move(token));
    Log().Error("Email authenticator not available.");
    return Task<bool>::FromResult(false);
}

Task<bool> NakamaLinkingHandler::Unlink(
    Authenticator authenticator, NakamaAuthenticatorInfo info, CancellationToken token) {
    const int generation = sessionGeneration;
    bool success = false;
    try {
        auto unlink = authenticator->UnlinkAsync(ReadyClient<IAccountClient>(*server), info, token);
        success = co_await unlink;
    } catch (...) {
        const std::string error = DescribeFully(std::current_exception());
        if (IsEmail(info.loginType)) Log().Error("Email unlink failed: {0}", error);
        else Log().Error("Unlink failed for {0}: {1}", EnumName(info.loginType), error);
    }
    if (success && generation == sessionGeneration) {
        auto removal = RemoveLinkedGroupAsync(info.loginType, token);
        co_await removal;
    }
    onAccountUnlinked(success);
    co_return success;
}

// ---- Questions

Task<bool> NakamaLinkingHandler::IsLinkedAsync(NakamaLoginType loginType, CancellationToken token) {
    const Authenticator authenticator = GetAuthenticatorOrComplain(loginType);
    if (!authenticator) co_return false;
    const int generation = sessionGeneration;
    try {
        auto check = authenticator->IsLinkedAsync(ReadyClient<IAccountClient>(*server), token);
        const bool isLinked = co_await check;
        if (generation == sessionGeneration) co_return isLinked;
        authenticator->InvalidateLinkedCache();  // it spoke of the user before
        co_return false;
    } catch (...) {
        Log().Error("IsLinked check failed for {0}: {1}", EnumName(loginType), DescribeFully(std::current_exception()));
        co_return false;
    }
}

Task<bool> NakamaLinkingHandler::IsPlatformLinkedAsync(CancellationToken token) {
    return IsLinkedAsync(NakamaAuthenticatorBuilder::GetPlatformLoginType(), std::move(token));
}

bool NakamaLinkingHandler::IsLinked(NakamaLoginType loginType) const {
    if (const Authenticator authenticator = GetAuthenticator(loginType)) return authenticator->IsLinked();
    Log().Warn("Authenticator for {0} not available, returning false.", EnumName(loginType));
    return false;
}

bool NakamaLinkingHandler::IsPlatformLinked() const {
    return IsLinked(NakamaAuthenticatorBuilder::GetPlatformLoginType());
}

}
