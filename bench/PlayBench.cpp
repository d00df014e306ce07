#include "bench/Bench.h"
#include "engine/scene/Time.h"
#include "tests/play/TestGame.h"

// A whole level, tapped and watched to its win, as a multiple of real time.
BENCH(play_speed, "x") {
    TestGame game;
    game.Do("level Level_5");
    const double begin = Time::Now();
    const double milliseconds = Milliseconds([&] { game.Do("solve within 200"); }, 1);
    return (Time::Now() - begin) * 1000 / milliseconds;
}
