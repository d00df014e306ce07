// How the live-ops services repeat a call, and tell their caller's cancellation from a failure.
#pragma once
#include "backend/liveops/common/LiveOpsCalls.h"
#include "engine/base/DateTime.h"

namespace Nakama {

// An answer that arrived but can't be used.
EXCEPTION_TYPE(LiveOpsInvalidResultException, InvalidOperationException)

struct LiveOpsCallerCancellation {
    // The token is cancelled, and the failure is a cancellation or the server's status Cancelled.
    static bool IsCallerCancellation(const std::exception_ptr& exception, const CancellationToken& token);

    // Once the token is cancelled, any failure is a cancellation with this message and the failure as its cause.
    template <class E>
    static bool TryMapCancelledAfterAttemptFailure(const std::exception_ptr& exception, const CancellationToken& token,
        const std::string& message, E cancelledCode, Error<E>& error) {
        if (!token.IsCancelled()) return false;
        error = {cancelledCode, std::make_exception_ptr(OperationCanceledException(
                                    exception ? message : "The operation was canceled.", exception))};
        return true;
    }

    // Both rules in their order; what is left is a failed request.
    template <class E>
    static Error<E> MapFailure(
        const std::exception_ptr& exception, const CancellationToken& token, const std::string& cancelledMessage) {
        if (IsCallerCancellation(exception, token)) return {E::Cancelled, exception};
        Error<E> error(E::RequestFailed, exception);
        TryMapCancelledAfterAttemptFailure(exception, token, cancelledMessage, E::Cancelled, error);
        return error;
    }
};

struct LiveOpsRetry {
    struct Rules {
        int maxAttempts = 1;
        std::string cancelledMessage, operationLabel;
        Callback<TimeSpan(int attemptIndex)> delayBeforeAttempt;  // from index 1 on; none: at once
        Callback<bool(const std::exception_ptr&)> shouldRetry;    // none: after every failure
        Callback<void(int failedIndex, const std::exception_ptr&)> logRetry;
    };

    // The value of the first attempt that passes the test (none: any), else Cancelled or RequestFailed.
    //     auto syncing = LiveOpsRetry::ExecuteAsync<DataPtr, BattlePassError>(attempt, hasData, rules, token);
    template <class T, class E>
    static Task<Result<T, E>> ExecuteAsync(Callback<Task<T>(CancellationToken)> attempt,
        Callback<bool(const T&)> isSuccess, Rules rules, CancellationToken token) {
        return Run<T, E>(std::move(rules), std::move(attempt), std::move(isSuccess), std::move(token));
    }

    // The usual rules. A failure is transient when it, or one inside it, may be gone the next time.
    static bool IsTransient(const std::exception_ptr& failure);
    // Doubles, with a fixed jitter.
    static TimeSpan BackOffDelay(int attemptIndex, TimeSpan baseDelay, TimeSpan maxDelay);

private:
    template <class T, class E>
    static Task<Result<T, E>> Run(Rules rules, Callback<Task<T>(CancellationToken)> attempt,
        Callback<bool(const T&)> isSuccess, CancellationToken token) {
        if (rules.maxAttempts < 1) throw ArgumentOutOfRangeException("maxAttempts");
        for (int index = 0;; index++) {
            std::exception_ptr failure;
            bool wasThrown = false;
            try {
                auto pause = PauseBefore(index, rules, token);
                co_await pause;
                auto trying = attempt(token);
                const T value = co_await trying;
                if (!isSuccess || isSuccess(value)) co_return value;
                failure = InvalidResult(rules);
            } catch (...) {
                failure = std::current_exception();
                wasThrown = true;
            }
            if ((wasThrown && token.IsCancelled()) || !GoesOn(index, failure, rules))
                co_return LiveOpsCallerCancellation::MapFailure<E>(failure, token, rules.cancelledMessage);
        }
    }
    static Task<void> PauseBefore(int index, const Rules& rules, const CancellationToken& token);
    static std::exception_ptr InvalidResult(const Rules& rules);
    static bool GoesOn(int failedIndex, const std::exception_ptr& failure, const Rules& rules);
};

}
