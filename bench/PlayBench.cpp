#include "bench/Bench.h"
#include "engine/scene/Time.h"
#include "tests/play/TestGame.h"
#include <algorithm>

// A whole level, tapped and watched to its win, as a multiple of real time. The best of several.
BENCH(play_speed, "x") {
    double best = 0;
    for (int round = 0; round < 9; round++) {
        TestGame game;
        game.Do("set \"Passed1\" 0");            // no tutorial
        game.Do("level Level_5");
        const double begin = Time::Now();
        const double milliseconds = Milliseconds([&] { game.Do("solve within 200"); }, 1);
        best = std::max(best, (Time::Now() - begin) * 1000 / milliseconds);
    }
    return best;
}
