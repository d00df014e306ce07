// The start of the account: network, server, update check, sign-in, and the result of it all.
#include "backend/session/NakamaAuthenticationHandler.h"

#include "backend/core/ConnectivityAwaiter.h"
#include "backend/core/Errors.h"
#include "backend/core/NakamaLogger.h"
#include "backend/identity/LegacyAccountMigration.h"
#include "backend/session/AuthFailures.h"
#include "backend/session/NakamaApiClient.h"
#include "backend/session/NakamaAutoAuthSuppress.h"
#include "backend/session/UpdateCheckGate.h"
#include "backend/session/Waits.h"
#include "engine/async/MainThread.h"
#include "engine/base/EnumName.h"
#include "sdk/AppServices.h"

namespace Nakama {

using InitResult = NakamaAuthenticationHandler::InitResult;
using Classifier = AuthNetworkFailureClassifier;

// The whole of StartServerAsync also runs under InitTimeoutMs, so the shorter of the two limits
// ends this wait.
constexpr int KeychainReadySeconds = 10;

bool NakamaAuthenticationHandler::IsInitializing() const { return IsRunning(initializeTask); }

// Gives the cached result after a success, the running task while a start is under way, or a new
// start. A failure is not cached, so the next call tries again. A caller who joins shares the
// outcome, but his token has no hold on the running start.
Task<InitResult> NakamaAuthenticationHandler::InitializeAsync(CancellationToken token) {
    NakamaAutoAuthSuppress::SetSuppressed(false);
    if (isInitialized) {
        NakamaLogger::Auth().Debug("Already initialized, returning cached result.");
        return Task<InitResult>::FromResult(lastInitResult);
    }
    if (IsInitializing()) {
        NakamaLogger::Auth().Debug("Initialization already in progress, awaiting existing task.");
        return initializeTask;
    }
    const CancellationSource start{token, initializeLifetime.Token(), closing.Token()};
    const TaskSource<InitResult> completion;
    // Set before the driver is launched: a call that comes back in from the driver must find the
    // running task and not start a second one.
    initializeTask = completion.Task();
    DriveInitializeCoreAsync(++initializeGeneration, start.Token(), completion).Forget("Start of the account");
    return completion.Task();
}

// The generation goes up first, so that a start which ends during Cancel already counts as
// superseded. The new lifetime is also in place before the old one is cancelled, so a start made
// in reaction to the cancellation is not cut off with it.
void NakamaAuthenticationHandler::CancelInFlightInitialize() {
    initializeGeneration++;
    std::exchange(initializeLifetime, {}).Cancel();
}

// Carries the outcome, result or error, over to the completion that callers await. The result is
// recorded first, so that whoever wakes up finds isInitialized up to date. A superseded start
// still completes its own task, though its result is not recorded.
Task<void> NakamaAuthenticationHandler::DriveInitializeCoreAsync(
    int generation, CancellationToken token, TaskSource<InitResult> completion) {
    NakamaLogger::Auth().Info("Starting initialization...");
    try {
        auto started = InitializeInternalAsync(token);
        const InitResult result = co_await started;
        RecordInitResult(generation, result);
        completion.TrySetResult(result);
    } catch (...) {
        completion.TrySetException(std::current_exception());
    }
}

void NakamaAuthenticationHandler::RecordInitResult(int generation, const InitResult& result) {
    // A start made as generation 4 finds 5 here after CancelInFlightInitialize, and must then
    // leave the state and the listeners alone.
    if (generation != initializeGeneration) {
        NakamaLogger::Auth().Debug("Initialization superseded; discarding result.");
        return;
    }
    lastInitResult = result;
    lastInitResultGeneration = generation;
    // A failure leaves this false, and the next InitializeAsync starts afresh.
    isInitialized = result->IsSuccess();
    // Done for failures as well, as the end of waiting does not depend on success.
    SetInitFinished();
    ArmReconnectRetryIfNeeded(*result);
    onInitCompleted(*result);
}

void NakamaAuthenticationHandler::SetInitFinished() {
    // The exchange lets the event out once, however often this is called: the retry loop may have
    // marked the end long before the result is recorded.
    if (!std::exchange(isInitFinished, true)) Events()->onInitFinished();
}

// ---- The sequence

Task<InitResult> NakamaAuthenticationHandler::InitializeInternalAsync(CancellationToken token) {
    // Set anew for each start. Later steps can turn it to true but not back, so a short loss of
    // the network is remembered until the result is judged.
    observedDisconnectedDuringInit = IsOffline();
    std::shared_ptr<IUpdateCheckResolver> resolver = UpdateCheckResolverProvider::Get();  // none once it has decided
    const std::optional<UpdateCheckCacheEntry> cached = updateCheck->CachedDecision();
    if (resolver && cached && cached->IsFresh(settings->updateCheckCacheTtlMinutes)) {
        NakamaLogger::Auth().InfoFormat(
            "Update check cache hit (fresh) for version '{0}', action={1}; replaying through resolver before gRPC / auth.",
            cached->version, EnumName(cached->response.action));
        // Handing the resolver over leaves null behind, so neither the check with the server nor
        // the fallback below runs after a replay. A null result means that the sign-in may go
        // ahead.
        auto replayed = updateCheck->ConsumeCachedUpdateCheckAsync(std::exchange(resolver, nullptr), *cached);
        const InitResult blocked = co_await replayed;
        if (blocked) co_return blocked;
    }

    auto connected = ConnectAsync(token);
    // Waits without throwing, because a failed connection still has the cached update check to
    // fall back on.
    auto ended = WhenEnded(connected);
    co_await ended;
    if (connected.IsSucceeded()) {
        auto signedIn = CheckForUpdateAndSignInAsync(resolver, token);
        co_return co_await signedIn;
    }

    const InitResult failure = ReportConnectionFailure(connected.Error(), token.IsCancelled());
    // A resolver still here means that the cached decision, if there is one, was too old for the
    // replay above. With a limit of 60 minutes, one of 90 is passed over there but used here,
    // where the server cannot be asked.
    if (!resolver || !cached) co_return failure;
    NakamaLogger::Auth().InfoFormat(
        "Server unreachable; falling back to cached update check (age {0:F1} min, action={1}).", cached->AgeMinutes(),
        EnumName(cached->response.action));
    auto replayed = updateCheck->ConsumeCachedUpdateCheckAsync(resolver, *cached);
    const InitResult blocked = co_await replayed;
    // A block by the update check outranks the connection failure.
    co_return blocked ? blocked : failure;
}

// The wait for the network has its own limit and comes before the init timeout begins, so a slow
// return of the network does not eat into the time for the server.
Task<void> NakamaAuthenticationHandler::ConnectAsync(CancellationToken token) {
    if (IsOffline()) {
        observedDisconnectedDuringInit = true;
        NakamaLogger::Auth().InfoFormat(
            "Initialization: connectivity reports {0}; waiting up to {1}ms for Connected before opening the gRPC channel.",
            EnumName(connectivityService->CurrentState()), settings->authRetryMaxDelayMs);
        auto online =
            ConnectivityAwaiter::WaitForConnectedAsync(connectivityService, settings->authRetryMaxDelayMs, token);
        co_await online;
    }
    auto started = AwaitWithInitTimeoutAsync<void>(
        InitTimeoutMs(), token, [this](CancellationToken bound) { return StartServerAsync(std::move(bound)); });
    co_await started;
}

Task<void> NakamaAuthenticationHandler::StartServerAsync(CancellationToken token) {
    // Both waits are begun before either is awaited, so that they can overlap.
    auto keychainReady = keychainService->WaitForReady(KeychainReadySeconds, token);
    auto serverReady = server->InitializeAsync(settings->EnvironmentDefinition());
    co_await keychainReady;
    co_await serverReady;

    // The first call opens the connection; that it fails is no reason to give up.
    const CancellationSource warmUp{token};
    // Divided as a floating-point number to keep fractions: 2500 gives 2.5 seconds, not 2.
    warmUp.CancelAfter(WarmupTimeoutMs / 1000.0);
    try {
        auto probed = GetApiClient()->WarmupAsync(warmUp.Token());
        co_await probed;
    } catch (...) {
        // The probe's own time limit also shows up as an error here. Only a cancellation from
        // outside ends the start; a slow or failed probe does not.
        if (token.IsCancelled()) throw;
        NakamaLogger::Auth().WarnFormat("Warmup probe {0} ({1}); continuing to device auth, which retries on its own.",
            warmUp.IsCancelled() ? Format("timed out after {0}ms", WarmupTimeoutMs) : "failed",
            Classifier::Summarize(std::current_exception()));
    }
}

// Turns errors of the update check and the sign-in into a result, so its caller need not catch
// them. A null resolver means that the check has been dealt with already.
Task<InitResult> NakamaAuthenticationHandler::CheckForUpdateAndSignInAsync(
    std::shared_ptr<IUpdateCheckResolver> resolver, CancellationToken token) {
    try {
        if (resolver) {
            auto checked = CheckForUpdateAsync(resolver, token);
            const InitResult blocked = co_await checked;
            if (blocked) co_return blocked;
        }
        token.ThrowIfCancelled();  // a sign-in would lift the suppression of the logout that cancelled this
        auto signedIn = StartAuthentificationForDevice(token);
        co_await signedIn;
        if (!IsUserAuthenticated()) throw OperationCanceledException();  // logged out while the hooks ran
    } catch (...) {
        co_return ReportSignInFailure(std::current_exception());
    }
    co_return std::make_shared<NakamaInitEventArgs>(NakamaInitResult::Success, settings->environment, UserId());
}

// Gives the result that blocks the start, or null to go on. A check that fails does not keep the
// player out: the error is logged and the sign-in follows.
Task<InitResult> NakamaAuthenticationHandler::CheckForUpdateAsync(
    std::shared_ptr<IUpdateCheckResolver> resolver, CancellationToken token) {
    try {
        auto checked = updateCheck->RunUpdateCheckAsync(resolver, token);
        const InitResult blocked = co_await checked;
        if (blocked)
            NakamaLogger::Auth().InfoFormat(
                "Initialization blocked by the update check: {0}", EnumName(blocked->result));
        co_return blocked;
    } catch (...) {
        // A cancellation must not be taken for a failed check, or the start would carry on after
        // it.
        if (token.IsCancelled() || GrpcCallCancellation::IsCancellation(std::current_exception())) throw;
        NakamaLogger::Auth().Exception(std::current_exception(), "Update check threw; proceeding to device auth.");
    }
    co_return nullptr;
}

// ---- Results

InitResult NakamaAuthenticationHandler::MakeResult(
    NakamaInitResult result, std::string errorMessage, std::string errorCode) const {
    // The user id is left empty here; only the success result made in CheckForUpdateAndSignInAsync
    // carries one.
    return std::make_shared<NakamaInitEventArgs>(
        result, settings->environment, "", std::move(errorMessage), "", std::move(errorCode));
}

InitResult NakamaAuthenticationHandler::ReportConnectionFailure(
    const std::exception_ptr& error, bool wasCancelled) const {
    // Judged by the token and not by the kind of error, and tested first, since a cancelled wait
    // may end in an error of another kind.
    if (wasCancelled) {
        NakamaLogger::Auth().Info("Initialization cancelled before device auth: " + TypeNameOfError(error));
        return MakeResult(NakamaInitResult::Cancelled);
    }
    // A timeout gets the fixed timeout code, other errors the one the classifier finds. Both count
    // as ConnectionFailed, which ArmReconnectRetryIfNeeded looks for.
    if (ErrorAs<TimeoutException>(error)) {
        NakamaLogger::Auth().WarnFormat(
            "Initialization pre-auth timed out after {0}ms; reporting ConnectionFailed so offline boot can proceed.",
            InitTimeoutMs());
        return MakeResult(NakamaInitResult::ConnectionFailed, MessageOf(error), Classifier::ConnectionTimeoutErrorCode);
    }
    NakamaLogger::Auth().Exception(error, "Failed to initialize Nakama server");
    return MakeResult(NakamaInitResult::ConnectionFailed, MessageOf(error), Classifier::NormalizeErrorCode(error));
}

InitResult NakamaAuthenticationHandler::ReportSignInFailure(const std::exception_ptr& error) const {
    const std::string message = MessageOf(error);
    // Shared by the waits that ran out. They count as ConnectionFailed, not as a refused sign-in,
    // so a return of the network may start another try.
    const auto timedOut = [&](const char* warning, const std::string& errorMessage) {
        NakamaLogger::Auth().Warn(warning + message);
        return MakeResult(NakamaInitResult::ConnectionFailed, errorMessage, Classifier::ConnectionTimeoutErrorCode);
    };
    if (GrpcCallCancellation::IsCancellation(error)) {
        NakamaLogger::Auth().Info("Initialization cancelled");
        return MakeResult(NakamaInitResult::Cancelled);
    }
    if (ErrorAs<NativeDeviceAuthDrainTimeoutException>(error))
        return timedOut("Initialization timed out: ", DeviceAuthStillRunningFailureReason);
    if (ErrorAs<LegacyDeviceAuthenticationTimeoutException>(error))
        return timedOut("Legacy migration device-auth timed out: ", DeviceAuthStillRunningFailureReason);
    // Passes on the exception's own message, as here it is the id store that was not ready and not
    // a device call still running.
    if (ErrorAs<StickyIdStoreNotReadyException>(error))
        return timedOut("Device authentication skipped this launch: ", message);
    if (const auto* exhausted = ErrorAs<AuthRetriesExhaustedException>(error)) {
        NakamaLogger::Auth().Info("Authentication failed: " + message + " Last error: " + exhausted->errorCode + ". " +
                                  exhausted->failureSummary);
        // The loop has already judged its last failure. A transient one leaves the retry on
        // reconnect possible; AuthenticationFailed does not arm it.
        return MakeResult(exhausted->isTransientNetworkFailure ? NakamaInitResult::ConnectionFailed
                                                               : NakamaInitResult::AuthenticationFailed,
            message, exhausted->errorCode);
    }
    // What is left has no known cause, so the result carries the message but no error code.
    NakamaLogger::Auth().Exception(error, "Authentication failed");
    return MakeResult(NakamaInitResult::AuthenticationFailed, message);
}

// ---- One more start when the network comes back

void NakamaAuthenticationHandler::ArmReconnectRetryIfNeeded(const NakamaInitEventArgs& result) {
    if (result.IsSuccess()) return DisarmReconnectRetry();
    // Other failures, such as a cancellation or a refused sign-in, neither arm the retry nor
    // disarm one that is waiting.
    if (result.result != NakamaInitResult::ConnectionFailed) return;
    // Without a loss of the network during the start, its return would be no reason to expect a
    // better outcome.
    if (!observedDisconnectedDuringInit || IsUserAuthenticated() || closing.IsCancelled())
        return DisarmReconnectRetry();
    // Already armed: a second subscription would call the handler twice.
    if (std::exchange(reconnectRetryArmed, true)) return;
    connectivityService->onConnectivityChanged.Add(
        shared_from_this(), &NakamaAuthenticationHandler::OnConnectivityChangedForReconnectRetry);
    NakamaLogger::Auth().Info(
        "Initialization failed while offline; will retry InitializeAsync on the next Connected transition.");
    // Asked after subscribing, so a network that came back before the subscription is noticed here
    // and a later return by the event.
    if (!IsOffline()) ScheduleReconnectRetryKick();
}

// Raises the generation even when nothing is armed, which voids a kick already posted. The
// exchange makes repeated calls harmless.
void NakamaAuthenticationHandler::DisarmReconnectRetry() {
    reconnectArmGeneration++;
    if (!std::exchange(reconnectRetryArmed, false)) return;
    connectivityService->onConnectivityChanged.Remove(
        shared_from_this(), &NakamaAuthenticationHandler::OnConnectivityChangedForReconnectRetry);
}

// The network came back before anybody listened.
void NakamaAuthenticationHandler::ScheduleReconnectRetryKick() {
    // Posted, not called directly: this runs while the result is being recorded, when
    // IsInitializing is still true and the retry would be dropped. If a disarm raises the
    // generation from 7 to 8 meanwhile, the kick posted with 7 does nothing.
    MainThread::Post([self = shared_from_this(), generation = ++reconnectArmGeneration] {
        if (generation == self->reconnectArmGeneration)
            self->OnConnectivityChangedForReconnectRetry(NetworkState::Connected);
    });
}

void NakamaAuthenticationHandler::OnConnectivityChangedForReconnectRetry(NetworkState state) {
    if (state != NetworkState::Connected) return;
    // One return of the network gives one retry. If that start fails too, recording its result
    // decides whether to arm again.
    DisarmReconnectRetry();
    // The suppression has to be tested here, because InitializeAsync lifts it and would sign in
    // again a player who had logged out.
    if (IsUserAuthenticated() || IsInitializing() || NakamaAutoAuthSuppress::IsSuppressed()) return;
    NakamaLogger::Auth().Info("Connectivity restored; retrying InitializeAsync.");
    InitializeAsync().Forget("Start of the account");
}

}
