#include "backend/session/NakamaApiClient.h"

#include "backend/core/GrpcClient.h"
#include "backend/core/WireRecords.h"
#include "engine/base/EnumName.h"
#include "nakama.pb.h"
#include "sdk/PlatformUtils.h"

namespace Nakama {

static SessionPtr MapSession(const wire::Session& session) {
    return std::make_shared<Session>(Session{session.token(), session.refresh_token(), session.user_id()});
}

class GrpcNakamaApiClient final : public GrpcClient<INakamaApiClient>,
                                  public std::enable_shared_from_this<GrpcNakamaApiClient> {
public:
    GrpcNakamaApiClient() : GrpcClient("nakama.api.Nakama") {}

    // ---- Probes, without any headers

    Task<EchoResponse> EchoAsync(CancellationToken token) override {
        return Send<wire::EchoResponse>("Echo", Empty(), {}, std::move(token),
            [](const wire::EchoResponse& answer) { return EchoResponse{ToList(answer.ips())}; });
    }
    Task<void> WarmupAsync(CancellationToken token) override {
        return Send<wire::EchoResponse>("Echo", Empty(), {}, std::move(token));
    }
    Task<std::string> GetVersionAsync(CancellationToken token) override {
        return Send<google::protobuf::StringValue>("Version", Empty(), {}, std::move(token),
            [](const google::protobuf::StringValue& answer) { return answer.value(); });
    }
    Task<ServerTime> GetServerTimeAsync(CancellationToken token) override {
        return Send<wire::ServerTime>("ServerTime", Empty(), {}, std::move(token),
            [](const wire::ServerTime& answer) { return ServerTime{answer.epoch_seconds()}; });
    }

    // ---- Sessions

    Task<SessionPtr> SessionRefreshAsync(std::string refreshToken, CancellationToken token) override {
        if (refreshToken.empty()) return Refuse<SessionPtr>("Refresh token cannot be null or empty", "refreshToken");
        wire::SessionRefreshRequest request;
        request.set_token(refreshToken);
        return SignIn("SessionRefresh", request, std::move(token));
    }

    Task<void> OnSessionInitAsync(CancellationToken token) override {
        const auto connection = Server();
        if (!connection) return Task<void>::FromException(InvalidOperationException("The server was not initialized."));
        return ReportSession(shared_from_this(), connection, std::move(token));
    }

    // ---- Signing in

    Task<SessionPtr> AuthenticateAppleAsync(std::string appleToken, CancellationToken token) override {
        if (appleToken.empty()) return Refuse<SessionPtr>("Token cannot be null or empty", "token");
        wire::AuthenticateAppleRequest request;
        request.mutable_account()->set_token(appleToken);
        return SignIn("AuthenticateApple", request, std::move(token));
    }
    Task<SessionPtr> AuthenticateGameCenterAsync(AccountGameCenter account, CancellationToken token) override {
        wire::AuthenticateGameCenterRequest request;
        ToWire(account, *request.mutable_account());
        return SignIn("AuthenticateGameCenter", request, std::move(token));
    }
    Task<SessionPtr> AuthenticateDeviceAsync(
        std::string deviceId, std::string mavrinId, CancellationToken token) override {
        if (deviceId.empty()) return Refuse<SessionPtr>("Device ID cannot be null or empty", "deviceId");
        wire::AuthenticateDeviceRequest request;
        request.mutable_account()->set_id(deviceId);
        request.set_mavrin_id(mavrinId);
        return SignIn("AuthenticateDevice", request, std::move(token));
    }
    Task<SessionPtr> AuthenticateEmailAsync(std::string email, std::string password, CancellationToken token) override {
        if (email.empty()) return Refuse<SessionPtr>("Email cannot be null or empty", "email");
        if (password.empty()) return Refuse<SessionPtr>("Password cannot be null or empty", "password");
        wire::AuthenticateEmailRequest request;
        request.mutable_account()->set_email(email);
        request.mutable_account()->set_password(password);
        return SignIn("AuthenticateEmail", request, std::move(token));
    }
    Task<SessionPtr> AuthenticateFacebookAsync(std::string facebookToken, CancellationToken token) override {
        if (facebookToken.empty()) return Refuse<SessionPtr>("Token cannot be null or empty", "token");
        wire::AuthenticateFacebookRequest request;
        request.mutable_account()->set_token(facebookToken);
        return SignIn("AuthenticateFacebook", request, std::move(token));
    }
    Task<SessionPtr> AuthenticateGoogleAsync(std::string googleToken, CancellationToken token) override {
        if (googleToken.empty()) return Refuse<SessionPtr>("Token cannot be null or empty", "token");
        wire::AuthenticateGoogleRequest request;
        request.mutable_account()->set_token(googleToken);
        return SignIn("AuthenticateGoogle", request, std::move(token));
    }
    Task<SessionPtr> AuthenticateGoogleWithCodeAsync(std::string code, CancellationToken token) override {
        if (code.empty()) return Refuse<SessionPtr>("Code cannot be null or empty", "code");
        wire::AuthenticateGoogleWithCodeRequest request;
        request.set_code(code);
        return SignIn("AuthenticateGoogleWithCode", request, std::move(token));
    }
    Task<void> AuthenticateEmailRequestCodeAsync(std::string email, CancellationToken token) override {
        if (email.empty()) return Refuse<void>("Email cannot be null or empty", "email");
        wire::AuthenticateEmailRequestCodeRequest request;
        request.set_email(email);
        return SendAsApp<Empty>("AuthenticateEmailRequestCode", request, std::move(token));
    }
    Task<SessionPtr> AuthenticateEmailVerifyCodeAsync(
        std::string email, std::string code, CancellationToken token) override {
        if (email.empty()) return Refuse<SessionPtr>("Email cannot be null or empty", "email");
        if (code.empty()) return Refuse<SessionPtr>("Code cannot be null or empty", "code");
        wire::AuthenticateEmailVerifyCodeRequest request;
        request.set_email(email);
        request.set_code(code);
        return SignIn("AuthenticateEmailVerifyCode", request, std::move(token));
    }

private:
    Task<SessionPtr> SignIn(const char* method, const Message& request, CancellationToken token) const {
        return SendAsApp<wire::Session>(method, request, std::move(token), &MapSession);
    }

    // The headers are made when the facts are there, so that they tell the moment of sending.
    static Task<void> ReportSession(
        std::shared_ptr<GrpcNakamaApiClient> self, std::shared_ptr<INakamaServer> connection, CancellationToken token) {
        auto facts = connection->GetDVKParamsAsync();
        const ObParams& params = co_await facts;
        wire::OnSessionInitReq request;
        request.set_platform(PlatformUtils::PlatformString());
        request.set_version(PlatformUtils::Version());
        request.set_install_source(EnumName(PlatformUtils::InstallMode()));
        NakamaProtoMapper::MapObParams(params, *request.mutable_ob_params());
        auto report = self->SendAsUser<wire::OnSessionInitResp>("OnSessionInit", request, std::move(token));
        co_await report;
    }
};

std::shared_ptr<INakamaApiClient> MakeNakamaApiClient() { return std::make_shared<GrpcNakamaApiClient>(); }

}
