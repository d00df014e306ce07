// What the live-ops services do around their calls. Each error enumeration has the same five codes.
#pragma once
#include "backend/core/Errors.h"
#include "sdk/util/Result.h"
#include <algorithm>
#include <climits>

namespace Nakama {

template <class T> T NotNull(T argument, const char* name) {
    if (!argument) throw ArgumentNullException(name);
    return argument;
}

// Amounts come from outside: they are reckoned in 64 bits and stop at the ends of 32.
inline int ClampToInt(int64_t value) { return int(std::clamp<int64_t>(value, INT_MIN, INT_MAX)); }

template <class T, class E> using ResultFor = std::conditional_t<std::is_void_v<T>, Result<E>, Result<T, E>>;

template <class T, class E> Task<ResultFor<T, E>> FailWith(E code, std::string message) {
    return Task<ResultFor<T, E>>::FromResult(Error<E>(code, std::move(message)));
}

template <class E> Error<E> CancelledError() {
    return {E::Cancelled, std::make_exception_ptr(OperationCanceledException("The operation was canceled."))};
}

// Stricter than LiveOpsCallerCancellation: the server's status Cancelled doesn't count.
inline bool IsCancelledBy(const std::exception_ptr& failure, const CancellationToken& token) {
    return token.IsCancelled() && ErrorAs<OperationCanceledException>(failure);
}

// Whether the test holds for the failure or one of its inner ones.
inline bool AnyInChain(std::exception_ptr failure, bool (*test)(const std::exception_ptr&)) {
    while (failure && !test(failure)) {
        const Exception* known = ErrorAs<Exception>(failure);
        failure = known ? known->Inner() : nullptr;
    }
    return failure != nullptr;
}

// The end of one call, with no retry and no log.
template <class E, class T> Task<ResultFor<T, E>> AsResult(Task<T> call, CancellationToken token) {
    try {
        if constexpr (std::is_void_v<T>) {
            co_await call;
            co_return Result<E>::Success();
        } else co_return co_await call;
    } catch (...) {
        const std::exception_ptr failure = std::current_exception();
        co_return Error<E>(IsCancelledBy(failure, token) ? E::Cancelled : E::RequestFailed, failure);
    }
}

}
