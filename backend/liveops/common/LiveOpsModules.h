// What the modules of the live-ops services do around a sign-in.
#pragma once
#include "backend/core/InFlightTaskGuard.h"
#include "backend/liveops/common/LiveOpsCalls.h"
#include "backend/liveops/common/LiveOpsEvent.h"
#include "engine/base/Text.h"
#include "sdk/DravikServices.h"

namespace Nakama {

using PostAuthHook = Task<void> (*)(std::string userId, bool recovered, CancellationToken sessionToken);

bool SubscribePostAuthentication(PostAuthHook hook);  // exactly once; false when the account isn't registered
void UnsubscribePostAuthentication(PostAuthHook hook);
void SubscribeAutoInitialization(PostAuthHook hook, LogCategory& log);  // the same, and warns instead

// A module's InitializeAfterAuthenticationAsync: run(service, associationCache) for a user, or the one that is under
// way.
template <class Service, class AssociationCache, class Run>
Task<void> InitializeOncePerUser(InFlightTaskGuard& underWay, const std::string& userId, const CancellationToken& token,
    LogSource log, const char* notRegistered, Run run) {
    if (IsBlank(userId))
        return Task<void>::FromException(ArgumentException("A non-empty user id is required.", "userId"));
    return underWay.RunOrJoin(userId, token, [=] {
        const auto service = DravikServices::TryGet<Service>();
        const auto associationCache = DravikServices::TryGet<AssociationCache>();
        if (service && associationCache) return run(service, associationCache);
        log().WarnFormat("InitializeAfterAuthenticationAsync skipped: {0}",
            service
                ? "feature instance association cache is null. Call Initialize first, or re-initialize after Shutdown."
                : notRegistered);
        return Task<void>::FromResult();
    });
}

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
