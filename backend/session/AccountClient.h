#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/core/Records.h"

namespace Nakama {

// The server's account service: the account itself and the sign-in methods linked to it. One call for each
// operation; a failed one is logged, an expected refusal as a warning, and arrives as it is.
class IAccountClient : public INakamaClient {
public:
    // The account of the present session, or of the given one.
    virtual Task<Account> GetAccountAsync(
        CancellationToken token = {}, std::optional<std::string> sessionToken = {}) = 0;
    // What isn't given is left as it is.
    virtual Task<void> UpdateAccountAsync(std::optional<std::string> displayName = {},
        std::optional<std::string> avatarUrl = {}, CancellationToken token = {}) = 0;
    // The account that asks survives.
    virtual Task<MergeAccountResult> MergeAccountAsync(std::string fromAccountSessionToken,
        std::optional<std::string> overrideToken = {}, CancellationToken token = {}) = 0;
    virtual Task<DeleteAccountResult> DeleteAccountAsync(CancellationToken token = {}) = 0;
    virtual Task<void> LinkAppleAsync(std::string appleToken, CancellationToken token = {}) = 0;
    virtual Task<void> LinkGameCenterAsync(AccountGameCenter account, CancellationToken token = {}) = 0;
    virtual Task<void> LinkDeviceAsync(std::string deviceId, CancellationToken token = {}) = 0;
    virtual Task<void> LinkEmailAsync(std::string email, std::string password, CancellationToken token = {}) = 0;
    virtual Task<void> LinkFacebookAsync(std::string facebookToken, CancellationToken token = {}) = 0;
    virtual Task<void> LinkGoogleAsync(std::string googleToken, CancellationToken token = {}) = 0;
    virtual Task<void> LinkGoogleWithCodeAsync(std::string code, CancellationToken token = {}) = 0;
    virtual Task<void> LinkEmailRequestCodeAsync(std::string email, CancellationToken token = {}) = 0;
    virtual Task<void> LinkEmailVerifyCodeAsync(std::string email, std::string code, CancellationToken token = {}) = 0;
    virtual Task<void> UnlinkAppleAsync(CancellationToken token = {}) = 0;
    virtual Task<void> UnlinkGameCenterAsync(CancellationToken token = {}) = 0;
    virtual Task<UnlinkDeviceResult> UnlinkDeviceAsync(
        std::string deviceId, bool force, CancellationToken token = {}) = 0;
    virtual Task<void> UnlinkEmailAsync(CancellationToken token = {}) = 0;
    virtual Task<void> UnlinkFacebookAsync(CancellationToken token = {}) = 0;
    virtual Task<void> UnlinkGoogleAsync(CancellationToken token = {}) = 0;
};

std::shared_ptr<IAccountClient> MakeAccountClient();

}
