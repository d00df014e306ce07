#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/core/Records.h"
#include "backend/core/Session.h"

namespace Nakama {

// The server's core service: probes, signing in, sessions. One call for each operation, without a time
// limit, a second try or a cache; failures arrive as they are. Empty arguments fail the task, unsent.
class INakamaApiClient : public INakamaClient {
public:
    virtual Task<EchoResponse> EchoAsync(CancellationToken token = {}) = 0;
    virtual Task<void> WarmupAsync(CancellationToken token = {}) = 0;
    virtual Task<std::string> GetVersionAsync(CancellationToken token = {}) = 0;
    virtual Task<ServerTime> GetServerTimeAsync(CancellationToken token = {}) = 0;
    virtual Task<SessionPtr> SessionRefreshAsync(std::string refreshToken, CancellationToken token = {}) = 0;
    virtual Task<void> OnSessionInitAsync(CancellationToken token = {}) = 0;
    virtual Task<SessionPtr> AuthenticateAppleAsync(std::string appleToken, CancellationToken token = {}) = 0;
    virtual Task<SessionPtr> AuthenticateGameCenterAsync(AccountGameCenter account, CancellationToken token = {}) = 0;
    virtual Task<SessionPtr> AuthenticateDeviceAsync(
        std::string deviceId, std::string mavrinId, CancellationToken token = {}) = 0;
    virtual Task<SessionPtr> AuthenticateEmailAsync(
        std::string email, std::string password, CancellationToken token = {}) = 0;
    virtual Task<SessionPtr> AuthenticateFacebookAsync(std::string facebookToken, CancellationToken token = {}) = 0;
    virtual Task<SessionPtr> AuthenticateGoogleAsync(std::string googleToken, CancellationToken token = {}) = 0;
    virtual Task<SessionPtr> AuthenticateGoogleWithCodeAsync(std::string code, CancellationToken token = {}) = 0;
    virtual Task<void> AuthenticateEmailRequestCodeAsync(std::string email, CancellationToken token = {}) = 0;
    virtual Task<SessionPtr> AuthenticateEmailVerifyCodeAsync(
        std::string email, std::string code, CancellationToken token = {}) = 0;
};

std::shared_ptr<INakamaApiClient> MakeNakamaApiClient();

}
