/*
 * Signs in with an e-mail address and links it to or unlinks it from the player's account, with a
 * password or a mailed code as proof. In the code flow an empty code starts a round trip: the
 * server mails one, the registered verifier asks the player, and the answer is sent back for
 * checking. Signing in reports trouble by exceptions, while linking turns missing input,
 * cancellation and a taken address into results and rethrows the rest. Link state lives in an
 * EmailLinkCache that several methods can share, and it changes only after the server has
 * answered.
 */
#include "backend/identity/Authenticators.h"
#include "backend/core/Errors.h"
#include "backend/session/AccountClient.h"
#include "backend/session/NakamaApiClient.h"
#include "engine/base/Format.h"
#include "sdk/DravikServices.h"

namespace Nakama {

// Used twice: GetVerifier logs it, and AuthenticateAsync attaches it as the inner cause of its
// exception.
static constexpr const char* noVerifierMessage =
    "No IEmailCodeVerifier registered. Register one via DravikServices.Add<IEmailCodeVerifier>(...) before initiating the email/code flow, or provide VerificationCode on NakamaAuthenticatorInfo.";

// Within a catch block: a call that was cancelled goes on as a cancellation, any other error as it is.
[[noreturn]] static void RethrowSignInError(const char* cancellationMessage) {
    // The cancelled call is kept as the inner cause. The bare throw below preserves the type and
    // status of other errors, and it needs an exception in flight, without which the program would
    // terminate.
    if (HasStatus(std::current_exception(), StatusCode::Cancelled))
        throw OperationCanceledException(cancellationMessage, std::current_exception());
    throw;
}

// Without a shared cache the method makes its own, so linkCache is never null. Methods given the
// same cache see each other's links and unlinks at once.
EmailNakamaAuthenticatorBase::EmailNakamaAuthenticatorBase(const char* logTag, const INakamaSettings& settings,
    std::shared_ptr<IIdentityService> identity, std::shared_ptr<EmailLinkCache> sharedCache)
    : BuiltInAuthenticator(logTag, settings, std::move(identity)),
      linkCache(sharedCache ? std::move(sharedCache) : std::make_shared<EmailLinkCache>()) {}

// Failures of the call, cancellation included, become false instead of an exception. The cache is
// cleared after the await, so a refused unlink still shows as linked.
Task<bool> EmailNakamaAuthenticatorBase::UnlinkAsync(
    AccountClient client, NakamaAuthenticatorInfo, CancellationToken token) {
    try {
        auto unlink = client->UnlinkEmailAsync(token);
        co_await unlink;
        linkCache->isLinked = false;
        co_return true;
    } catch (...) {
        Error("Failed to unlink email: " + MessageOf(std::current_exception()));
        co_return false;
    }
}

Task<bool> EmailNakamaAuthenticatorBase::IsLinkedAsync(AccountClient client, CancellationToken token) {
    try {
        // The task is held in a local so that the reference taken from it stays valid while the
        // address is read.
        auto fetch = client->GetAccountAsync(token);
        const Account& account = co_await fetch;
        linkCache->isLinked = !account.email.empty();
        co_return linkCache->isLinked;
    } catch (...) {
        // False here means that the answer is unknown; the cache keeps what it last held.
        Error("Failed to check email link status: " + MessageOf(std::current_exception()));
        co_return false;
    }
}

// For signing in, where missing input is an exception. With "Email" and "email and password" the
// message reads "Email must be set before authenticating with email and password."
void EmailNakamaAuthenticatorBase::Require(const std::string& value, const char* property, const char* method) const {
    if (!value.empty()) return;
    Error(Format("{0} is not set. Set the {0} property before calling AuthenticateAsync.", property));
    throw InvalidOperationException(Format("{0} must be set before authenticating with {1}.", property, method));
}

// For linking: logs the missing value and leaves the result to the caller.
bool EmailNakamaAuthenticatorBase::Has(const std::string& value, const char* property) const {
    if (value.empty()) Error(Format("{0} is null or empty.", property));
    return !value.empty();
}

// Called from the catch blocks of both LinkAsync methods. An Internal error, for example, matches
// neither case, so it is logged and thrown again, and the link task fails with it.
LinkResult EmailNakamaAuthenticatorBase::ResultOfFailedLink(const std::exception_ptr& error) const {
    if (GrpcCallCancellation::IsCancellation(error)) return LinkResult::Cancel;
    if (HasStatus(error, StatusCode::AlreadyExists)) return LinkResult::AnotherAccountAlreadyExists;
    Error(ErrorAs<RpcException>(error) ? "Failed to link email (RpcException): " + Describe(error)
                                       : "Failed to link email " + MessageOf(error));
    std::rethrow_exception(error);
}

// ---- With a password

EmailPasswordNakamaAuthenticator::EmailPasswordNakamaAuthenticator(const INakamaSettings& settings,
    std::shared_ptr<IIdentityService> identity, std::shared_ptr<EmailLinkCache> sharedCache)
    : EmailNakamaAuthenticatorBase(
          "EmailPasswordNakamaAuthenticator", settings, std::move(identity), std::move(sharedCache)) {}

Task<SessionPtr> EmailPasswordNakamaAuthenticator::AuthenticateAsync(
    ApiClient client, NakamaAuthenticatorInfo info, CancellationToken token) {
    Require(info.email, "Email", "email and password");
    Require(info.password, "Password", "email and password");
    try {
        auto signIn = client->AuthenticateEmailAsync(info.email, info.password, token);
        co_return co_await signIn;
    } catch (...) {
        RethrowSignInError("Email authentication cancelled.");
    }
}

Task<LinkResult> EmailPasswordNakamaAuthenticator::LinkAsync(
    AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) {
    if (!Has(info.email, "Email") || !Has(info.password, "Password")) co_return LinkResult::Fail;
    try {
        auto link = client->LinkEmailAsync(info.email, info.password, token);
        co_await link;
    } catch (...) {
        co_return ResultOfFailedLink(std::current_exception());
    }
    // Reached only when the server has accepted the link, as the catch block returns or throws.
    MarkLinked();
    co_return LinkResult::Success;
}

// ---- With a code

EmailCodeNakamaAuthenticator::EmailCodeNakamaAuthenticator(const INakamaSettings& settings,
    std::shared_ptr<IIdentityService> identity, std::shared_ptr<EmailLinkCache> sharedCache)
    : EmailNakamaAuthenticatorBase(
          "EmailCodeNakamaAuthenticator", settings, std::move(identity), std::move(sharedCache)) {}

// Looks the verifier up at each use, so one registered after this object was made is still found.
// Callers must handle null.
std::shared_ptr<IEmailCodeVerifier> EmailCodeNakamaAuthenticator::GetVerifier() const {
    auto verifier = DravikServices::TryGet<IEmailCodeVerifier>();
    if (!verifier) Error(noVerifierMessage);
    return verifier;
}

Task<SessionPtr> EmailCodeNakamaAuthenticator::AuthenticateAsync(
    ApiClient client, NakamaAuthenticatorInfo info, CancellationToken token) {
    Require(info.email, "Email", "email verification code");
    std::string code = info.verificationCode;
    try {
        if (code.empty()) {
            const auto verifier = GetVerifier();
            if (!verifier)
                throw InvalidOperationException(
                    "Email code authentication requires IEmailCodeVerifier when VerificationCode is not set (including merge re-auth after a link conflict). Register one via DravikServices.Add<IEmailCodeVerifier>(...).",
                    std::make_exception_ptr(InvalidOperationException(noVerifierMessage)));
            // The mail has to be requested before the player is asked, or there would be no code
            // to type.
            auto mail = client->AuthenticateEmailRequestCodeAsync(info.email, token);
            co_await mail;
            auto typed = verifier->GetVerificationCodeAsync(info.email, token);
            code = co_await typed;
        }
        // Still empty after the question means that the player gave up, since an empty code never
        // gets past the block above without asking.
        if (code.empty()) {
            Warn("Email verification cancelled (no code provided).");
            throw OperationCanceledException("Email verification cancelled.");
        }
        auto signIn = client->AuthenticateEmailVerifyCodeAsync(info.email, code, token);
        co_return co_await signIn;
    } catch (...) {
        RethrowSignInError("Email verification cancelled.");
    }
}

// The same flow as signing in, but with the link calls, and a missing verifier gives Fail where
// signing in throws.
Task<LinkResult> EmailCodeNakamaAuthenticator::LinkAsync(
    AccountClient client, NakamaAuthenticatorInfo info, CancellationToken token) {
    if (!Has(info.email, "Email")) co_return LinkResult::Fail;
    std::string code = info.verificationCode;
    try {
        if (code.empty()) {
            const auto verifier = GetVerifier();
            if (!verifier) co_return LinkResult::Fail;
            auto mail = client->LinkEmailRequestCodeAsync(info.email, token);
            co_await mail;
            auto typed = verifier->GetVerificationCodeAsync(info.email, token);
            code = co_await typed;
        }
        if (code.empty()) {
            Info("Email link cancelled (no code provided).");
            co_return LinkResult::Cancel;
        }
        auto link = client->LinkEmailVerifyCodeAsync(info.email, code, token);
        co_await link;
    } catch (...) {
        // Errors from the mailing and from the verifier end up here too, not just those of the
        // last call.
        co_return ResultOfFailedLink(std::current_exception());
    }
    MarkLinked();
    co_return LinkResult::Success;
}

// Mails a code ahead of signing in; passed on as verificationCode, it makes AuthenticateAsync skip
// its own mail and question. This isn't a coroutine, so an empty address throws at the call and
// not when the task is awaited.
Task<void> EmailCodeNakamaAuthenticator::RequestAuthenticationCodeAsync(
    ApiClient client, std::string email, CancellationToken token) {
    if (!Has(email, "Email")) throw ArgumentException("Email must be provided.", "email");
    Info("Requesting authentication code for email: " + email);
    return client->AuthenticateEmailRequestCodeAsync(std::move(email), std::move(token));
}

// The counterpart for LinkAsync, with the same immediate exception. The address is moved into the
// call, so it must be logged first.
Task<void> EmailCodeNakamaAuthenticator::RequestLinkCodeAsync(
    AccountClient client, std::string email, CancellationToken token) {
    if (!Has(email, "Email")) throw ArgumentException("Email must be provided.", "email");
    Info("Requesting link code for email: " + email);
    return client->LinkEmailRequestCodeAsync(std::move(email), std::move(token));
}

}
