/*
 * Links, unlinks and signs in Google accounts for two methods that share token fetching, unlinking
 * and the link check. A token can be sent as an ID token or as a code, each by its own server
 * call; when one is refused with InvalidArgument or Unauthenticated, linking tries the other once.
 * Play Games links with the code first and signs in with nothing else, while Google Sign-In starts
 * with the form that the configured mode names and can switch in both operations. A method without
 * a token gets one from the identity service before it makes its call.
 */
#include "backend/identity/Authenticators.h"
#include "backend/accounts/NakamaAuthProviderMapping.h"
#include "backend/core/Errors.h"
#include "backend/session/AccountClient.h"
#include "backend/session/NakamaApiClient.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"

namespace Nakama {

// How the server answers a token that it may take in the other form.
static bool IsTokenFormRefused(const std::exception_ptr& error) {
    // Other statuses, such as Unavailable, say nothing about the form, so they don't lead to a
    // second try.
    return HasStatus(error, StatusCode::InvalidArgument) || HasStatus(error, StatusCode::Unauthenticated);
}
// The error must hold an RpcException, or the pointer is null; callers make sure of that by a
// status check or ErrorAs.
static std::string StatusName(const std::exception_ptr& error) {
    return EnumName(ErrorAs<RpcException>(error)->Code());
}

// What the end of a link call means, where it isn't a plain failure.
static std::optional<LinkResult> ResultOfLink(const std::exception_ptr& error) {
    // The empty result at the end leaves the choice to the caller, which may try the other form,
    // report Fail or throw.
    if (!error) return LinkResult::Success;
    if (HasStatus(error, StatusCode::AlreadyExists)) return LinkResult::AnotherAccountAlreadyExists;
    if (GrpcCallCancellation::IsCancellation(error)) return LinkResult::Cancel;
    return std::nullopt;
}

// Links in one of the two forms; gives the error, or none.
static Task<std::exception_ptr> TryLink(
    std::shared_ptr<IAccountClient> client, bool asIdToken, std::string googleToken, CancellationToken token) {
    // C++ doesn't allow co_await inside a catch handler, so the error is returned as a value and
    // the caller can await a second call after looking at it.
    try {
        auto link = asIdToken ? client->LinkGoogleAsync(googleToken, token)
                              : client->LinkGoogleWithCodeAsync(googleToken, token);
        co_await link;
        co_return nullptr;
    } catch (...) {
        co_return std::current_exception();
    }
}

// The provider decides whom the identity service asks for a token: Play Games passes Google, and
// Google Sign-In passes GoogleSignIn.
GoogleNakamaAuthenticatorBase::GoogleNakamaAuthenticatorBase(const char* logTag, AuthProviderType provider,
    const INakamaSettings& settings, std::shared_ptr<IIdentityService> identity)
    : BuiltInAuthenticator(logTag, settings, std::move(identity)), provider(provider) {}

Task<bool> GoogleNakamaAuthenticatorBase::UnlinkAsync(
    AccountClient client, NakamaAuthenticatorInfo, CancellationToken token) {
    Info("Unlinking " + DisplayName() + "...");
    try {
        auto unlink = client->UnlinkGoogleAsync(token);
        co_await unlink;
    } catch (...) {
        Error("Failed to unlink " + DisplayName() + ": " + MessageOf(std::current_exception()));
        co_return false;
    }
    // A failed unlink has returned before this line, so the cached state then stays as it was.
    isLinkedCached = false;
    Info(DisplayName() + " unlinked.");
    co_return true;
}

Task<bool> GoogleNakamaAuthenticatorBase::IsLinkedAsync(AccountClient client, CancellationToken token) {
    try {
        auto fetch = client->GetAccountAsync(token);
        const Account& account = co_await fetch;
        // The question is put for the whole Google group, and both methods link through the same
        // server calls, so a link made by one counts for the other here.
        isLinkedCached = NakamaAuthProviderMapping::IsGroupLinkedOnServer(AuthIdentityGroup::Google, account);
        co_return isLinkedCached;
    } catch (...) {
        // The cached value is left alone, so false may just mean that the account couldn't be
        // read.
        Error("Failed to check " + DisplayName() + " link status: " + MessageOf(std::current_exception()));
        co_return false;
    }
}

// A merge signs in without a token: the one of the refused link is spent.
Task<std::string> GoogleNakamaAuthenticatorBase::TokenForSignIn(
    std::string given, const char* tokenName, CancellationToken token) {
    if (!given.empty()) co_return given;
    Info(Format("{0} token missing for merge re-auth; fetching a fresh token from Identity.", tokenName));
    // An exception from the identity service passes through unchanged; the checks below handle
    // answers that came back without a usable token.
    auto fetch = identityService->GetUserAuthInfoAsync(provider, token);
    const UserAuthInfoResult& result = co_await fetch;
    if (!result.success) {
        Error(Format("Failed to refresh {0} token for merge re-auth: {1}", tokenName, result.error));
        throw InvalidOperationException("Failed to refresh platform token for merge: " + result.error);
    }
    // Success alone isn't enough: the user info may be absent or its token empty, and both stop
    // the sign-in before the server is called.
    if (!result.userAuthInfo || result.userAuthInfo->token.empty()) {
        Error(Format("Identity returned an empty {0} token for merge re-auth.", tokenName));
        throw InvalidOperationException("Identity returned an empty platform token for merge.");
    }
    Info(Format("Fetched a fresh {0} token from Identity for merge re-auth (userId: {1}).", tokenName,
        result.userAuthInfo->userId));
    co_return result.userAuthInfo->token;
}

// Gives either a token or an earlyResult with which the link must end. Unlike TokenForSignIn it
// turns a refusal into a result, because a link reports Cancel and Fail as values.
Task<GoogleNakamaAuthenticatorBase::LinkToken> GoogleNakamaAuthenticatorBase::FetchTokenForLink(
    const char* failureText, CancellationToken token) {
    // Declared outside the try block because it is read after the task inside has gone.
    UserAuthInfoResult result;
    try {
        auto fetch = identityService->GetUserAuthInfoAsync(provider, token);
        result = co_await fetch;
    } catch (const OperationCanceledException&) {
        co_return LinkToken{"", LinkResult::Cancel};
    }
    if (result.success && result.userAuthInfo && !result.userAuthInfo->token.empty())
        co_return LinkToken{result.userAuthInfo->token, std::nullopt};
    // A refusal arrives as text: "The user has CANCELLED" gives Cancel, while "No network" is
    // logged behind failureText and gives Fail.
    if (NakamaAuthProviderMapping::IsUserCancelled(result.error)) co_return LinkToken{"", LinkResult::Cancel};
    Error(result.success ? DisplayName() + " token is still empty after identity fetch." : failureText + result.error);
    co_return LinkToken{"", LinkResult::Fail};
}

// ---- Google Play Games

GooglePlayGamesNakamaAuthenticator::GooglePlayGamesNakamaAuthenticator(
    const INakamaSettings& settings, std::shared_ptr<IIdentityService> identity)
    : GoogleNakamaAuthenticatorBase(
          "GooglePlayGamesNakamaAuthenticator", AuthProviderType::Google, settings, std::move(identity)) {}

// There is no second form here, so a refused code goes straight to the caller even where linking
// would have fallen back.
Task<SessionPtr> GooglePlayGamesNakamaAuthenticator::AuthenticateAsync(
    ApiClient client, NakamaAuthenticatorInfo info, CancellationToken token) {
    auto fetch = TokenForSignIn(info.token, "Google", token);
    const std::string& googleToken = co_await fetch;
    Info("Authenticating with Google platform token.");
    auto signIn = client->AuthenticateGoogleWithCodeAsync(googleToken, token);
    co_return co_await signIn;
}

Task<LinkResult> GooglePlayGamesNakamaAuthenticator::LinkAsync(
    AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) {
    if (info.token.empty()) {
        Error("Server token is null or empty. Try to auth first.");
        auto fetch = FetchTokenForLink("Failed to get user and token auth info. ", token);
        const LinkToken& fetched = co_await fetch;
        // A cancelled or failed fetch ends the link here, before the server hears of it.
        if (fetched.earlyResult) co_return *fetched.earlyResult;
        info.token = fetched.token;
    }
    auto link = TryLink(client, false, info.token, token);
    // Refers to the error held by link, so that task must live until the last use, after the
    // fallback.
    const std::exception_ptr& error = co_await link;
    std::optional<LinkResult> result = ResultOfLink(error);
    // A success has a null error, for which this check has to be false. A refused form leaves
    // result empty until the fallback fills it.
    if (IsTokenFormRefused(error)) {
        Warn(Format("LinkGoogleWithCodeAsync failed ({0}); trying LinkGoogleAsync fallback.", StatusName(error)));
        auto fallback = LinkWithIdTokenInstead(client, info.token, token);
        result = co_await fallback;
    }
    // Still empty means that the first call failed for another reason: Unavailable, for example,
    // gets no second call and is thrown.
    if (!result) {
        Error("Failed to link Google Play Games: " + MessageOf(error));
        std::rethrow_exception(error);
    }
    if (result == LinkResult::Success) MarkLinked();
    co_return *result;
}

// This is the last try, so leftover failures become Fail instead of an exception. If the code gets
// InvalidArgument and the ID token then gets Internal, the link ends as Fail.
Task<LinkResult> GooglePlayGamesNakamaAuthenticator::LinkWithIdTokenInstead(
    AccountClient client, std::string googleToken, CancellationToken token) {
    auto link = TryLink(client, true, googleToken, token);
    const std::exception_ptr& error = co_await link;
    if (const std::optional<LinkResult> result = ResultOfLink(error)) co_return *result;
    // StatusName needs an RpcException, so other errors are logged without a status.
    if (ErrorAs<RpcException>(error))
        Error(Format(
            "Fallback LinkGoogleAsync also failed (RpcException): {0}:{1}.", StatusName(error), MessageOf(error)));
    else Error("Fallback LinkGoogleAsync failed: " + MessageOf(error));
    co_return LinkResult::Fail;
}

// ---- Google Sign-In

static bool IsIdTokenFirst() { return GoogleSignInAuthConfig::TokenMode() == GoogleSignInTokenMode::IdToken; }

// Not a coroutine: it picks the call and hands its task on, and an error in that task appears when
// the caller awaits it.
static Task<SessionPtr> SignIn(
    INakamaApiClient& client, bool asIdToken, const std::string& googleToken, const CancellationToken& token) {
    return asIdToken ? client.AuthenticateGoogleAsync(googleToken, token)
                     : client.AuthenticateGoogleWithCodeAsync(googleToken, token);
}

GoogleSignInNakamaAuthenticator::GoogleSignInNakamaAuthenticator(
    const INakamaSettings& settings, std::shared_ptr<IIdentityService> identity)
    : GoogleNakamaAuthenticatorBase(
          "GoogleSignInNakamaAuthenticator", AuthProviderType::GoogleSignIn, settings, std::move(identity)) {}

Task<SessionPtr> GoogleSignInNakamaAuthenticator::AuthenticateAsync(
    ApiClient client, NakamaAuthenticatorInfo info, CancellationToken token) {
    auto fetch = TokenForSignIn(info.token, "Google Sign-In", token);
    const std::string& googleToken = co_await fetch;
    Info(Format("Authenticating with Google Sign-In token (mode={0})", EnumName(GoogleSignInAuthConfig::TokenMode())));
    // Read once, so that the second try takes the other form even if the mode changes while the
    // first is under way.
    const bool isIdTokenFirst = IsIdTokenFirst();
    try {
        // The await has to be inside the try block for a refusal to be caught here.
        auto first = SignIn(*client, isIdTokenFirst, googleToken, token);
        co_return co_await first;
    } catch (...) {
        if (!IsTokenFormRefused(std::current_exception())) throw;
        Warn(Format("Primary Google auth RPC failed ({0}); trying alternate token mode.",
            StatusName(std::current_exception())));
    }
    // Stands after the handler because co_await can't be used within one. Its own error isn't
    // caught, so there is no third call. In AuthCode mode, with InvalidArgument for the code,
    // AuthenticateGoogleWithCodeAsync is followed by AuthenticateGoogleAsync.
    auto second = SignIn(*client, !isIdTokenFirst, googleToken, token);
    co_return co_await second;
}

Task<LinkResult> GoogleSignInNakamaAuthenticator::LinkAsync(
    AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) {
    if (info.token.empty()) {
        Info("Token absent in authenticator info; fetching from Identity.");
        auto fetch = FetchTokenForLink("Failed to get Google Sign-In auth info: ", token);
        const LinkToken& fetched = co_await fetch;
        if (fetched.earlyResult) co_return *fetched.earlyResult;
        info.token = fetched.token;
    }
    // LinkInEitherForm doesn't touch the link state, so success is marked here, whichever form
    // brought it. Errors are logged once and go on unchanged.
    try {
        auto link = LinkInEitherForm(client, info.token, token);
        const LinkResult result = co_await link;
        if (result == LinkResult::Success) MarkLinked();
        co_return result;
    } catch (...) {
        Error("Failed to link Google Sign-In: " + MessageOf(std::current_exception()));
        throw;
    }
}

Task<LinkResult> GoogleSignInNakamaAuthenticator::LinkInEitherForm(
    AccountClient client, std::string googleToken, CancellationToken token) {
    const bool isIdTokenFirst = IsIdTokenFirst();
    const char *firstName = "LinkGoogleAsync", *secondName = "LinkGoogleWithCodeAsync";
    // The names are swapped along with the calls, so the log tells which form was refused.
    if (!isIdTokenFirst) std::swap(firstName, secondName);

    auto first = TryLink(client, isIdTokenFirst, googleToken, token);
    const std::exception_ptr& refusal = co_await first;
    // Success, a taken account and a cancellation are final and need no second try.
    if (const std::optional<LinkResult> result = ResultOfLink(refusal)) co_return *result;
    if (!IsTokenFormRefused(refusal)) std::rethrow_exception(refusal);
    Warn(Format("{0} failed ({1}). Trying {2} fallback.", firstName, StatusName(refusal), secondName));

    auto second = TryLink(client, !isIdTokenFirst, googleToken, token);
    const std::exception_ptr& error = co_await second;
    // The second form can still find the account taken: in IdToken mode, InvalidArgument followed
    // by AlreadyExists gives AnotherAccountAlreadyExists.
    if (const std::optional<LinkResult> result = ResultOfLink(error)) co_return *result;
    // An error that is no RpcException is thrown, whereas the Play Games fallback turns it into
    // Fail. This check also guards StatusName below.
    if (!ErrorAs<RpcException>(error)) std::rethrow_exception(error);
    Error(Format("{0} fallback failed: {1}:{2}", secondName, StatusName(error), MessageOf(error)));
    co_return LinkResult::Fail;
}

}
