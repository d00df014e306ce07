// What the modules of the live-ops services do around a sign-in.
#pragma once
#include "backend/liveops/common/LiveOpsCalls.h"
#include "backend/liveops/common/LiveOpsEvent.h"

namespace Nakama {

using PostAuthHook = Task<void> (*)(std::string userId, bool recovered, CancellationToken sessionToken);

bool SubscribePostAuthentication(PostAuthHook hook);  // exactly once; false when the account isn't registered
void UnsubscribePostAuthentication(PostAuthHook hook);
void SubscribeAutoInitialization(PostAuthHook hook, LogCategory& log);  // the same, and warns instead

// For a hook: starts the module's run, whose failure is only logged, and gives an ended task, so the sign-in goes on.
Task<void> InitializeAfterAuthenticationInBackgroundAsync(Task<void> (*initialize)(std::string, CancellationToken),
    std::string userId, CancellationToken sessionToken, LogSource log);

Callback<bool()> CurrentUserTest(std::string userId);  // none when the account isn't registered

bool IsRecoverableRequestFailure(std::exception_ptr failure);  // also for none, and by any of its inner failures

template <class E> bool ShouldSwallowSyncFailure(const Error<E>& error) {
    return error.Code() == E::NotReady ||
           (error.Code() == E::RequestFailed && IsRecoverableRequestFailure(error.Exception()));
}

// A sync after the sign-in has failed: what the next one may mend is logged, the rest is thrown.
template <class E> void LogOrThrowSyncFailure(const char* operation, const Error<E>& error, LogCategory& log) {
    const std::string code = EnumName(error.Code());
    if (ShouldSwallowSyncFailure(error))
        return log.WarnFormat("Post-auth {0} skipped ({1}): {2}", operation, code, error.Message());
    if (error.HasException()) std::rethrow_exception(error.Exception());
    throw InvalidOperationException(Format("Post-auth {0} failed ({1}): {2}", operation, code, error.Message()));
}

}
