// The session layer's ways to wait for work that may never end.
#pragma once
#include "engine/async/Task.h"

namespace Nakama {

inline bool IsRunning(const AnyTask& task) { return task.IsSet() && !task.IsCompleted(); }

// Waits until the task has ended, in whatever way, or the token is cancelled. Never fails; the task goes on.
Task<void> WhenEnded(AnyTask task, CancellationToken token = {});

// The end of a task that others share. A cancelled token ends only this wait.
template <class T> Task<T> AwaitShared(Task<T> shared, CancellationToken token) {
    auto ended = WhenEnded(shared, token);
    co_await ended;
    if (!shared.IsCompleted()) token.ThrowIfCancelled();
    co_return co_await shared;
}

// The same wait, but a failure is only logged.
Task<void> AwaitWithoutObservingResultAsync(AnyTask task, std::string description);

// Starts the action with a token that also ends when the time is up, and then fails with TimeoutException.
// An action that takes no notice of its token is left running.
Task<void> RunWithTimeoutAsync(int timeoutMs, CancellationToken token, Callback<AnyTask(CancellationToken)> action);

template <class T>
Task<T> AwaitWithInitTimeoutAsync(int timeoutMs, CancellationToken token, Callback<Task<T>(CancellationToken)> action) {
    Task<T> started;
    const Callback<AnyTask(CancellationToken)> start = [&](CancellationToken bound) { return started = action(bound); };
    auto inTime = RunWithTimeoutAsync(timeoutMs, token, start);
    co_await inTime;
    co_return co_await started;
}

}
