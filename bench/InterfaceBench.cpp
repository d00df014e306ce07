#include "bench/Bench.h"
#include "engine/render/Gpu.h"
#include "engine/render/Picture.h"
#include "tests/play/TestGame.h"

// The menu of a player at level 130 for whom everything is on, at rest.
static void OpenFullMenu(TestGame& game) {
    for (const char* line : {"remote everything_on", "server", "set \"level\" 130", "until scene MainMenu within 5",
             "servertime", "wait 8"})
        game.Do(line);
}

BENCH(menu_frame, "ms") {
    TestGame game;
    OpenFullMenu(game);
    return Milliseconds([&] { game.TheRun().Frame(0.016f); }, 1001);
}

BENCH(menu_draw_calls, "calls") {
    TestGame game;
    OpenFullMenu(game);
    Photograph();                               // letters and icons are painted into their sheets
    const int before = Gpu::Get().drawCalls;
    Photograph();
    return Gpu::Get().drawCalls - before;
}
