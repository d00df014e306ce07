// The game in a window. Without a display it runs all the same, unseen.
#include "engine/base/Content.h"
#include "engine/input/WindowEvents.h"
#include "engine/platform/Files.h"
#include "engine/render/Gpu.h"
#include "engine/scene/Run.h"
#include "sdk/standin/StandInAds.h"
#include "sdk/standin/StandInStore.h"
#include "sdk/standin/StandIns.h"
#include <chrono>
#include <cstdio>
#include <thread>

namespace {
// Measures the frames and keeps them apart where the display doesn't. It is a little faster than the display: else it
// would now and then come too late for a picture.
class FrameLimiter {
public:
    float Next() {                              // seconds since the last call
        const std::chrono::duration<double> shortest(0.985 * Gpu::Get().pictureSeconds);
        due = std::max(due + std::chrono::duration_cast<Clock::duration>(shortest), Clock::now());
        std::this_thread::sleep_until(due);
        const Clock::time_point now = Clock::now();
        return std::chrono::duration<float>(now - std::exchange(last, now)).count();
    }

private:
    using Clock = std::chrono::steady_clock;
    Clock::time_point last = Clock::now(), due = last;
};
}

// True when it is to be started over.
static bool Play(bool hasWindow) {
    Run game{RunOptions()};
    if (StandIns::AreComplete())
        StandIns::Privacy().asksPlayer = StandIns::Store().asksPlayer = StandIns::Ads().isOnScreen = hasWindow;
    FrameLimiter frames;
    while (!game.WantsToQuit()) {
        const bool wasAway = game.IsPaused();
        HandleWindowEvents(game);
        if (wasAway) frames.Next();  // a phone stands still until the player returns, and no frame lasts so long
        game.Frame(frames.Next());
    }
    return game.WantsToStartOver();
}

int main() {
    const FolderLock saves(Files::UserFolder());
    if (saves.IsHeldByAnother()) {
        std::fputs("Zubrik is already running. Two copies would overwrite each other's progress.\n", stderr);
        return 1;
    }
    const bool hasWindow =
        Gpu::Get().OpenWindow("Zubrik", 540, 960, LoadPicture(Content::FullPath("sprites/window-icon.png")));
    if (!hasWindow)
        std::fputs(
            "There is no display, so nobody will see the game. ./play --script FILE can photograph it.\n", stderr);
    while (Play(hasWindow)) {
    }
    return 0;
}
