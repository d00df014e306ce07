#include "sdk/util/BackOff.h"

#include "engine/async/DelayClock.h"
#include "engine/async/MainThread.h"
#include "engine/base/Exceptions.h"
#include <doctest/doctest.h>

TEST_CASE("delays between retries double their bound until the budget is spent") {
    DelayClock::Hold();
    struct {
        int maxRetries, base, cap;
        std::vector<std::pair<int, int>> bounds;
    } cases[] = {
        {3, 1000, 8000, {{500, 1000}, {500, 2000}, {500, 4000}}},
        {3, 1000, 500, {{500, 1000}, {500, 1000}, {500, 1000}}},       // a cap below the base becomes the base
        {2, 1, 100, {{1, 2}, {1, 4}}},
        {0, 1000, 8000, {}},
    };
    for (auto& [maxRetries, base, cap, bounds] : cases)
        for (int round = 0; round < 50; round++) {
            BackOff backOff(maxRetries, base, cap);
            Task<void> delay;
            int ms;
            for (auto [least, most] : bounds) {
                REQUIRE(backOff.TryDelay(delay, ms));
                CHECK(ms >= least);
                CHECK(ms <= most);
                CHECK(backOff.LastDelayMs() == ms);
            }
            CHECK_FALSE(backOff.TryDelay(delay, ms));
            CHECK(ms == -1);
            CHECK_FALSE(delay.IsSet());
            CHECK(backOff.IsExhausted());
        }
    DelayClock::Release();
    CHECK_THROWS_AS(BackOff(-1, 1, 1), ArgumentOutOfRangeException);

    BackOff patient(1000, 1000, 60000);
    Task<void> delay;
    int ms;
    int longest = 0;
    while (patient.TryDelay(delay, ms)) longest = std::max(longest, ms);
    CHECK(longest > 50000);                     // grows up to the cap …
    CHECK(longest <= 60000);                    // … and never overflows
}

TEST_CASE("a delay lasts as long as it says, unless it is cancelled") {
    DelayClock::Hold();
    BackOff backOff(2, 1000, 1000);
    CancellationSource source;
    auto first = backOff.TryDelayAsync();
    auto second = backOff.TryDelayAsync(source.Token());
    auto third = backOff.TryDelayAsync();
    MainThread::Pump();
    CHECK(third.Result() == false);
    CHECK_FALSE(first.IsCompleted());
    source.Cancel();
    DelayClock::Advance(1.001);
    for (int i = 0; i < 3; i++) MainThread::Pump();
    CHECK(first.Result());
    CHECK(second.IsCancelled());
    DelayClock::Release();
}
