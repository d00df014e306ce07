#pragma once
#include "engine/async/Cancellation.h"
#include "engine/async/Task.h"
#include "engine/base/Random.h"

// Spaces out the retries of one operation: each delay is drawn at random up to a bound that doubles, so
// that many players don't come back in step, until a budget is spent. One for each operation.
//     BackOff backOff(5, 1000, 30000);  while (!Try()) { auto more = backOff.TryDelayAsync(token); if (!co_await more) break; }
class BackOff {
public:
    BackOff(int maxRetries, int baseDelayMs, int maxDelayMs);

    // The next delay, as a task and in milliseconds. False, no task and −1 once the budget is spent.
    bool TryDelay(Task<void>& delay, int& delayMs, CancellationToken token = CancellationToken());
    Task<bool> TryDelayAsync(CancellationToken token = CancellationToken());

    int RetryCount() const { return retryCount; }
    int MaxRetries() const { return maxRetries; }
    int LastDelayMs() const { return lastDelayMs; }
    bool IsExhausted() const { return retryCount >= maxRetries; }

private:
    int maxRetries, baseDelayMs, maxDelayMs, minDelayMs;
    int retryCount = 0, lastDelayMs = -1;
    RandomStream random;  // its own, so that a moody network doesn't change the game's chance
};
