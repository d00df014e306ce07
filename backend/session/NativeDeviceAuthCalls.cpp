/*
 * Makes a new device sign-in wait for the ones still under way. DrainAsync drops ended calls
 * through IsAnyRunning and waits for the rest up to a time limit; when that passes, it copies them
 * to overdue, which makes later drains fail at once until they have ended.
 */
#include "backend/session/NativeDeviceAuthCalls.h"

#include "backend/core/NakamaLogger.h"
#include "backend/session/AuthFailures.h"
#include "backend/session/Waits.h"
#include <algorithm>

namespace Nakama {

bool NativeDeviceAuthCalls::IsAnyRunning() {
    std::erase_if(running, [](const AnyTask& call) { return !IsRunning(call); });
    return !running.empty();
}

// Cancellation goes first: a caller who has cancelled gets that error, with no warning logged and
// no timeout reported.
[[noreturn]] static void ThrowDrainTimeout(const CancellationToken& token, int timeoutMs) {
    token.ThrowIfCancelled();
    NakamaLogger::Auth().WarnFormat(
        "Native device-auth drain still running after {0}ms; not starting another AuthenticateAsyncWithDeviceId",
        timeoutMs);
    throw NativeDeviceAuthDrainTimeoutException(timeoutMs);
}

Task<void> NativeDeviceAuthCalls::DrainAsync(int timeoutMs, CancellationToken token) {
    token.ThrowIfCancelled();
    if (std::ranges::any_of(overdue, &IsRunning)) ThrowDrainTimeout(token, timeoutMs);
    if (!IsAnyRunning()) co_return;

    // Ends on the caller's cancel as well as on the time limit, so after the wait token has to be
    // asked first to tell the two apart.
    const CancellationSource bound{token};
    bound.CancelAfter(timeoutMs / 1000.0);
    // WhenAll covers the calls listed at that moment; one tracked during the wait is caught by the
    // next round. The limit is set once, outside the loop, so further rounds don't extend it.
    while (IsAnyRunning()) {
        auto drained = AwaitWithoutObservingResultAsync(WhenAll(running), "Native device-auth drain");
        auto inTime = WhenEnded(drained, bound.Token());
        co_await inTime;
        token.ThrowIfCancelled();
        // Calls that end just as the time runs out still count as drained.
        if (!bound.IsCancelled() || !IsAnyRunning()) continue;
        overdue = running;
        ThrowDrainTimeout(token, timeoutMs);
    }
}

}
