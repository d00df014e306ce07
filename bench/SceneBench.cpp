#include "bench/Bench.h"
#include "engine/base/Content.h"
#include "engine/scene/Run.h"
#include "engine/scene/Scenes.h"

static RunOptions BusyScene() {
    Content::AddFolder("bench/content");
    return {.firstScene = "Busy", .isHeadless = true, .seed = 1};
}

// A board of 1200 objects once more, from its files; the old one goes.
BENCH(scene_load, "ms") {
    Run run(BusyScene());
    return Milliseconds([&] {
        Scenes::Load("Busy");
        run.Frame(0);
    });
}
