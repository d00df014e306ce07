#include "backend/accounts/PresenceService.h"

#include "backend/accounts/AccountCalls.h"
#include "backend/identity/IdentityService.h"
#include <algorithm>

namespace Nakama {

using PingError = Error<PresenceError>;

PresenceService::PresenceService(std::shared_ptr<IPresenceClient> newClient, std::shared_ptr<IIdentityService> identity,
    const INakamaSettings& settings, std::shared_ptr<INakamaApiEvents> events)
    : client(std::move(newClient)), identityService(std::move(identity)), apiEvents(std::move(events)) {
    if (!client) throw ArgumentNullException("client");
    if (!identityService) throw ArgumentNullException("identityService");
    if (!apiEvents) throw ArgumentNullException("apiEvents");
    if (!settings) throw ArgumentNullException("settings");
    autoPresenceEnabled = settings->enableAutoPresence;
    if (!autoPresenceEnabled) return;
    apiEvents->onAuthenticationCompleted.Add(this, &PresenceService::OnAuthenticationCompleted);
    apiEvents->onPreLogout.Add(this, &PresenceService::OnPreLogout);
    apiEvents->onLogout.Add(this, &PresenceService::OnLogout);
}

void PresenceService::Dispose() {
    if (std::exchange(disposed, true)) return;
    apiEvents->onAuthenticationCompleted.Remove(this, &PresenceService::OnAuthenticationCompleted);
    apiEvents->onPreLogout.Remove(this, &PresenceService::OnPreLogout);
    apiEvents->onLogout.Remove(this, &PresenceService::OnLogout);
    heartbeat.Cancel();
}

std::string PresenceService::InstallationId() const { return identityService->GetInstallationId(); }

// ---- Pings

void PresenceService::Ping(PresenceStatus status, PresenceMetadata metadata) {
    snapshot = {status, std::move(metadata)};
    if (!autoPresenceEnabled)
        NakamaLogger::Presence().ThrowOrLog<InvalidOperationException>(
            "Ping() stores presence info for the auto-presence heartbeat, but auto presence is disabled in NakamaSettings — nothing will be sent. Enable it or use PingNowAsync().");
}

Task<PresenceResult> PresenceService::PingNowAsync(
    PresenceStatus status, PresenceMetadata metadata, CancellationToken token) {
    snapshot = {status, std::move(metadata)};
    return SendPresenceAsync(snapshot, std::move(token));
}

Task<PresenceResult> PresenceService::SendPresenceAsync(PresenceSnapshot presence, CancellationToken token) {
    try {
        const AsyncLock::Turn turn = co_await sendGate.Enter(token);
        auto ping = SendLockedAsync(presence, token);
        const PresenceResult& result = co_await ping;
        if (tickReset) tickReset->Cancel();
        co_return result;
    } catch (const OperationCanceledException&) {
        co_return PingError(PresenceError::Cancelled, std::current_exception());
    }
}

Task<PresenceResult> PresenceService::SendLockedAsync(PresenceSnapshot presence, CancellationToken token) {
    if (!IsReady())
        co_return PingError(PresenceError::NotReady,
            "IPresenceClient is not initialized. Call NakamaPackage.InitializeServerAsync() first.");
    try {
        auto ping = client->PresencePingAsync(presence.status, presence.metadata, InstallationId(), token);
        const PresencePingResult& result = co_await ping;
        nextPingHintSeconds = result.nextPingInSeconds;
        co_return result;
    } catch (...) {
        if (token.IsCancelled()) co_return PingError(PresenceError::Cancelled, std::current_exception());
        NakamaLogger::Presence().Warn("Presence ping failed (best effort): " + CaughtMessage());
        co_return PingError(PresenceError::RequestFailed, std::current_exception());
    }
}

// ---- The heartbeat

int64_t PresenceService::NextDelaySeconds() const {
    if (nextPingHintSeconds < 1) return FallbackDelaySeconds;
    return std::clamp<int64_t>(nextPingHintSeconds - PingGraceSeconds, 1, MaxDelaySeconds);
}

void PresenceService::OnAuthenticationCompleted(const std::string&, bool) {
    if (disposed) return;
    isAuthenticated = true;
    snapshot = {};
    nextPingHintSeconds = 0;
    std::exchange(heartbeat, {}).Cancel();
    heartbeatLoopTask = RunHeartbeatAfterAsync(heartbeatLoopTask, heartbeat.Token());
}

Task<void> PresenceService::RunHeartbeatAfterAsync(Task<void> previous, CancellationToken token) {
    auto previousEnd = WhenAny(previous);
    co_await previousEnd;
    for (bool isDue = !token.IsCancelled(); isDue;) {
        auto tick = SendHeartbeatTickAsync(token);
        co_await tick;
        auto wait = WaitForNextTickAsync(token);
        isDue = co_await wait;
    }
    tickReset.reset();
}

Task<bool> PresenceService::WaitForNextTickAsync(CancellationToken token) {
    while (!token.IsCancelled()) {
        const CancellationSource reset{token};
        tickReset = reset;
        const double seconds = double(NextDelaySeconds());
        auto delay = delayAsyncOverride ? delayAsyncOverride(seconds, reset.Token()) : Delay(seconds, reset.Token());
        auto end = WhenAny(delay);
        co_await end;
        if (!reset.IsCancelled()) co_return true;
    }
    co_return false;
}

Task<void> PresenceService::SendHeartbeatTickAsync(CancellationToken token) {
    try {
        const AsyncLock::Turn turn = co_await sendGate.Enter(token);
        if (tickReset && tickReset->IsCancelled()) co_return;  // an explicit ping came first
        auto ping = SendLockedAsync(snapshot, token);
        co_await ping;
    } catch (const OperationCanceledException&) {
    }
}

Task<void> PresenceService::OnPreLogout(CancellationToken token) {
    if (!std::exchange(isAuthenticated, false) || disposed) co_return;
    heartbeat.Cancel();
    auto loopEnd = WhenAny(heartbeatLoopTask);
    co_await loopEnd;
    auto farewell = SendPresenceAsync({PresenceStatus::Offline, {}}, token);
    co_await farewell;
}

Task<void> PresenceService::OnLogout() {
    isAuthenticated = false;
    heartbeat.Cancel();
    return Task<void>::FromResult();
}

}
