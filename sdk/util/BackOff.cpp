#include "sdk/util/BackOff.h"

#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include <algorithm>
#include <climits>
#include <cmath>

BackOff::BackOff(int newMaxRetries, int newBaseDelayMs, int newMaxDelayMs)
    : maxRetries(newMaxRetries),
      baseDelayMs(std::max(newBaseDelayMs, 2)),
      maxDelayMs(std::max(baseDelayMs, newMaxDelayMs)),
      minDelayMs(baseDelayMs / 2),
      random(uint64_t(DateTime::UtcNow().Ticks())) {
    if (maxRetries < 0) throw ArgumentOutOfRangeException("maxRetries", "maxRetries must be >= 0.");
}

bool BackOff::TryDelay(Task<void>& delay, int& delayMs, CancellationToken token) {
    delay = Task<void>();
    delayMs = -1;
    if (IsExhausted()) return false;
    const double bound =
        std::clamp(std::ldexp(double(baseDelayMs), retryCount), double(minDelayMs), double(maxDelayMs));
    retryCount++;
    delayMs = lastDelayMs = random.Range(minDelayMs, std::min(int(bound), INT_MAX - 1) + 1);
    delay = Delay(delayMs / 1000.0, std::move(token));
    return true;
}

Task<bool> BackOff::TryDelayAsync(CancellationToken token) {
    Task<void> delay;
    int delayMs;
    if (!TryDelay(delay, delayMs, token)) co_return false;
    co_await delay;
    co_return true;
}
