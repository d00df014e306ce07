#include "backend/session/AccountClient.h"

#include "backend/core/GrpcClient.h"
#include "backend/core/NakamaLogger.h"
#include "backend/core/WireRecords.h"
#include "engine/base/EnumName.h"

namespace Nakama {

// How loud a failure is: a link that is refused is part of the game, a merge that fails is not.
enum class Severity { Error, Link, GoogleLink };

static void LogFailure(const std::exception_ptr& error, Severity severity, const std::string& operation) {
    if (GrpcCallCancellation::IsCancellation(error)) return;
    try {
        std::rethrow_exception(error);
    } catch (const RpcException& refusal) {
        if (severity != Severity::Error && refusal.Code() == StatusCode::AlreadyExists)
            return NakamaLogger::Accounts().Warn(
                operation +
                " returned AlreadyExists (expected for account-link conflicts; handled via the account-merge flow, not an error). Detail: " +
                refusal.Detail());
        if (severity == Severity::GoogleLink)
            return NakamaLogger::Accounts().WarnFormat(
                "{0} failed ({1}); caller may fall back to an alternate Google token mode. Detail: {2}", operation,
                EnumName(refusal.Code()), refusal.Detail());
    } catch (...) {
    }
    NakamaLogger::Accounts().Exception(error, operation + " failed");
}

template <class T> static Task<T> Logged(Task<T> call, Severity severity, const char* operation) {
    try {
        if constexpr (std::is_void_v<T>) co_await call;
        else co_return co_await call;
    } catch (...) {
        LogFailure(std::current_exception(), severity, operation);
        throw;
    }
}

class GrpcAccountClient final : public GrpcClient<IAccountClient> {
public:
    static constexpr double answerWithinSeconds = 60;  // a sign-in may wait for it
    GrpcAccountClient() : GrpcClient("nakama.api.AccountService", answerWithinSeconds) {}

    // ---- The account

    Task<Account> GetAccountAsync(CancellationToken token, std::optional<std::string> sessionToken) override {
        return Logged(Send<wire::Account>("GetAccount", Empty(), UserHeaders(sessionToken), std::move(token),
                          [](const wire::Account& answer) { return FromWire(answer); }),
            Severity::Error, "GetAccountAsync");
    }
    Task<void> UpdateAccountAsync(std::optional<std::string> displayName, std::optional<std::string> avatarUrl,
        CancellationToken token) override {
        wire::UpdateAccountReq request;
        if (displayName) request.mutable_display_name()->set_value(*displayName);
        if (avatarUrl) request.mutable_avatar_url()->set_value(*avatarUrl);
        return Link<wire::UpdateAccountResp>("UpdateAccount", request, std::move(token), "UpdateAccountAsync");
    }
    Task<MergeAccountResult> MergeAccountAsync(std::string fromAccountSessionToken,
        std::optional<std::string> overrideToken, CancellationToken token) override {
        if (fromAccountSessionToken.empty())
            return Refuse<MergeAccountResult>("Session token cannot be null or empty", "fromAccountSessionToken");
        wire::MergeAccountReq request;
        request.set_from_account_session_token(fromAccountSessionToken);
        return Logged(
            Send<wire::MergeAccountResp>("MergeAccount", request, UserHeaders(overrideToken), std::move(token),
                [](const wire::MergeAccountResp& answer) {
                    return MergeAccountResult{
                        answer.has_account() ? std::optional(FromWire(answer.account())) : std::nullopt};
                }),
            Severity::Error, "MergeAccountAsync");
    }
    Task<DeleteAccountResult> DeleteAccountAsync(CancellationToken token) override {
        return Logged(SendAsUser<wire::DeleteAccountResp>("DeleteAccount", wire::DeleteAccountReq(), std::move(token),
                          [](const wire::DeleteAccountResp&) { return DeleteAccountResult{true}; }),
            Severity::Error, "DeleteAccountAsync");
    }

    // ---- Linking

    Task<void> LinkAppleAsync(std::string appleToken, CancellationToken token) override {
        if (appleToken.empty()) return Refuse<void>("Token cannot be null or empty", "token");
        wire::LinkAppleReq request;
        request.set_token(appleToken);
        return Link<wire::LinkAppleResp>("LinkApple", request, std::move(token), "LinkAppleAsync");
    }
    Task<void> LinkGameCenterAsync(AccountGameCenter account, CancellationToken token) override {
        NakamaLogger::Accounts().Debug("Mapping AccountGameCenter with PublicKeyUrl: " + account.publicKeyUrl);
        wire::LinkGameCenterReq request;
        ToWire(account, *request.mutable_account());
        return Link<wire::LinkGameCenterResp>("LinkGameCenter", request, std::move(token), "LinkGameCenterAsync");
    }
    Task<void> LinkDeviceAsync(std::string deviceId, CancellationToken token) override {
        if (deviceId.empty()) return Refuse<void>("Device ID cannot be null or empty", "deviceId");
        wire::LinkDeviceReq request;
        request.set_id(deviceId);
        return Link<wire::LinkDeviceResp>("LinkDevice", request, std::move(token), "LinkDeviceAsync");
    }
    Task<void> LinkEmailAsync(std::string email, std::string password, CancellationToken token) override {
        if (email.empty()) return Refuse<void>("Email cannot be null or empty", "email");
        if (password.empty()) return Refuse<void>("Password cannot be null or empty", "password");
        wire::LinkEmailReq request;
        request.set_email(email);
        request.set_password(password);
        return Link<wire::LinkEmailResp>("LinkEmail", request, std::move(token), "LinkEmailAsync");
    }
    Task<void> LinkFacebookAsync(std::string facebookToken, CancellationToken token) override {
        if (facebookToken.empty()) return Refuse<void>("Token cannot be null or empty", "token");
        wire::LinkFacebookReq request;
        request.mutable_account()->set_token(facebookToken);
        return Link<wire::LinkFacebookResp>("LinkFacebook", request, std::move(token), "LinkFacebookAsync");
    }
    Task<void> LinkGoogleAsync(std::string googleToken, CancellationToken token) override {
        if (googleToken.empty()) return Refuse<void>("Token cannot be null or empty", "token");
        wire::LinkGoogleReq request;
        request.set_token(googleToken);
        return Link<wire::LinkGoogleResp>(
            "LinkGoogle", request, std::move(token), "LinkGoogleAsync", Severity::GoogleLink);
    }
    Task<void> LinkGoogleWithCodeAsync(std::string code, CancellationToken token) override {
        if (code.empty()) return Refuse<void>("Code cannot be null or empty", "code");
        wire::LinkGoogleWithCodeReq request;
        request.set_code(code);
        return Link<wire::LinkGoogleWithCodeResp>(
            "LinkGoogleWithCode", request, std::move(token), "LinkGoogleWithCodeAsync", Severity::GoogleLink);
    }
    Task<void> LinkEmailRequestCodeAsync(std::string email, CancellationToken token) override {
        if (email.empty()) return Refuse<void>("Email cannot be null or empty", "email");
        wire::LinkEmailRequestCodeReq request;
        request.set_email(email);
        return Link<wire::LinkEmailRequestCodeResp>(
            "LinkEmailRequestCode", request, std::move(token), "LinkEmailRequestCodeAsync");
    }
    Task<void> LinkEmailVerifyCodeAsync(std::string email, std::string code, CancellationToken token) override {
        if (email.empty()) return Refuse<void>("Email cannot be null or empty", "email");
        if (code.empty()) return Refuse<void>("Code cannot be null or empty", "code");
        wire::LinkEmailVerifyCodeReq request;
        request.set_email(email);
        request.set_code(code);
        return Link<wire::LinkEmailVerifyCodeResp>(
            "LinkEmailVerifyCode", request, std::move(token), "LinkEmailVerifyCodeAsync");
    }

    // ---- Unlinking

    Task<void> UnlinkAppleAsync(CancellationToken token) override {
        return Link<wire::UnlinkAppleResp>("UnlinkApple", wire::UnlinkAppleReq(), std::move(token), "UnlinkAppleAsync");
    }
    Task<void> UnlinkGameCenterAsync(CancellationToken token) override {
        return Link<wire::UnLinkGameCenterResp>(
            "UnlinkGameCenter", wire::UnLinkGameCenterReq(), std::move(token), "UnlinkGameCenterAsync");
    }
    Task<void> UnlinkEmailAsync(CancellationToken token) override {
        return Link<wire::UnlinkEmailResp>("UnlinkEmail", wire::UnlinkEmailReq(), std::move(token), "UnlinkEmailAsync");
    }
    Task<void> UnlinkFacebookAsync(CancellationToken token) override {
        return Link<wire::UnlinkFacebookResp>(
            "UnlinkFacebook", wire::UnlinkFacebookReq(), std::move(token), "UnlinkFacebookAsync");
    }
    Task<void> UnlinkGoogleAsync(CancellationToken token) override {
        return Link<wire::UnlinkGoogleResp>(
            "UnlinkGoogle", wire::UnlinkGoogleReq(), std::move(token), "UnlinkGoogleAsync");
    }
    Task<UnlinkDeviceResult> UnlinkDeviceAsync(std::string deviceId, bool force, CancellationToken token) override {
        if (deviceId.empty()) return Refuse<UnlinkDeviceResult>("Device ID cannot be null or empty", "deviceId");
        wire::UnlinkDeviceV2Req request;
        request.set_id(deviceId);
        request.set_force(force);
        return Logged(SendAsUser<wire::UnlinkDeviceV2Resp>("UnlinkDeviceV2", request, std::move(token),
                          [](const wire::UnlinkDeviceV2Resp& answer) {
                              const int status = answer.status();
                              return UnlinkDeviceResult{status >= 1 && status <= 3 ? UnlinkDeviceStatus(status)
                                                                                   : UnlinkDeviceStatus::Failure};
                          }),
            Severity::Error, "UnlinkDeviceAsync");
    }

private:
    template <class Answer>
    Task<void> Link(const char* method, const Message& request, CancellationToken token, const char* operation,
        Severity severity = Severity::Link) const {
        return Logged(SendAsUser<Answer>(method, request, std::move(token)), severity, operation);
    }
};

std::shared_ptr<IAccountClient> MakeAccountClient() { return std::make_shared<GrpcAccountClient>(); }

}
