// One recovery for all calls that the server refused: a flight. It refreshes the session, or signs the device
// in when it can't. Any other change of the session makes it stale, and then it installs nothing.
#include "backend/session/NakamaAuthenticationHandler.h"

#include "backend/accounts/PlayerProfileService.h"
#include "backend/core/Errors.h"
#include "backend/core/NakamaLogger.h"
#include "backend/identity/IdentityService.h"
#include "backend/identity/LegacyAccountMigration.h"
#include "backend/session/AuthFailures.h"
#include "backend/session/NakamaAutoAuthSuppress.h"
#include "backend/session/NakamaTrackerRegistry.h"
#include "backend/session/NativeDeviceAuthCalls.h"
#include "backend/session/Waits.h"
#include "engine/async/DelayClock.h"
#include "sdk/AppServices.h"

namespace Nakama {

using Path = SessionRecoveryDebugPath;
using Classifier = AuthNetworkFailureClassifier;

struct NakamaAuthenticationHandler::RecoveryFlight {
    // The value of recoveryGeneration at the start. Once the two differ, the flight is stale and
    // may no longer install, clear or report a failure.
    int generation = 0;
    // Lets a stale flight tell whether the session now installed is another one or still the one
    // that was refused.
    std::string tokenAtFlightStart;
    int64_t debugSequence = 0;
    bool autoAuthSuppressed = false;
    // Failure shows as a null session, so several callers can wait for one flight without each
    // having to handle its exception.
    TaskSource<SessionPtr> completion;  // never fails
};

struct NakamaAuthenticationHandler::RecoveryOutcome {
    Path path = Path::Skipped;
    SessionPtr session;  // for the waiters
    std::string failureReason;  // with the path Failed
    bool userChanged = false;
    // Any installed value is at least 1, since InstallRecoveredSession raises the counter first; 0
    // is therefore free to mean none.
    int installedGeneration = 0;  // 0: the flight installed nothing

    static RecoveryOutcome Failed(const std::string& reason) {
        return {Path::Failed, nullptr, reason.empty() ? "Session recovery failed" : reason};
    }
};

// ---- Joining and starting

Task<SessionPtr> NakamaAuthenticationHandler::EnsureFreshSessionAsync(CancellationToken token) {
    // This is a plain function, not a coroutine, so it hands back a failed task; a throw would
    // reach the caller before it had a task to await.
    if (token.IsCancelled()) return Task<SessionPtr>::FromException(OperationCanceledException());
    if (IsRunning(recoveryTask)) return AwaitShared(recoveryTask, std::move(token));

    const Flight flight = std::make_shared<RecoveryFlight>();
    flight->generation = recoveryGeneration;
    flight->tokenAtFlightStart = AuthToken().value_or("");
    flight->debugSequence = diagnostics.RecordRecoveryStarted();
    // Set before the flight starts: calls made on the way then join it, and its end finds its own
    // task here to clear.
    recoveryTask = flight->completion.Task();
    (failureNotifyDepth == 0 ? CompleteRecoveryAsync(flight) : PostRecoveryStart(flight)).Forget("Session recovery");
    // Takes the task from the flight and not from recoveryTask, which is empty again if the flight
    // has already ended or was detached.
    return AwaitShared(flight->completion.Task(), std::move(token));
}

// Tells a refused call whether a retry is worthwhile without a recovery. If "t1" was refused and
// "t2" is installed, it returns that session; if "t1" is still installed, or a recovery runs, it
// returns null.
SessionPtr NakamaAuthenticationHandler::SessionAfter(const std::string& refusedToken) const {
    const bool isAnother = IsUserAuthenticated() && session->token != refusedToken;
    return isAnother && !IsRunning(recoveryTask) ? session : nullptr;
}

// A flight doesn't run inside a listener to the failure of the one before.
Task<void> NakamaAuthenticationHandler::PostRecoveryStart(Flight flight) {
    const double postedAt = DelayClock::Now();
    co_await Yield();
    // The clock counts in seconds and the limit in milliseconds: posted at 10.0 and resumed at
    // 12.5 makes 2500. From the limit on, the flight is resolved as failed instead of run, so its
    // waiters still get an answer.
    if ((DelayClock::Now() - postedAt) * 1000 >= recoveryDispatchTimeoutMs) {
        const std::string reason =
            Format("Session recovery was never dispatched within {0}ms; the target context is not pumping.",
                recoveryDispatchTimeoutMs);
        co_return ResolveRecovery(*flight, FailedOutcome(*flight, reason, reason));
    }
    auto completed = CompleteRecoveryAsync(flight);
    co_await completed;
}

// Doesn't stop the flight. With the generation raised from 4 to 5, a flight started at 4 finds
// itself stale at its next check and resolves its waiters as superseded. Clearing recoveryTask
// lets the next caller start a new flight.
void NakamaAuthenticationHandler::AbandonRecovery() {
    recoveryGeneration++;
    recoveryTask = {};
    diagnostics.RecordRecoveryDropped();
}

// ---- The flight

Task<void> NakamaAuthenticationHandler::CompleteRecoveryAsync(Flight flight) {
    RecoveryOutcome outcome;
    try {
        // Noted at the start, so that a suppression lifted while the refresh is awaited doesn't
        // let this flight sign the device in.
        flight->autoAuthSuppressed = NakamaAutoAuthSuppress::IsSuppressed();
        auto recovered = RecoverSessionCoreAsync(flight);
        outcome = co_await recovered;
    } catch (...) {
        // Catches whatever escapes the steps below; otherwise the completion would never be set
        // and the waiters would hang.
        const std::string message = MessageOf(std::current_exception());
        outcome = FailedOutcome(*flight, message, "Session recovery failed: " + message);
    }
    // Installing calls out to other modules and the flight resumes later, so another session may
    // have taken the place since. Its user must not be announced then.
    if (outcome.installedGeneration != 0 && session != outcome.session) {
        if (outcome.userChanged)
            NakamaLogger::Auth().Debug("Recovered user announcement skipped because a newer session replaced it.");
        outcome = SupersededOutcome(*flight);
    }
    if (outcome.userChanged) {
        DetachRecoveryFlight(*flight);  // calls of the hooks mustn't wait for the flight that waits for them
        auto announced = AnnounceRecoveredUserAsync(flight, outcome);
        outcome = co_await announced;
    }
    // Comes after the announcement, so callers who joined the flight go on only when the hooks for
    // a changed user have ended.
    ResolveRecovery(*flight, outcome);
}

Task<NakamaAuthenticationHandler::RecoveryOutcome> NakamaAuthenticationHandler::RecoverSessionCoreAsync(Flight flight) {
    if (!IsRecoveryCurrent(*flight)) co_return SupersededOutcome(*flight);
    std::string refreshToken = RefreshToken().value_or("");
    // The stored token is the second choice, for when the session has none or there is no session
    // at all.
    if (refreshToken.empty()) refreshToken = keychainService->GetString(RefreshTokenKey);
    if (!refreshToken.empty()) {
        auto refreshed = RecoverByRefreshAsync(flight, refreshToken);
        const std::optional<RecoveryOutcome> outcome = co_await refreshed;
        // An empty optional means that the server rejected the token, and the device is tried. A
        // network failure comes back as an outcome and ends the flight here, so a bad connection
        // can't lead to a sign-in as another user.
        if (outcome) co_return *outcome;
    }
    auto signedIn = RecoverByDeviceAsync(flight);
    co_return co_await signedIn;
}

// No outcome when the server rejects the token: only then may the device sign in.
Task<std::optional<NakamaAuthenticationHandler::RecoveryOutcome>> NakamaAuthenticationHandler::RecoverByRefreshAsync(
    Flight flight, std::string refreshToken) {
    std::string failure = "Session refresh returned an unusable session.";
    try {
        auto answer = RefreshAsync(refreshToken, initializeLifetime.Token());
        const SessionPtr refreshed = co_await answer;
        if (IsUsableSession(refreshed)) co_return InstallRecoveredSession(*flight, refreshed, Path::Refresh);
    } catch (...) {
        const std::exception_ptr error = std::current_exception();
        // Only a flight that is still current may act on the rejection. For a stale one, the
        // stored tokens may already belong to a newer session.
        if (HasStatus(error, StatusCode::Unauthenticated) && IsRecoveryCurrent(*flight)) {
            NakamaLogger::Auth().Warn(
                "Session recovery refresh was rejected (" + ErrorAs<RpcException>(error)->Detail() + ").");
            ClearStoredTokens();
            // The copy leaves out the refresh token, so a later flight doesn't send the rejected
            // one again. The user id stays, because InstallRecoveredSession compares with it to
            // see whether the device sign-in led to another user.
            if (session) SwapForCopy({.token = session->token, .userId = session->userId});
            co_return std::nullopt;
        }
        failure = Classifier::IsTransient(error) ? Classifier::Summarize(error) : MessageOf(error);
    }
    co_return FailedOutcome(*flight, failure, "Session recovery refresh failed: " + failure);
}

Task<NakamaAuthenticationHandler::RecoveryOutcome> NakamaAuthenticationHandler::RecoverByDeviceAsync(Flight flight) {
    if (const auto blocked = GetDeviceAuthBlockedOutcome(*flight)) co_return *blocked;
    if (legacyMigration->IsPending())
        co_return FailedOutcome(*flight, LegacyMigrationPendingFailureReason,
            "Session recovery will not device-auth while a legacy migration is pending; leaving it to the next boot.");
    const std::shared_ptr<INakamaAuthenticator> authenticator = GetPlatformAuthenticator();
    if (!authenticator) co_return FailedOutcome(*flight, "No platform authenticator for device-auth fallback.");

    const CancellationToken lifetime = initializeLifetime.Token();
    try {
        if (IsRunning(authLoopTask)) {
            NakamaLogger::Auth().Info("Session recovery is waiting for the in-flight device authentication.");
            auto ended = AwaitWithoutObservingResultAsync(authLoopTask, "Device auth loop");
            co_await ended;
            // The loop waited for may itself have installed a session; this flight is then
            // superseded and must not sign in again.
            if (!IsRecoveryCurrent(*flight)) co_return SupersededOutcome(*flight);
        }
        // Waits for native sign-in calls that are still out, so that this attempt doesn't overlap
        // them. The wait is limited, and running out ends the flight as failed.
        auto drained = deviceAuthCalls->DrainAsync(InitTimeoutMs(), lifetime);
        co_await drained;
        // The same question as at the top, since a logout or a suppression may have begun during
        // the waits.
        if (const auto blocked = GetDeviceAuthBlockedOutcome(*flight)) co_return *blocked;

        NakamaLogger::Auth().Info("Session recovery could not refresh; trying device authentication.");
        auto attempt = AuthenticateWithDeviceAsync(SignInWith(authenticator), lifetime);
        const SessionPtr signedIn = co_await attempt;
        if (IsUsableSession(signedIn)) co_return InstallRecoveredSession(*flight, signedIn, Path::DeviceAuthentication);
        co_return FailedOutcome(*flight, "Device authentication returned an unusable session.");
    } catch (const NativeDeviceAuthDrainTimeoutException& timeout) {
        co_return FailedOutcome(*flight, DeviceAuthStillRunningFailureReason,
            "Session recovery device-auth drain timed out: " + timeout.Message());
    } catch (const std::exception& error) {
        co_return FailedOutcome(
            *flight, error.what(), std::string("Session recovery device auth failed: ") + error.what());
    }
}

std::optional<NakamaAuthenticationHandler::RecoveryOutcome> NakamaAuthenticationHandler::GetDeviceAuthBlockedOutcome(
    const RecoveryFlight& flight) const {
    // The order decides the outcome. A stale flight is superseded even when sign-in is suppressed
    // as well, and suppression counts as a failure that listeners hear of, whereas a logout gives
    // Skipped, which raises no event.
    if (!IsRecoveryCurrent(flight)) return SupersededOutcome(flight);
    // Either is enough: suppressed when the flight began, or suppressed now. If the current state
    // can't be read, it counts as not suppressed.
    if (flight.autoAuthSuppressed || NakamaAutoAuthSuppress::TryPeekSuppressed().value_or(false))
        return RecoveryOutcome::Failed(AutoAuthSuppressedFailureReason);
    if (recoveryDeviceAuthBlock.expired()) return std::nullopt;
    NakamaLogger::Auth().Info("Session recovery skipped device authentication during logout teardown.");
    return RecoveryOutcome{Path::Skipped};
}

// The block lasts as long as somebody holds the returned pointer, so the caller must keep it until
// its teardown is over. Callers that overlap share one block, which ends with the last of them.
// The bool inside is never read.
std::shared_ptr<void> NakamaAuthenticationHandler::BlockRecoveryDeviceAuthFallback() {
    std::shared_ptr<void> block = recoveryDeviceAuthBlock.lock();
    if (!block) recoveryDeviceAuthBlock = block = std::make_shared<bool>();
    return block;
}

// ---- Its session

NakamaAuthenticationHandler::RecoveryOutcome NakamaAuthenticationHandler::InstallRecoveredSession(
    const RecoveryFlight& flight, SessionPtr recovered, Path path) {
    if (!IsRecoveryCurrent(flight)) return SupersededOutcome(flight);
    // Must be read before Install, which makes UserId give the new user.
    const std::string previousUserId = UserId();
    const bool userChanged = previousUserId != recovered->userId;
    // With a changed user the flight owns the announcement and makes it itself. For the same user
    // nobody owns it, so an authentication result may still claim it.
    Install(recovered, userChanged);
    // Makes this flight stale too, along with everything else begun before: started at 4, it
    // leaves the counter at 5. From here on installedGeneration tells whether something came after
    // it.
    const int installedGeneration = ++recoveryGeneration;
    if (userChanged && !previousUserId.empty()) ForgetPreviousUser(previousUserId);
    // Asks for the session again, because the clean-up above calls other modules and one of them
    // may have replaced it.
    if (userChanged && session == recovered)
        trackerRegistry->NotifyNakamaUserIdReceived(recovered->userId, PlatformLoginType(), false);
    NakamaLogger::Auth().Info("Session recovered for user: " + recovered->userId);
    return {path, std::move(recovered), "", userChanged, installedGeneration};
}

void NakamaAuthenticationHandler::ForgetPreviousUser(const std::string& previousUserId) {
    NakamaLogger::Auth().Info(
        "Session recovery changed user from " + previousUserId + " to " + UserId() + ", clearing installation id");
    // The new session is installed by now, so each step catches its own failure: neither may stop
    // the other or the recovery.
    try {
        identityService->ClearInstallationId();
    } catch (...) {
        NakamaLogger::Auth().Exception(
            std::current_exception(), "Clearing installation id after recovered user change failed");
    }
    try {
        if (playerProfileService) playerProfileService->ClearCache();
    } catch (...) {
        NakamaLogger::Auth().Exception(
            std::current_exception(), "Clearing player profile cache after recovered user change failed");
    }
}

// If a hook fails, what the modules hold may still be the previous user's: then nobody stays signed in.
Task<NakamaAuthenticationHandler::RecoveryOutcome> NakamaAuthenticationHandler::AnnounceRecoveredUserAsync(
    Flight flight, RecoveryOutcome outcome) {
    try {
        InitSessionAsync().Forget("Session init");
        // While an initialization runs, its end is left to that run.
        if (!IsInitializing()) SetInitFinished();
        auto notified = NotifyPostAuthenticationAsync(true, outcome.session->userId);
        co_await notified;
    } catch (...) {
        // A hook can also fail because the session changed or the handler is closing. That is no
        // failed clean-up, and it must not log out the session that came after.
        const bool wasInterrupted = recoveryGeneration != outcome.installedGeneration || closing.IsCancelled();
        if (wasInterrupted || session != outcome.session) co_return SupersededOutcome(*flight);
        const std::string reason = std::string(CleanupFailedReason) + MessageOf(std::current_exception());
        NakamaLogger::Auth().Exception(std::current_exception(), reason);
        Logout(false);
        co_return RecoveryOutcome::Failed(reason);
    }
    // The hooks may have succeeded while the session was replaced; the waiters then get the newer
    // one.
    co_return session == outcome.session ? outcome : SupersededOutcome(*flight);
}

// ---- Its end

bool NakamaAuthenticationHandler::IsRecoveryCurrent(const RecoveryFlight& flight) const {
    return flight.generation == recoveryGeneration;
}

// The waiters get the session that took the place of the broken one, if any did.
NakamaAuthenticationHandler::RecoveryOutcome NakamaAuthenticationHandler::SupersededOutcome(
    const RecoveryFlight& flight) const {
    // If the flight began with "t1" and "t2" is installed now, the waiters get that session. With
    // "t1" still there they get null, as it is the one that was refused.
    const bool isAnother = IsUserAuthenticated() && session->token != flight.tokenAtFlightStart;
    return {Path::Superseded, isAnother ? session : nullptr};
}

// A stale flight doesn't fail.
NakamaAuthenticationHandler::RecoveryOutcome NakamaAuthenticationHandler::FailedOutcome(
    const RecoveryFlight& flight, const std::string& reason, const std::string& warning) const {
    // Comes first, so that a stale flight neither logs the warning nor lets listeners hear of a
    // failure that no longer matters.
    if (!IsRecoveryCurrent(flight)) return SupersededOutcome(flight);
    if (!warning.empty()) NakamaLogger::Auth().Warn(warning);
    return RecoveryOutcome::Failed(reason);
}

void NakamaAuthenticationHandler::ResolveRecovery(const RecoveryFlight& flight, const RecoveryOutcome& outcome) {
    diagnostics.RecordRecoveryFinished(flight.debugSequence, outcome.path, outcome.failureReason);
    flight.completion.TrySetResult(outcome.session);
    // Done before the event, so that a listener asking for a fresh session doesn't join the flight
    // that has just failed.
    DetachRecoveryFlight(flight);
    if (outcome.path != Path::Failed) return;
    // While this is above 0, EnsureFreshSessionAsync posts a new flight instead of running it at
    // once. Otherwise a listener that retries on each failure could nest flight within flight on
    // the same stack.
    failureNotifyDepth++;
    onSessionRecoveryFailed(outcome.failureReason);
    failureNotifyDepth--;
}

void NakamaAuthenticationHandler::DetachRecoveryFlight(const RecoveryFlight& flight) {
    // After AbandonRecovery, recoveryTask may already belong to a newer flight, which an older one
    // must not clear.
    if (recoveryTask == flight.completion.Task()) recoveryTask = {};
}

// ---- Replays

bool NakamaAuthenticationHandler::TryStartSessionReplay(
    const SessionPtr& expectedSession, const SessionRecoveryInterceptor::ReplayStart& startReplay) {
    if (!startReplay) throw ArgumentNullException("startReplay");
    // The replay may only go out with the session it was prepared for; a copy with the same user
    // doesn't count.
    if (session != expectedSession || !IsUserAuthenticated()) return false;
    startReplay(expectedSession->token);
    // Starting the replay runs foreign code, which may have changed the session; false tells the
    // caller so.
    return session == expectedSession;
}

// ---- For testers

SessionRecoveryInterceptor::Report NakamaAuthenticationHandler::BeginReplayDebug(const std::string& method) {
    // The sequence number is taken now, when the replay begins, and not when it reports. The weak
    // pointer keeps a late report from holding the handler alive; if it is gone, the report is
    // dropped.
    return [weak = weak_from_this(), sequence = diagnostics.BeginReplay(), method](
               SessionReplayDebugResult result, const std::string& failure) {
        if (const auto self = weak.lock()) self->diagnostics.RecordReplay(sequence, method, result, failure);
    };
}

SessionRecoveryDebugSnapshot NakamaAuthenticationHandler::RecoveryDebugSnapshot() const {
    return diagnostics.Snapshot(session);
}

bool NakamaAuthenticationHandler::TryInvalidateTokensForDebug(bool invalidateRefresh, std::string& failureReason) {
    // Works on a copy, so a failure halfway, such as a good access token with a refresh token that
    // isn't a JWT, leaves the real session untouched.
    Nakama::Session broken = session ? *session : Nakama::Session();
    if (!session) failureReason = "No authenticated session.";
    else if (diagnostics.IsRecoveryRunning()) failureReason = "A session recovery is already running.";
    else if (IsInitializing()) failureReason = "Initialization is already running.";
    else if (!RecoveryDiagnostics::TryBreakJwtSignature(broken.token))
        failureReason = "The access token is not a three-part JWT.";
    else if (invalidateRefresh && !RecoveryDiagnostics::TryBreakJwtSignature(broken.refreshToken))
        failureReason = "The refresh token is not a three-part JWT.";
    else failureReason.clear();
    if (!failureReason.empty()) return false;
    // Nothing is written to the keychain. A recovery still meets the broken refresh token, because
    // it takes the session's own before the stored one.
    SwapForCopy(std::move(broken));
    diagnostics.SetAccessTokenInvalidated(true);
    return true;
}

}
