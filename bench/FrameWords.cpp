// What plays need to be measured by. A play that doesn't ask for it pays nothing.
#include "engine/base/Text.h"
#include "engine/platform/Display.h"
#include "engine/platform/Files.h"
#include "engine/render/Gpu.h"
#include "engine/render/Picture.h"
#include "engine/scene/FrameSteps.h"
#include "tests/play/PlayWords.h"
#include <algorithm>
#include <chrono>
#include <ctime>
#include <thread>

using Clock = std::chrono::steady_clock;
static double Milliseconds(Clock::duration time) { return std::chrono::duration<double, std::milli>(time).count(); }

// Of this thread, so without the time in which it waited.
static double WorkMilliseconds() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

static struct {
    Clock::time_point frameStart;
    Clock::time_point answersStart;
    double workBefore = 0, waited = 0;          // in this frame
    std::vector<double> frames;                 // how long each took, in milliseconds
    bool timesFrames = false;
    bool keepsPace = false;
    bool countsDrawCalls = false;
    int framesSeen = 0;
    int drawCalls = 0;                          // the most that a frame needed
} measured;

static FrameStep begin(FramePhase::Input, -1000, "a measured frame begins", [] {
    if (measured.keepsPace) std::this_thread::sleep_until(measured.frameStart + std::chrono::microseconds(16'667));
    if (!measured.timesFrames && !measured.keepsPace) return;
    measured.frameStart = Clock::now();
    measured.waited = 0;
});
// Scripted runs stand still until the account's server has answered; a player's game doesn't.
static FrameStep beginAnswers(FramePhase::MainThreadQueue, -2, "measured answers begin", [] {
    if (!measured.timesFrames) return;
    measured.answersStart = Clock::now();
    measured.workBefore = WorkMilliseconds();
});
static FrameStep endAnswers(FramePhase::MainThreadQueue, -1, "measured answers end", [] {
    if (!measured.timesFrames) return;
    const double work = WorkMilliseconds() - measured.workBefore;
    measured.waited = std::max(0.0, Milliseconds(Clock::now() - measured.answersStart) - work);
});
static FrameStep end(FramePhase::LastRemoval, 1000, "a measured frame ends", [] {
    if (measured.timesFrames)
        measured.frames.push_back(Milliseconds(Clock::now() - measured.frameStart) - measured.waited);
    if (!measured.countsDrawCalls || ++measured.framesSeen % 60 != 0) return;
    Photograph();                               // letters, icons and the shadows of still things are painted once
    const int before = Gpu::Get().drawCalls;
    Photograph();
    measured.drawCalls = std::max(measured.drawCalls, Gpu::Get().drawCalls - before);
});

PLAY_SETTING(pace, "# frames come as on a display, 60 in a second") { measured.keepsPace = true; }
PLAY_SETTING(timeframes, "# measures frames from the start") { measured.timesFrames = true; }
// Without the drawing.
PLAY_WORD(frametimes, "FILE # writes the milliseconds of each frame; needs timeframes") {
    std::string lines;
    for (const double time : measured.frames) lines += std::to_string(time) + "\n";
    Files::Write(words.File(), lines);
}
PLAY_SETTING(countdraws, "# counts draw calls from now on, once a second") { measured.countsDrawCalls = true; }
PLAY_CONDITION(drawcalls, "# the most in a frame, since countdraws") { return measured.drawCalls; }

// Drawing a frame of 540 x 960: the quickest of thirty, and what all its threads worked for one, both in milliseconds.
PLAY_CONDITION(drawtime, "# milliseconds for a frame") {
    const Vector2 size = Display::Size();
    Display::SetSize(540, 960);
    constexpr int frames = 30;
    double quickest = 1e9, work = 0;
    for (int i = -3; i < frames; i++) {  // the first ones paint what is kept
        game.TheRun().Frame(1.0f / 60);
        const Clock::time_point start = Clock::now();
        const std::clock_t before = std::clock();
        Photograph();
        if (i < 0) continue;
        quickest = std::min(quickest, Milliseconds(Clock::now() - start));
        work += double(std::clock() - before) * 1e3 / CLOCKS_PER_SEC / frames;
    }
    Display::SetSize(int(size.x), int(size.y));
    return std::to_string(quickest) + " work " + std::to_string(work);
}
PLAY_CONDITION(clock, "# milliseconds of the real clock, which all processes share") {
    return std::to_string(Milliseconds(Clock::now().time_since_epoch()));
}
