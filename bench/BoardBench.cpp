#include "bench/Bench.h"
#include "engine/render/Gpu.h"
#include "engine/scene/Scenes.h"
#include "game/conveyor/Conveyor.h"
#include "tests/play/TestGame.h"
#include <algorithm>

static constexpr float frame = 1.0f / 60;

// All the work from "Play" until the belt is full and the board takes taps.
BENCH(level_build, "ms") {
    TestGame game({.level = "Level_10"});
    return Milliseconds(
        [&] {
            Scenes::Load("SampleScene");
            do game.TheRun().Frame(frame);
            while (!Conveyor::instance || !Conveyor::instance->IsReady);
        },
        21);
}

// A frame in play, not drawn: three buckets in the slots fill, the others wait, 80 rows of balls run.
BENCH(full_board, "ms") {
    TestGame game({.level = "Level_10"});
    for (const char* tap : {"tap 0 1", "tap 0 2", "tap 0 3"}) game.Do(tap);
    return Milliseconds([&] { game.TheRun().Frame(frame); }, 600);
}

// The mean over two seconds in which belts, circles and tunnels bring other buckets.
BENCH(moving_board, "ms") {
    TestGame game({.level = "Movers_4"});
    for (const char* tap : {"tap 0 2", "tap 0 3", "tap 0 1"}) game.Do(tap);
    constexpr int frames = 120;
    return Milliseconds(
               [&] {
                   for (int i = 0; i < frames; i++) game.TheRun().Frame(frame);
               },
               1) /
           frames;
}

// Photographs, shadows of still things aside: they are painted once.
static double DrawCallsOf(const char* level) {
    TestGame game({.level = level});
    const std::string file = game.SaveFolder() + "/board.png";
    const auto photograph = [&] { game.Do("photo \"" + file + "\" 540x960"); };
    photograph();
    const int before = Gpu::Get().drawCalls;
    photograph();
    return Gpu::Get().drawCalls - before;
}
BENCH(board_draw_calls, "calls") { return DrawCallsOf("Level_10"); }
BENCH(moving_board_draw_calls, "calls") { return std::max(DrawCallsOf("Movers_4"), DrawCallsOf("Movers_5")); }

// The frame of a landing, in which the whole board is looked at several times.
BENCH(landing_frame, "ms") {
    TestGame game({.level = "Level_10"});
    double longest = 0;
    for (const char* tap : {"tap 0 0", "tap 0 1", "tap 0 2", "tap 0 3"}) {
        game.Do(tap);
        for (int i = 0; i < 30; i++) longest = std::max(longest, Milliseconds([&] { game.TheRun().Frame(frame); }, 1));
    }
    return longest;
}
