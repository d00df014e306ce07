/*
 * Ties the modules to the account's post-authentication event and runs their initialization beside
 * the sign-in. The account is looked up anew at each call, so a hook can be set only once it is
 * registered. A hook is a plain function pointer, by which the same one is found again for
 * removal.
 */
#include "backend/liveops/common/LiveOpsModules.h"

#include "backend/core/NakamaApi.h"
#include "backend/liveops/instances/PostAuthInitializationHelper.h"
#include "engine/async/FlowLocal.h"
#include "sdk/DravikServices.h"

namespace Nakama {

bool SubscribePostAuthentication(PostAuthHook hook) {
    // Removing first keeps a repeated subscription from running the hook twice per sign-in.
    UnsubscribePostAuthentication(hook);
    const auto api = DravikServices::TryGet<INakamaApiService>();
    if (api) api->onPostAuthentication.Add(hook);
    return api != nullptr;
}

void UnsubscribePostAuthentication(PostAuthHook hook) {
    if (const auto api = DravikServices::TryGet<INakamaApiService>()) api->onPostAuthentication.Remove(hook);
}

void SubscribeAutoInitialization(PostAuthHook hook, LogCategory& log) {
    if (!SubscribePostAuthentication(hook))
        log.Warn(
            "Auto Initialize On Auth is enabled but INakamaApiService is not registered; skipping post-authentication subscription.");
}

static Task<void> LogFailure(Task<void> run, std::string userId, CancellationToken sessionToken, LogSource log) {
    try {
        co_await run;
    } catch (...) {
        // Cancelled by the session's own token means the account has changed, which is no problem;
        // any other cancellation is logged as a failure.
        if (IsCancelledBy(std::current_exception(), sessionToken))
            log().Info("Post-auth sync abandoned: user " + userId + " is no longer the authenticated account.");
        else log().WarnFormat("Post-auth sync failed: {0}", DescribeFully(std::current_exception()));
    }
}

Task<void> InitializeAfterAuthenticationInBackgroundAsync(Task<void> (*initialize)(std::string, CancellationToken),
    std::string userId, CancellationToken sessionToken, LogSource log) {
    const FlowScope detached;                   // a call inside the storage's lock may have caused this sign-in
    LogFailure(initialize(userId, sessionToken), userId, sessionToken, log).Forget();
    return Task<void>::FromResult();
}

Callback<bool()> CurrentUserTest(std::string userId) {
    // Held weakly, so the test doesn't keep the account alive; once that is gone the answer is
    // false.
    const std::weak_ptr api = DravikServices::TryGet<INakamaApiService>();
    if (api.expired()) return nullptr;
    return [api, userId] {
        const auto account = api.lock();
        return account && account->UserId() == userId;
    };
}

bool IsRecoverableRequestFailure(std::exception_ptr failure) {
    return !failure || AnyInChain(failure, &PostAuthExceptionPolicy::IsRecoverable);
}

}
