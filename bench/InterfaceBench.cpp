#include "bench/Bench.h"
#include "engine/base/Content.h"
#include "engine/render/Gpu.h"
#include "engine/render/Picture.h"
#include "engine/scene/Run.h"
#include "engine/scene/Scenes.h"

namespace {
// The main menu of a grown-up player, with seven ways into events.
struct MenuRun : Run {
    MenuRun() : Run((Content::AddFolder("tests/look/content"), RunOptions{.isHeadless = true})) {
        while (Scenes::ActiveName() != "MainMenu") Frame(0.02f);
        Frame(0.02f);
    }
};
}

BENCH(menu_frame, "ms") {
    MenuRun menu;
    return Milliseconds([&] { menu.Frame(0.016f); }, 1001);
}

BENCH(menu_draw_calls, "calls") {
    MenuRun menu;
    Photograph();                               // letters and icons are painted into their sheets
    const int before = Gpu::Get().drawCalls;
    Photograph();
    return Gpu::Get().drawCalls - before;
}
