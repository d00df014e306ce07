/*
 * Sends a call and, where it is refused as Unauthenticated, sends it again with another session
 * behind the same handle. AsyncUnary passes unsuitable calls straight on; for the others it makes
 * a CallState, which the returned handle and the coroutines share. ExecuteAsync waits for the
 * latest try and has RecoverAndReplayAsync find a session of the same player, which StartReplay
 * uses for the next try. A step that fails goes through GiveUp, which drops the replay so that the
 * first call's error is left. Status and trailers can be read once the outcome is set.
 */
#include "backend/session/SessionRecoveryInterceptor.h"

#include "backend/core/Errors.h"
#include "backend/core/NakamaLogger.h"
#include "backend/session/Waits.h"
#include "engine/async/DelayClock.h"
#include "engine/base/Text.h"
#include <cmath>

namespace Nakama {

using Replay = SessionReplayDebugResult;

// Ties the first call, its replay and the handle that the caller holds together.
struct SessionRecoveryInterceptor::CallState {
    UnaryCall request;  // with the token of the lifetime
    CallStage next;
    // Noted when the call is sent, since by the time of a replay another player may have signed
    // in.
    std::string callerUserId;
    std::string sentToken;  // by the last try
    std::optional<double> deadline;  // by the DelayClock; the replay has the same
    CancellationSource lifetime;
    AsyncUnaryCall first;
    std::optional<AsyncUnaryCall> replay, outcome;
    TaskSource<NakamaMetadata> headers;
    Report report;
    bool hasRecovered = false;  // it had the session renewed for itself
    bool isDisposed = false;

    const AsyncUnaryCall& LastTry() const { return replay ? *replay : first; }
    const AsyncUnaryCall& OutcomeCall() const {
        if (!outcome) throw InvalidOperationException("Status can only be accessed once the call has finished.");
        return *outcome;
    }
    // Cancelling the lifetime also ends a wait for recovery, whose token is linked to it. A replay
    // that is just being started isn't in replay yet; StartReplay looks at isDisposed for that.
    void Dispose() {
        if (std::exchange(isDisposed, true)) return;
        lifetime.Cancel();
        first.dispose();
        if (replay) replay->dispose();
    }
    void ReportReplay(Replay result, const std::string& failure = "") const {
        try {
            if (report) report(result, failure);
        } catch (...) {
            NakamaLogger::Auth().Exception(std::current_exception(), "Session replay diagnostics callback threw");
        }
    }
    bool GiveUp(Replay result, const std::string& reason) {
        ReportReplay(result, reason);
        if (const std::optional<AsyncUnaryCall> abandoned = std::exchange(replay, std::nullopt)) abandoned->dispose();
        return false;
    }
};

SessionRecoveryInterceptor::SessionRecoveryInterceptor(const std::shared_ptr<ISessionRecovery>& recovery,
    const std::shared_ptr<ISessionProvider>& provider, TryStartReplay tryStart, Callback<std::string()> sentAt,
    int waitTimeoutMs, BeginReport beginReport)
    : sessionRecovery(recovery),
      sessionProvider(provider),
      tryStartReplay(std::move(tryStart)),
      getSentAt(std::move(sentAt)),
      recoveryWaitTimeoutMs(waitTimeoutMs),
      beginReplayReport(std::move(beginReport)) {
    // The last two checks look at the members, as their parameters have been moved from.
    // beginReport may be null; there is no report then.
    if (!recovery) throw ArgumentNullException("sessionRecovery");
    if (!provider) throw ArgumentNullException("sessionProvider");
    if (!tryStartReplay) throw ArgumentNullException("tryStartReplay");
    if (!getSentAt) throw ArgumentNullException("getSentAt");
}

// ---- Which calls, and with what headers

bool SessionRecoveryInterceptor::ShouldRecover(
    const std::string& method, const NakamaMetadata& headers, const std::string& ambientToken) {
    const std::vector<std::string> names = Split(method, "/", true);
    return names.size() == 2 && !IsExcluded(names[0], names[1]) && HasAmbientBearer(headers, ambientToken);
}

// Calls that make or set up a session. A recovery that relies on one of them could otherwise wait
// for itself. The same method names on another service aren't excluded.
bool SessionRecoveryInterceptor::IsExcluded(std::string_view service, std::string_view method) {
    return service == NakamaService &&
           (method == "SessionRefresh" || method == "OnSessionInit" || method.starts_with("Authenticate"));
}

// There must be exactly one authorization header, with the installed token: two equal ones give
// found == 2 and false. A call with credentials of its own is left alone, since a new session
// wouldn't cure its refusal. An empty token fails even where the header is just the prefix.
bool SessionRecoveryInterceptor::HasAmbientBearer(const NakamaMetadata& headers, const std::string& token) {
    const std::string_view prefix = BearerPrefix;
    int found = 0;
    for (const auto& [key, value] : headers.Entries()) {
        if (!EqualsIgnoringCase(key, AuthorizationKey)) continue;
        if (!StartsWithIgnoringCase(value, prefix) || std::string_view(value).substr(prefix.size()) != token)
            return false;
        found++;
    }
    return found == 1 && !token.empty();
}

// Other headers keep their case and duplicates. From "Authorization: Bearer a" and "x: 1" come
// "authorization: Bearer b", "x: 1" and "sentat"; the two keys are set even where source lacks
// them.
NakamaMetadata SessionRecoveryInterceptor::ReplaceReplayHeaders(
    const NakamaMetadata& source, const std::string& token, const std::string& sentAt) {
    NakamaMetadata headers;
    for (const auto& [key, value] : source.Entries()) {
        const std::string lowerKey = ToLower(key);
        if (lowerKey == AuthorizationKey || lowerKey == SentAtKey) headers.Set(lowerKey, "");  // keeps its place
        else headers.Add(key, value);
    }
    headers.Set(AuthorizationKey, BearerPrefix + token);
    headers.Set(SentAtKey, sentAt);
    return headers;
}

// ---- One call

AsyncUnaryCall SessionRecoveryInterceptor::AsyncUnary(UnaryCall request, const CallStage& next) {
    const std::shared_ptr<ISessionProvider> player = sessionProvider.lock();
    const std::string token = player ? player->AuthToken().value_or("") : "";
    // Without a player the token is empty, which ShouldRecover turns down; past this line player
    // isn't null.
    if (!ShouldRecover(request.method, request.headers, token)) return next(std::move(request));

    const Call call = std::make_shared<CallState>();
    call->callerUserId = player->UserId();
    call->sentToken = token;
    // Linked to the caller's token, so the caller's cancellation and Dispose both end the tries
    // and the wait between them. This and the time-out are read before request is moved away.
    call->lifetime = CancellationSource{request.token};
    // A fixed point in time, so that the tries share one time-out: with 10 seconds and a refusal
    // after 4, recovery and replay have 6 left.
    if (request.timeoutSeconds) call->deadline = DelayClock::Now() + *request.timeoutSeconds;
    call->request = std::move(request);
    call->request.token = call->lifetime.Token();
    call->next = next;
    call->first = next(call->request);
    return {ExecuteAsync(call), call->headers.Task(), [call] { return call->OutcomeCall().getStatus(); },
        [call] { return call->OutcomeCall().getTrailers(); }, [call] { call->Dispose(); }};
}

static Task<void> PublishHeadersAsync(Task<NakamaMetadata> from, TaskSource<NakamaMetadata> to) {
    try {
        to.TrySetResult(co_await from);
    } catch (...) {
        to.TrySetException(std::current_exception());
    }
}

Task<std::shared_ptr<const Message>> SessionRecoveryInterceptor::ExecuteAsync(Call call) {
    auto answered = WhenEnded(call->first.response);
    co_await answered;
    // A newer session that was there already may have ended, too.
    while (!call->hasRecovered && HasStatus(call->LastTry().response.Error(), StatusCode::Unauthenticated)) {
        auto replaying = RecoverAndReplayAsync(call);
        const bool isReplayed = co_await replaying;
        if (!isReplayed) break;
        answered = WhenEnded(call->replay->response);
        co_await answered;
    }
    // A replay that was given up is gone from here and has made its report in GiveUp.
    if (call->replay) {
        const std::exception_ptr error = call->replay->response.Error();
        if (!error) call->ReportReplay(Replay::Succeeded);
        else if (GrpcCallCancellation::IsCancellation(error))
            call->ReportReplay(Replay::Skipped, "Replay was cancelled.");
        else call->ReportReplay(Replay::Failed, MessageOf(error));
    }
    // Set before the task ends, so that whoever awaited the response can read status and trailers.
    call->outcome = call->LastTry();
    PublishHeadersAsync(call->outcome->responseHeaders, call->headers).Forget();
    co_return call->outcome->response.Result();
}

// True when a replay is under way.
Task<bool> SessionRecoveryInterceptor::RecoverAndReplayAsync(Call call) {
    if (!call->report) call->report = BeginReplayReport(call->request.method);
    call->ReportReplay(Replay::WaitingForRecovery);
    SessionPtr recovered;
    try {
        const CancellationSource wait = CreateRecoveryWaitCancellation(*call);
        const std::shared_ptr<ISessionRecovery> recovery = sessionRecovery.lock();
        const std::shared_ptr<ISessionProvider> player = sessionProvider.lock();
        if (recovery && player && player->IsAuthenticated()) {  // a refusal that comes after a logout signs nobody in
            // A session installed since the refused token was sent spares a renewal. Null leads to
            // one.
            recovered = recovery->SessionAfter(call->sentToken);
            if (!recovered) {
                call->hasRecovered = true;
                auto fresh = recovery->EnsureFreshSessionAsync(wait.Token());
                recovered = co_await fresh;
            }
        }
    } catch (const OperationCanceledException&) {
        co_return call->GiveUp(Replay::Skipped, "Recovery wait was cancelled or timed out.");
    } catch (...) {
        NakamaLogger::Auth().Exception(std::current_exception(),
            "Session recovery implementation threw; propagating the original Unauthenticated.");
        co_return call->GiveUp(Replay::Failed, MessageOf(std::current_exception()));
    }
    if (!recovered) co_return call->GiveUp(Replay::Skipped, "Recovery returned no session.");
    // Checked before the comparison, as two empty ids would be equal and pass for the same player.
    if (call->callerUserId.empty())
        co_return call->GiveUp(Replay::Skipped, "The original caller identity was unavailable.");
    if (recovered->userId.empty())
        co_return call->GiveUp(Replay::Skipped, "The recovered session identity was unavailable.");
    if (recovered->userId != call->callerUserId)
        co_return call->GiveUp(Replay::RefusedIdentityMismatch, "Recovery changed the caller identity.");
    co_return StartReplay(*call, recovered);
}

// Takes the shorter of the two limits: 5000 ms with 2 seconds left to the deadline gives 2.
// Without either, seconds is infinite and no timer is set; a deadline already passed cancels at
// once.
CancellationSource SessionRecoveryInterceptor::CreateRecoveryWaitCancellation(const CallState& call) const {
    const CancellationSource wait{call.request.token};
    double seconds = recoveryWaitTimeoutMs < 1 ? INFINITY : recoveryWaitTimeoutMs / 1000.0;
    if (call.deadline) seconds = std::min(seconds, *call.deadline - DelayClock::Now());
    if (seconds <= 0) wait.Cancel();
    else if (std::isfinite(seconds)) wait.CancelAfter(seconds);
    return wait;
}

bool SessionRecoveryInterceptor::StartReplay(CallState& call, const SessionPtr& recovered) const {
    // Has to run inside tryStartReplay: it captures call by reference, and the check of
    // call.replay below expects the new try to be there as soon as tryStartReplay returns.
    const auto start = [this, &call](const std::string& token) {
        call.request.token.ThrowIfCancelled();
        call.ReportReplay(Replay::Replaying);
        call.sentToken = token;
        // A copy, so that call.request keeps the original headers for one more round.
        UnaryCall again = call.request;
        again.headers = ReplaceReplayHeaders(call.request.headers, token, getSentAt());
        if (call.deadline) again.timeoutSeconds = std::max(0.0, *call.deadline - DelayClock::Now());
        call.replay = call.next(std::move(again));
    };
    // The earlier, refused replay has to go, or the check below would take it for the new one.
    call.replay.reset();
    try {
        if (!tryStartReplay(recovered, start) || !call.replay)
            return call.GiveUp(Replay::Abandoned, "The recovered session changed while replay started.");
    } catch (const OperationCanceledException&) {
        return call.GiveUp(Replay::Skipped, "The call was cancelled before replay.");
    } catch (...) {
        NakamaLogger::Auth().Exception(std::current_exception(),
            "Starting the recovered-session replay threw; propagating the original Unauthenticated.");
        return call.GiveUp(Replay::Failed, MessageOf(std::current_exception()));
    }
    // Dispose may have run while the replay was being started and missed it; GiveUp disposes it
    // now.
    if (call.isDisposed) return call.GiveUp(Replay::Abandoned, "The intercepted call was disposed before replay.");
    return true;
}

SessionRecoveryInterceptor::Report SessionRecoveryInterceptor::BeginReplayReport(const std::string& method) const {
    try {
        if (beginReplayReport) return beginReplayReport(method);
    } catch (...) {
        NakamaLogger::Auth().Exception(std::current_exception(), "Starting session replay diagnostics threw");
    }
    return nullptr;
}

}
