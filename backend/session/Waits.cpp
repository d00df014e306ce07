/*
 * Waits race a task against a token instead of stopping the task, so work that ignores its token
 * can't hold up the caller.
 */
#include "backend/session/Waits.h"

#include "backend/core/Errors.h"
#include "backend/core/NakamaLogger.h"

namespace Nakama {

Task<void> WhenEnded(AnyTask task, CancellationToken token) {
    const TaskSource<void> cancelled;
    // The callback must stay registered until the wait is over.
    const CancellationCallback stay = token.OnCancel([cancelled] { cancelled.TrySetResult(); });
    auto first = WhenAny(std::vector<AnyTask>{task, cancelled.Task()});
    co_await first;
}

Task<void> AwaitWithoutObservingResultAsync(AnyTask task, std::string description) {
    auto ended = WhenEnded(task);
    co_await ended;
    if (task.IsFailed() && !GrpcCallCancellation::IsCancellation(task.Error()))
        NakamaLogger::Auth().Warn(
            description + " ended with " + TypeNameOfError(task.Error()) + ": " + MessageOf(task.Error()));
}

Task<void> RunWithTimeoutAsync(int timeoutMs, CancellationToken token, Callback<AnyTask(CancellationToken)> action) {
    token.ThrowIfCancelled();
    const CancellationSource bound{token};
    bound.CancelAfter(timeoutMs / 1000.0);
    const AnyTask started = action(bound.Token());
    auto ended = WhenEnded(started, bound.Token());
    co_await ended;

    if (started.IsSucceeded()) co_return;
    // Work still running, or cancelled after the bound was, counts as stopped. With 5000 ms, an
    // error of its own at 3000 ms is rethrown instead.
    const bool wasStopped =
        !started.IsCompleted() || (bound.IsCancelled() && GrpcCallCancellation::IsCancellation(started.Error()));
    if (!wasStopped) std::rethrow_exception(started.Error());
    // Checked first, so a caller's cancellation isn't reported as a timeout.
    token.ThrowIfCancelled();
    throw TimeoutException(Format("Operation timed out after {0}ms.", timeoutMs));
}

}
