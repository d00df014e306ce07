/*
 * Collects callbacks under a lock and runs them in a frame step, each with its exceptions caught
 * and logged, so one failure doesn't stop those behind it.
 */
#include "sdk/ads/network/YeltMainThreadExecutor.h"

#include "engine/async/MainThread.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Run.h"
#include <mutex>

namespace Mavrin::YELT {
namespace {
// Not PerRun: the plug-in's thread knows nothing of runs.
constinit std::mutex queueLock;
constinit std::vector<Callback<void()>> eventQueue;
// isQueueEmpty spares idle frames the lock.
constinit std::atomic<bool> isQueueEmpty = true, isInitialized = false;

std::vector<Callback<void()>> TakeQueue() {
    const std::lock_guard lock(queueLock);
    isQueueEmpty = true;
    return std::exchange(eventQueue, {});
}

void SafeInvoke(const Callback<void()>& action) try {
    if (action) action();
} catch (...) {
    LogError(
        "[{0}] Exception during event execution: {1}", "YeltMainThreadExecutor", Describe(std::current_exception()));
}

FrameStep drain(FramePhase::Frame, -10, "ad network's queue", [] {
    if (isQueueEmpty || !isInitialized) return;
    // The queue is taken out whole and the lock released before the first action runs. An action
    // may therefore call ExecuteOnUpdate without a deadlock; what it adds waits for the next
    // drain.
    for (const Callback<void()>& action : TakeQueue()) SafeInvoke(action);
});

StartupHook reset(StartupPhase::Earliest, 0, "ad network's queue", [] {
    isInitialized = false;
    // Throws away what the run before left queued.
    TakeQueue();
});
}

void YeltMainThreadExecutor::InitializeIfNeeded() { isInitialized = true; }
bool YeltMainThreadExecutor::IsMainThread() { return isInitialized && MainThread::IsCurrent(); }

void YeltMainThreadExecutor::Execute(Callback<void()> action) {
    if (IsMainThread()) SafeInvoke(action);
    else ExecuteOnUpdate(std::move(action));
}

void YeltMainThreadExecutor::ExecuteOnUpdate(Callback<void()> action) {
    // Events without subscribers arrive here as an empty callback.
    if (!action) return;
    const std::lock_guard lock(queueLock);
    eventQueue.push_back(std::move(action));
    isQueueEmpty = false;
}
}
