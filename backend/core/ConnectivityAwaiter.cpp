/*
 * Waits until the network reports a connection, the time is up or the token is cancelled,
 * whichever comes first. Cases that need no wait are answered at once; the others subscribe a
 * watcher for the length of one wait. Running out of time also ends the task without an error.
 */
#include "backend/core/ConnectivityAwaiter.h"

#include "engine/base/Exceptions.h"
#include "sdk/AppServices.h"
#include <algorithm>

namespace Nakama {

int ConnectivityAwaiter::RemainingMs(const DateTime& cycleDeadline) {
    // A deadline that has passed gives 0, which counts as no wait; the upper limit keeps the
    // conversion to int in range.
    return int(std::clamp((cycleDeadline - DateTime::UtcNow()).TotalMilliseconds(), 0.0, double(INT32_MAX)));
}

namespace {
struct Watcher {
    void OnChanged(NetworkState state) {
        if (state == NetworkState::Connected) connected.TrySetResult();
    }
    TaskSource<void> connected;
};
}

static Task<void> Wait(std::shared_ptr<IConnectivityService> service, int timeoutMs, CancellationToken token) {
    const std::shared_ptr<Watcher> watcher = std::make_shared<Watcher>();  // forgotten by the service when it is gone
    service->onConnectivityChanged.Add(watcher, &Watcher::OnChanged);
    auto connected = watcher->connected.Task();
    auto first = WhenAny(connected, Delay(timeoutMs / 1000.0, token));
    co_await first;
    service->onConnectivityChanged.Remove(watcher, &Watcher::OnChanged);
    // A connection wins over a cancellation that came meanwhile.
    if (!connected.IsCompleted()) token.ThrowIfCancelled();
}

Task<void> ConnectivityAwaiter::WaitForConnectedAsync(
    std::shared_ptr<IConnectivityService> connectivityService, int timeoutMs, CancellationToken token) {
    if (token.IsCancelled()) return Task<void>::FromException(OperationCanceledException());
    if (!connectivityService || timeoutMs <= 0 || connectivityService->CurrentState() == NetworkState::Connected)
        return Task<void>::FromResult();
    return Wait(std::move(connectivityService), timeoutMs, std::move(token));
}

}
