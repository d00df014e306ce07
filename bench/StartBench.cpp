#include "bench/Bench.h"
#include "bench/GrownUp.h"
#include <algorithm>
#include <chrono>

// From the start of the process to a menu that takes taps, at the pace of a display. Opening the window isn't part of
// it. The best of several, for others use the machine, too.
BENCH(cold_start, "ms") {
    double best = 1e9;
    for (int round = 0; round < 15; round++) {
        const GrownUp player;
        const std::chrono::duration<double, std::milli> start = std::chrono::steady_clock::now().time_since_epoch();
        best = std::min(best, player.Play("pace\nuntil scene MainMenu within 5\nprint clock\n") - start.count());
    }
    return best;
}
