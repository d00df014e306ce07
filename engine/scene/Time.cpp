/*
 * Holds two clocks: game time, which advances once per frame and can be scaled, and real time in
 * ticks, which other threads may read. A run calls Begin, then BeginFrame in each frame,
 * NextFixedStep until it returns false, EndFixedSteps, and at last End. In a simulated run real
 * time moves only through Pass.
 */
#include "engine/scene/Time.h"

#include "engine/async/DelayClock.h"
#include "engine/base/Callback.h"
#include "engine/base/DateTime.h"
#include <algorithm>
#include <atomic>

// A frame moves game time by no more than this, so that after a long stall things don't jump.
static constexpr float longestFrame = 1.0f / 3;

static struct GameClock {
    float delta = 0, frameDelta = 0, unscaledDelta = 0, scale = 1;
    double now = 0, unscaledNow = 0;
    double untilFixedStep = Time::FixedStep;
    int frameCount = 0;
} game;

// Ticks of 100 ns; worker threads read them too.
static struct RealClock {
    std::atomic<bool> isSimulated = false;
    std::atomic<int64_t> passed = 0;            // of a simulated run
    std::atomic<int64_t> begin = 0;             // monotonic
    std::atomic<int64_t> deviceOffset = 0;      // from the monotonic clock to ticks since year 1
} real;

void Time::Begin(bool isSimulated, int64_t startTicks) {
    game = {};
    const DateTime systemTime = DateTime::UtcNow();
    real.isSimulated = isSimulated;
    real.passed = 0;
    real.begin = DelayClock::RealTicks();
    if (isSimulated) {
        DelayClock::Hold();
        SetDeviceZone([](int64_t) { return 0; });
    }
    // Comes last because the offset is computed from MonotonicTicks, which needs the values set
    // above.
    if (isSimulated || startTicks) SetDeviceUtc(startTicks ? DateTime(startTicks) : systemTime);
}

void Time::End() {
    if (DelayClock::IsHeld()) DelayClock::Release();
    SetDeviceZone(nullptr);
    SetDeviceClock(nullptr);
}

void Time::Pass(double seconds) {
    // The 0.5 rounds to the nearest tick: 1/60 of a second is 166666.67 ticks and counts as
    // 166667.
    real.passed += int64_t(seconds * double(TimeSpan::TicksPerSecond) + 0.5);
    DelayClock::Advance(seconds);
}

DateTime Time::DeviceUtc() { return DateTime::UtcNow(); }
void Time::SetDeviceUtc(const DateTime& now) {
    // Only the distance to the monotonic clock is kept, so the device's clock runs on from the
    // given time.
    real.deviceOffset = now.Ticks() - MonotonicTicks();
    SetDeviceClock([] { return real.deviceOffset + MonotonicTicks(); });
}

void Time::BeginFrame(float seconds) {
    game.frameCount++;
    game.unscaledDelta = seconds;
    game.unscaledNow += double(seconds);
    // Capped before scaling: 10 seconds give 1/3 at scale 1 and 2/3 at scale 2.
    game.delta = game.frameDelta = std::min(seconds, longestFrame) * game.scale;
    game.now += double(game.delta);
    game.untilFixedStep -= double(game.delta);
}

bool Time::NextFixedStep() {
    if (game.untilFixedStep > 1e-6) return false;           // rounding must not move a step into the next frame
    // Adding keeps the remainder. A first frame of 0.05 leaves -0.03, then -0.01, then 0.01: two
    // steps, with the rest counted towards the next.
    game.untilFixedStep += double(FixedStep);
    game.delta = FixedStep;
    return true;
}
// Frame callbacks see the frame's own delta again, not that of a step.
void Time::EndFixedSteps() { game.delta = game.frameDelta; }

float Time::Delta() { return game.delta; }
float Time::UnscaledDelta() { return game.unscaledDelta; }
// The clamp catches a step taken up to 1e-6 early, which would give a tiny negative time.
float Time::SinceFixedStep() { return std::clamp(FixedStep - float(game.untilFixedStep), 0.0f, FixedStep); }
double Time::Now() { return game.now; }
double Time::UnscaledNow() { return game.unscaledNow; }
int Time::FrameCount() { return game.frameCount; }
float Time::Scale() { return game.scale; }
void Time::SetScale(float scale) { game.scale = std::max(scale, 0.0f); }

int64_t Time::MonotonicTicks() { return real.isSimulated ? real.passed.load() : DelayClock::RealTicks() - real.begin; }
double Time::RealSinceStart() { return double(MonotonicTicks()) / double(TimeSpan::TicksPerSecond); }
