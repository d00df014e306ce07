// Signing the device in: the stored session if there is one, else the device id, tried again and again.
#include "backend/session/NakamaAuthenticationHandler.h"

#include "backend/core/ConnectivityAwaiter.h"
#include "backend/core/Errors.h"
#include "backend/core/NakamaLogger.h"
#include "backend/identity/IdentityService.h"
#include "backend/identity/LegacyAccountMigration.h"
#include "backend/session/AuthFailures.h"
#include "backend/session/NakamaApiClient.h"
#include "backend/session/NakamaAutoAuthSuppress.h"
#include "backend/session/NakamaTrackerRegistry.h"
#include "backend/session/NativeDeviceAuthCalls.h"
#include "backend/session/Waits.h"
#include "engine/async/DelayClock.h"
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"
#include "sdk/AppServices.h"
#include "sdk/util/BackOff.h"

namespace Nakama {

using Classifier = AuthNetworkFailureClassifier;

// Joins a sign-in that is under way or starts one, so that a second caller does not set off a
// second loop. The loop started here is bound to the caller's token, the lifetime of the sign-in
// and the closing of the handler, and whichever is cancelled first ends it. One who joins passes
// just his own token to the wait.
Task<void> NakamaAuthenticationHandler::StartAuthentificationForDevice(CancellationToken token) {
    NakamaAutoAuthSuppress::SetSuppressed(false);
    const CancellationSource flow{token, signInLifetime.Token(), closing.Token()};
    try {
        // A device call from an earlier loop may still be running after its wait has timed out, so
        // it is drained before a new loop begins. While a loop runs, the call in progress is that
        // loop's own and is left alone.
        if (!IsRunning(authLoopTask)) {
            auto drained = deviceAuthCalls->DrainAsync(InitTimeoutMs(), flow.Token());
            co_await drained;
            flow.Token().ThrowIfCancelled();
        }
        // Asked again and not kept from above: during the drain another caller may have started
        // the loop, and this one must then join it.
        const bool joins = IsRunning(authLoopTask);
        if (joins) NakamaLogger::Auth().Debug("Device authentication already in progress, awaiting existing loop.");
        else authLoopTask = StartAuthentificationCoreAsync(flow.Token());
        auto signedIn = joins ? AwaitShared(authLoopTask, token) : authLoopTask;
        co_await signedIn;
    } catch (const TimeoutException&) {
        // After a timeout nobody should be kept waiting for the start, so it is marked finished
        // before the error goes on. A cancelled flow leaves the mark as it was.
        if (!flow.IsCancelled()) SetInitFinished();
        throw;
    }
}

Task<void> NakamaAuthenticationHandler::StartAuthentificationCoreAsync(CancellationToken token) {
    co_await Yield();  // by then it is known as the running flow, to whoever it calls
    // Comes before the tokens are read, so an id store that stays unreadable ends the whole flow,
    // the stored session included.
    auto idReady = EnsureStickyIdReadyAsync(token);
    co_await idReady;
    token.ThrowIfCancelled();

    const std::string accessToken = keychainService->GetString(TokenKey);
    const std::string refreshToken = keychainService->GetString(RefreshTokenKey);
    // One token alone is enough to make this a later launch. With an access token but no refresh
    // token the restore is tried, gives null at once, and the device id follows.
    const bool isFirstLaunch = IsBlank(accessToken) && IsBlank(refreshToken);
    legacyMigration->NoteLaunch(!isFirstLaunch);
    const double startedAt = DelayClock::Now();
    trackerRegistry->NotifyAuthStarted(PlatformLoginType(), isFirstLaunch);

    SessionPtr obtained;
    if (!isFirstLaunch) {
        auto restored = TryRestoreStoredSessionAsync(accessToken, refreshToken, token);
        obtained = co_await restored;
    }
    // True for a restored session. After a sign-in with the device id it becomes true just for the
    // legacy id on a device that already held a token.
    bool recovered = obtained != nullptr;
    if (!obtained) {
        const bool withLegacyId = legacyMigration->IsPending();
        if (withLegacyId)
            NakamaLogger::Auth().Info(
                "Legacy device id found and migration not yet recorded as complete — "
                "authenticating with the legacy device id.");
        auto signedIn = RunAuthenticationLoopAsync(withLegacyId, token);
        obtained = co_await signedIn;
        recovered = withLegacyId && !isFirstLaunch;
    }
    // The clock counts in seconds: from 12.5 to 14.25 gives 1750. A failed restore and the
    // back-off delays are included, the wait for the sticky id and the migration are not.
    authDurationMs = int((DelayClock::Now() - startedAt) * 1000);

    auto installed = MigrateAndInstallAsync(obtained, recovered, token);
    co_await installed;
}

// No id is minted while its store can't be read: the player would get a second account.
Task<void> NakamaAuthenticationHandler::EnsureStickyIdReadyAsync(CancellationToken token) {
    if (!settings->useStickyId || identityService->IsStickyIdReady()) co_return;
    // Rounded up to whole seconds, with one as the least: 2500 gives 3499 / 1000 = 3, while 0
    // gives 999 / 1000 = 0 and is raised to 1.
    const int timeoutSeconds = std::max(1, (stickyIdReadyTimeoutMs + 999) / 1000);
    NakamaLogger::Auth().WarnFormat(
        "Sticky id store not readable yet; waiting up to {0} s before device authentication.", timeoutSeconds);
    try {
        auto answer = identityService->GetStickyIdAsync(timeoutSeconds, token);
        const std::string id = co_await answer;
        // An empty id counts as no answer and goes the way of a timeout or a cancelled wait, on to
        // the abort below.
        if (!id.empty()) co_return;
    } catch (const OperationCanceledException&) {
    } catch (const TimeoutException&) {
    }
    // The catch above swallows a cancellation whatever its origin. The caller's own is thrown
    // again here; the rest is reported as an unreadable store.
    token.ThrowIfCancelled();
    NakamaLogger::Auth().ErrorFormat(
        "Sticky id store still not readable after {0} s; device authentication aborted "
        "for this launch. No id is minted while the store cannot be read.",
        timeoutSeconds);
    throw StickyIdStoreNotReadyException(
        "Sticky id store not readable; device authentication aborted. Retry on the next launch.");
}

// ---- The stored session

// The user for whom both tokens are good for a while yet, or none.
static std::optional<std::string> UserOfValidTokens(const std::string& accessToken, const std::string& refreshToken) {
    // One reading of the clock serves both tokens, so that they are judged at the same moment.
    const DateTime now = DateTime::UtcNow();
    const auto access = JwtTokenExpiry::TryGetClaims(accessToken), refresh = JwtTokenExpiry::TryGetClaims(refreshToken);
    // One token without readable claims, or too near its end, is enough to refuse the pair; the
    // caller then asks the server for a refresh.
    for (const std::optional<JwtClaims>& claims : {access, refresh})
        if (!claims || JwtTokenExpiry::IsExpired(*claims, now, NakamaAuthenticationHandler::SessionRefreshSkew))
            return std::nullopt;
    // A refresh token that names no user passes. One that names another user than the access token
    // does not, as the pair would belong to two accounts.
    if (refresh->userId && refresh->userId != access->userId) return std::nullopt;  // killed between the two writes
    // Empty if the access token names no user, which the caller treats like an expired pair.
    return access->userId;
}

// Gives null when the device id should be tried instead, be it for a missing token, a refusal or a
// network failure. Of the errors of the refresh, only a cancellation is thrown on. Tokens that are
// good for a while yet need no call to the server.
Task<SessionPtr> NakamaAuthenticationHandler::TryRestoreStoredSessionAsync(
    std::string accessToken, std::string refreshToken, CancellationToken token) {
    if (accessToken.empty() || refreshToken.empty()) co_return nullptr;
    if (const std::optional<std::string> userId = UserOfValidTokens(accessToken, refreshToken)) {
        NakamaLogger::Auth().Info("Restored stored session for user: " + *userId);
        co_return std::make_shared<Nakama::Session>(accessToken, refreshToken, *userId);
    }
    try {
        auto answer = RefreshAsync(refreshToken, token);
        const SessionPtr refreshed = co_await answer;
        if (!IsUsableSession(refreshed)) co_return nullptr;
        NakamaLogger::Auth().Info("Session refreshed for user: " + refreshed->userId);
        co_return refreshed;
    } catch (...) {
        const std::exception_ptr error = std::current_exception();
        // Tested before the other kinds: taken for an ordinary failure, a cancelled flow would go
        // on to the device id.
        if (GrpcCallCancellation::IsCancellation(error)) throw;
        if (HasStatus(error, StatusCode::Unauthenticated)) {
            NakamaLogger::Auth().Warn("Stored refresh token was rejected (" + ErrorAs<RpcException>(error)->Detail() +
                                      "); falling back to device authentication.");
            // Newer tokens may have been stored while the refresh was awaited. They are cleared
            // only if the keychain still holds the refresh token that was refused.
            if (keychainService->GetString(RefreshTokenKey) == refreshToken) ClearStoredTokens();
        } else if (Classifier::IsTransient(error)) {
            // Here and in the case below the stored tokens stay, since nothing shows that the
            // server has refused them.
            NakamaLogger::Auth().Warn(
                "Failed to restore session (transient network failure): " + Classifier::Summarize(error));
        } else {
            NakamaLogger::Auth().Exception(error, "Failed to restore session");
        }
    }
    co_return nullptr;
}

// A server that gives no new refresh token means the old one to stay.
Task<SessionPtr> NakamaAuthenticationHandler::RefreshAsync(std::string refreshToken, CancellationToken token) {
    // The request gets the token that the helper hands in, not the caller's, so that the time
    // limit can reach the request itself.
    auto answer = AwaitWithInitTimeoutAsync<SessionPtr>(
        InitTimeoutMs(), token, [client = GetApiClient(), refreshToken](CancellationToken bound) {
            return client->SessionRefreshAsync(refreshToken, std::move(bound));
        });
    const SessionPtr refreshed = co_await answer;
    if (!refreshed || !refreshed->refreshToken.empty()) co_return refreshed;
    // If the server answers R1 with access token A2 and an empty refresh token, the session
    // becomes A2 with R1. Otherwise the next refresh would have nothing to send.
    co_return std::make_shared<Nakama::Session>(refreshed->token, refreshToken, refreshed->userId);
}

// ---- From the session to its installation

// The migration's calls need the session, so for them it is installed early and announced afterwards.
// The token is tested before each installation: none may follow a logout.
Task<void> NakamaAuthenticationHandler::MigrateAndInstallAsync(
    SessionPtr obtained, bool recovered, CancellationToken token) {
    token.ThrowIfCancelled();
    // Read before a session is installed below. With nobody signed in it is the new session's own
    // user, so a first sign-in does not look like a change of account.
    const std::string previousUserId = UserId().empty() ? obtained->userId : UserId();
    // Kept for the comparison at the end, so that an attempt from an earlier sign-in is not
    // announced a second time.
    const auto attemptBefore = legacyMigration->LastAttempt();
    const bool isMigrating = legacyMigration->IsPending();
    // Both questions are asked before the migration runs, as it may change the answers. The result
    // also tells further down whether the session is already in place.
    const bool isProvisional = isMigrating || legacyMigration->IsLegacyStickyIdUnlinkPending();
    if (isProvisional) ReplaceSession(obtained);
    if (isMigrating) {
        auto migrated = ResolveLegacyMigrationAsync(obtained, token);
        obtained = co_await migrated;
    }
    // Called without a migration too, since an unlink may be left over from an earlier one. It
    // follows the migration, when the surviving session is in place.
    auto unlinked = legacyMigration->EnsureLegacyStickyIdUnlinkedAsync(token);
    co_await unlinked;
    token.ThrowIfCancelled();

    // The last argument is the session already in place, or null when none was installed early.
    auto announced =
        ProcessAuthenticationResultCoreAsync(obtained, recovered, previousUserId, isProvisional ? obtained : nullptr);
    co_await announced;
    if (const auto attempt = legacyMigration->LastAttempt(); attempt && attempt != attemptBefore)
        Events()->onLegacyMigrationAttempted(*attempt);
}

// Gives the session that survives, installed.
Task<SessionPtr> NakamaAuthenticationHandler::ResolveLegacyMigrationAsync(
    SessionPtr provisional, CancellationToken token) {
    // One call takes one decision. The recursion below takes another from a different session and
    // ends once finishing gives no session to return to.
    LegacyMigrationDecision decision;
    try {
        auto resolved = legacyMigration->ResolveAsync(provisional, token);
        decision = co_await resolved;
    } catch (const LegacyDeviceAuthenticationTimeoutException&) {
        // The provisional session was put in place for the migration's calls, so it is taken back
        // before the failure is reported. The retry count is 0 because this step is not part of
        // the retry loop.
        ClearProvisionalMigrationSession(provisional);
        trackerRegistry->NotifyAuthFailed(
            PlatformLoginType(), Classifier::ConnectionTimeoutErrorCode, DeviceAuthStillRunningFailureReason, 0);
        throw;
    }
    token.ThrowIfCancelled();
    // A decision without a surviving session leaves the provisional one, which the caller has
    // installed, in place.
    if (decision.survivingSession) ReplaceSession(decision.survivingSession);
    if (decision.shouldFinish) {
        auto finished = legacyMigration->FinishAsync(token);
        co_await finished;
        // Finishing can hand back a session to return to. It is installed and the migration is
        // resolved once more from it; the outcome of that pass replaces this decision.
        if (const SessionPtr own = legacyMigration->TakeSessionToReturnTo()) {
            token.ThrowIfCancelled();
            ReplaceSession(own);
            auto resolved = ResolveLegacyMigrationAsync(own, token);
            co_return co_await resolved;
        }
    }
    co_return decision.survivingSession ? decision.survivingSession : provisional;
}

// ---- Attempts with the device id

static void LogRetriedFailure(const std::exception_ptr& failure, int attempt) {
    // An attempt can end without an error and still give an unusable session; there is nothing to
    // describe then.
    if (!failure) return;
    if (Classifier::IsTransientHttpHandlerCleanupFailure(failure))
        return NakamaLogger::Auth().WarnFormat(
            "Auth attempt {0} failed in the clean-up of the HTTP/2 handler and will be retried: {1}", attempt,
            MessageOf(failure));
    NakamaLogger::Auth().WarnFormat("Auth attempt {0} failed ({1}, {2}): {3}", attempt,
        Classifier::NormalizeErrorCode(failure), Classifier::IsTransient(failure) ? "transient" : "non-transient",
        Classifier::Summarize(failure));
}

Task<SessionPtr> NakamaAuthenticationHandler::RunAuthenticationLoopAsync(bool withLegacyId, CancellationToken token) {
    // Chosen once for all attempts. A missing platform authenticator throws here, before the first
    // attempt, and so is not retried.
    const Authenticate authenticate = withLegacyId ? SignInWithLegacyId() : SignInWith(RequirePlatformAuthenticator());
    BackOff backOff(settings->maxAuthRetries, settings->authRetryBaseDelayMs, settings->authRetryMaxDelayMs);
    while (true) {
        auto attempt = AuthenticateWithDeviceAsync(authenticate, token);
        // Waits for the end without throwing the attempt's error, so that result and error can be
        // told apart below.
        auto ended = WhenEnded(attempt);
        co_await ended;
        // Comes before the result is looked at: a session that arrives after a cancellation is
        // dropped.
        token.ThrowIfCancelled();
        if (attempt.IsSucceeded() && IsUsableSession(attempt.Result())) co_return attempt.Result();
        // Null when the attempt succeeded with an unusable session; that too goes on to the
        // back-off and uses up a retry.
        const std::exception_ptr failure = attempt.Error();
        if (failure) ReportFailedAttempt(failure, backOff.RetryCount());
        if (backOff.RetryCount() == 0) SetInitFinished();  // nobody waits for the retries

        // Taken before TryDelay moves the count: a RetryCount of 0 makes the attempt just ended
        // number 1.
        const int attempts = backOff.RetryCount() + 1;
        Task<void> delay;
        int delayMs = 0;
        // GiveUp throws, so what follows runs only when a retry is due.
        if (!backOff.TryDelay(delay, delayMs, token)) GiveUp(failure, attempts, backOff.MaxRetries());
        LogRetriedFailure(failure, attempts);
        // Set before the back-off, which thus uses up part of the cycle: of 30000 ms, a delay of
        // 8000 leaves about 22000 to wait for the network.
        const DateTime cycleDeadlineUtc = ConnectivityAwaiter::StartCycleDeadlineUtc(settings->authRetryMaxDelayMs);
        NakamaLogger::Auth().InfoFormat("Retrying auth (backoff retry {0}/{1}) after {2}ms back-off",
            backOff.RetryCount(), backOff.MaxRetries(), delayMs);
        co_await delay;
        auto online = AwaitConnectivityAsync(cycleDeadlineUtc, token);
        co_await online;
    }
}

// Throws the error on when it ends the loop.
void NakamaAuthenticationHandler::ReportFailedAttempt(const std::exception_ptr& error, int retryCount) {
    // A cancellation is not a failed sign-in: it ends the loop without a report.
    if (GrpcCallCancellation::IsCancellation(error)) std::rethrow_exception(error);
    // The earlier call has outlasted a whole drain, so the loop ends here and starts no other
    // beside it.
    if (ErrorAs<NativeDeviceAuthDrainTimeoutException>(error)) {
        trackerRegistry->NotifyAuthFailed(PlatformLoginType(), Classifier::ConnectionTimeoutErrorCode,
            "A previous device authentication is still finishing.", retryCount);
        std::rethrow_exception(error);
    }
    // From here the method returns normally, which lets the loop go on to its back-off.
    trackerRegistry->NotifyAuthFailed(
        PlatformLoginType(), Classifier::NormalizeErrorCode(error), MessageOf(error), retryCount);
    Events()->onAuthenticationFailed(MessageOf(error));
}

// For as long as the back-off has left of its cycle.
Task<void> NakamaAuthenticationHandler::AwaitConnectivityAsync(DateTime cycleDeadlineUtc, CancellationToken token) {
    if (!IsOffline()) co_return;
    // Read by ArmReconnectRetryIfNeeded: a start that fails with ConnectionFailed after this may
    // be repeated when the network returns.
    observedDisconnectedDuringInit = true;
    // The deadline is clock time; the cap keeps the wait within one cycle even if the clock is set
    // back meanwhile.
    const int remainingMs = std::min(ConnectivityAwaiter::RemainingMs(cycleDeadlineUtc), settings->authRetryMaxDelayMs);
    // The back-off has taken the whole cycle, so the next attempt is made even though the device
    // is offline.
    if (remainingMs <= 0) co_return;
    NakamaLogger::Auth().InfoFormat(
        "Auth retry waiting on connectivity ({0}); up to {1}ms remaining in cycle budget (cap {2}ms).",
        EnumName(connectivityService->CurrentState()), remainingMs, settings->authRetryMaxDelayMs);
    auto online = ConnectivityAwaiter::WaitForConnectedAsync(connectivityService, remainingMs, token);
    co_await online;
}

// Logs the failure by its kind, tells the listeners and throws. A null lastFailure means that the
// last attempt gave an unusable session; summary and error code are then empty.
void NakamaAuthenticationHandler::GiveUp(const std::exception_ptr& lastFailure, int attempts, int maxRetries) {
    // With 3 retries allowed, attempts is 4 by now. With none allowed it is 1, and there is no
    // maximum of retries to speak of.
    if (attempts > 1)
        NakamaLogger::Auth().WarnFormat("Maximum auth retry attempts ({0}) reached, giving up", maxRetries);
    const std::string summary = lastFailure ? Classifier::Summarize(lastFailure) : "";
    if (Classifier::IsTransient(lastFailure))
        NakamaLogger::Auth().WarnFormat(
            "Device authentication failed after {0} attempt(s) (transient network failure): {1}", attempts, summary);
    else if (lastFailure)
        NakamaLogger::Auth().ExceptionFormat(
            lastFailure, "Device authentication failed after {0} attempt(s) (max retries: {1})", attempts, maxRetries);
    // The transient flag decides in ReportSignInFailure between ConnectionFailed and
    // AuthenticationFailed, and with it whether a return of the network can start another try.
    const AuthRetriesExhaustedException exhausted(maxRetries, Classifier::IsLikelyTransientNetworkFailure(lastFailure),
        lastFailure ? Classifier::NormalizeErrorCode(lastFailure) : "", summary);
    Events()->onAuthenticationFailed(exhausted.Message());
    throw exhausted;
}

// ---- One attempt

std::shared_ptr<INakamaAuthenticator> NakamaAuthenticationHandler::RequirePlatformAuthenticator() {
    if (auto authenticator = GetPlatformAuthenticator()) return authenticator;
    throw InvalidOperationException(
        Format("Authenticator for {0} is not available (the device id store may not be readable, "
               "or a required platform/settings dependency is missing).",
            EnumName(PlatformLoginType())));
}

// The closure shares ownership of the authenticator but holds the handler by plain pointer, so it
// must not be run after the handler is gone. The API client is fetched at each call, so a retry
// uses the current one.
NakamaAuthenticationHandler::Authenticate NakamaAuthenticationHandler::SignInWith(
    std::shared_ptr<INakamaAuthenticator> authenticator) const {
    return [this, authenticator](CancellationToken token) {
        return authenticator->AuthenticateAsyncWithDeviceId(GetApiClient(), std::move(token));
    };
}

// Has the same shape as SignInWith, so the loop runs alike for both ids. It too needs the handler
// alive when it is called.
NakamaAuthenticationHandler::Authenticate NakamaAuthenticationHandler::SignInWithLegacyId() const {
    return [this](CancellationToken token) {
        return legacyMigration->AuthenticateAsync(GetApiClient(), std::move(token));
    };
}

// A drain that times out throws out of here, so this attempt starts no call beside one that is
// still running.
Task<SessionPtr> NakamaAuthenticationHandler::AuthenticateWithDeviceAsync(
    Authenticate authenticate, CancellationToken token) {
    while (deviceAuthCalls->IsAnyRunning()) {  // another who waited may have been quicker
        auto drained = deviceAuthCalls->DrainAsync(InitTimeoutMs(), token);
        co_await drained;
    }
    auto signedIn = AuthenticateDeviceOperationAsync(authenticate, token);
    co_return co_await signedIn;
}

// The time limit ends the wait but not necessarily the device call. So the call itself is tracked,
// not the wait around it, and a later drain can see that it is still running.
Task<SessionPtr> NakamaAuthenticationHandler::AuthenticateDeviceOperationAsync(
    Authenticate authenticate, CancellationToken token) {
    return AwaitWithInitTimeoutAsync<SessionPtr>(
        InitTimeoutMs(), std::move(token), [calls = deviceAuthCalls, authenticate](CancellationToken bound) {
            const Task<SessionPtr> call = authenticate(std::move(bound));
            calls->Track(call);
            return call;
        });
}

// Gives a timeout a type of its own, so that ResolveLegacyMigrationAsync can take back the
// provisional session and ReportSignInFailure can tell the cause. In the retry loop a plain
// timeout is one more failed attempt.
Task<SessionPtr> NakamaAuthenticationHandler::AuthenticateLegacyMigrationDeviceOperationAsync(
    Authenticate authenticate, CancellationToken token) {
    try {
        auto signedIn = AuthenticateDeviceOperationAsync(authenticate, token);
        co_return co_await signedIn;
    } catch (const TimeoutException&) {
        throw LegacyDeviceAuthenticationTimeoutException(std::current_exception());
    }
}

}
