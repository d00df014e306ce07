/*
 * Holds the parts of the retry loop that need no template: the pause before an attempt, the
 * failure that stands for an unusable value, and the choice to go on. Run in the header calls
 * these around its attempts, while the transience test and the back-off are rules that a caller
 * may plug in.
 */
#include "backend/liveops/instances/LiveOpsRetry.h"

namespace Nakama {

bool LiveOpsCallerCancellation::IsCallerCancellation(
    const std::exception_ptr& exception, const CancellationToken& token) {
    return IsCancelledBy(exception, token) || (token.IsCancelled() && HasStatus(exception, StatusCode::Cancelled));
}

Task<void> LiveOpsRetry::PauseBefore(int index, const Rules& rules, const CancellationToken& token) {
    const TimeSpan delay = index > 0 && rules.delayBeforeAttempt ? rules.delayBeforeAttempt(index) : TimeSpan();
    return delay > TimeSpan() ? Delay(delay.TotalSeconds(), token) : Task<void>::FromResult();
}

std::exception_ptr LiveOpsRetry::InvalidResult(const Rules& rules) {
    return std::make_exception_ptr(LiveOpsInvalidResultException(
        rules.operationLabel.empty() ? "Operation returned an invalid result."
                                     : rules.operationLabel + " returned an invalid result."));
}

bool LiveOpsRetry::GoesOn(int failedIndex, const std::exception_ptr& failure, const Rules& rules) {
    if (failedIndex + 1 >= rules.maxAttempts || (rules.shouldRetry && !rules.shouldRetry(failure))) return false;
    // Logged only once another attempt is certain, so the last failure isn't reported as a retry.
    if (rules.logRetry) rules.logRetry(failedIndex, failure);
    return true;
}

static bool IsTransientItself(const std::exception_ptr& failure) {
    if (const RpcException* refusal = ErrorAs<RpcException>(failure)) {
        using enum StatusCode;
        // A code left out of this list, such as Internal, counts as transient.
        constexpr StatusCode lasting[] = {OK, InvalidArgument, NotFound, AlreadyExists, PermissionDenied,
            FailedPrecondition, OutOfRange, Unimplemented, Unauthenticated};
        return !std::ranges::count(lasting, refusal->Code());
    }
    return ErrorAs<OperationCanceledException>(failure) || ErrorAs<TimeoutException>(failure) ||
           ErrorAs<IOException>(failure);
}

bool LiveOpsRetry::IsTransient(const std::exception_ptr& failure) { return AnyInChain(failure, &IsTransientItself); }

TimeSpan LiveOpsRetry::BackOffDelay(int attemptIndex, TimeSpan baseDelay, TimeSpan maxDelay) {
    if (attemptIndex < 1) return {};
    // The shift stops at 10, a factor of 1024, to keep a high index from pushing ordinary delays
    // out of range. The jitter is added after the cap, so the result may exceed maxDelay by up to
    // 199 ms. Index 3 with 1 and 8 seconds gives 4 s plus 219 % 200 = 19 ms.
    const TimeSpan doubled(baseDelay.Ticks() << std::min(attemptIndex - 1, 10));
    return std::min(doubled, maxDelay) + TimeSpan(int64_t(attemptIndex) * 73 % 200 * TimeSpan::TicksPerMillisecond);
}

}
