#pragma once
#include "engine/async/Task.h"
#include <memory>

namespace Nakama {

// The device sign-ins under way, also those that their caller gave up on. Two at once could make two
// accounts for one device, so whoever wants to start one drains these first. The session layer owns it.
class NativeDeviceAuthCalls : public std::enable_shared_from_this<NativeDeviceAuthCalls> {
public:
    void Track(AnyTask call) { running.push_back(std::move(call)); }
    bool IsAnyRunning();

    // Waits until none runs. Fails with NativeDeviceAuthDrainTimeoutException when the time is up, and from
    // then on at once for as long as those calls last.
    Task<void> DrainAsync(int timeoutMs, CancellationToken token);

private:
    std::vector<AnyTask> running, overdue;
};

}
