#pragma once
#include "engine/async/Task.h"
#include "engine/base/DateTime.h"

class IConnectivityService;

namespace Nakama {

// Waits for the network, but not for ever: at the end the caller looks for himself how it stands.
struct ConnectivityAwaiter {
    // One deadline for several waits of the same effort.
    static DateTime StartCycleDeadlineUtc(int maxDelayMs) { return DateTime::UtcNow().AddMilliseconds(maxDelayMs); }
    static int RemainingMs(const DateTime& cycleDeadline);
    static Task<void> WaitForConnectedAsync(
        std::shared_ptr<IConnectivityService> connectivityService, int timeoutMs, CancellationToken token = {});
};

}
