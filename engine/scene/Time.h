#pragma once
#include <cstdint>

class DateTime;

// The clocks of a run. Game time stands still at scale 0; real time never does. Scripted runs
// replace all of them at once.
class Time {
public:
    static constexpr float FixedStep = 0.02f;   // seconds

    static float Delta();                       // scaled seconds since the last frame
    static float UnscaledDelta();
    static double Now();                        // scaled seconds since the run began
    static double UnscaledNow();
    static double RealSinceStart();             // goes on while the game is paused or in the background
    static int64_t MonotonicTicks();            // 100 ns; unaffected by changes of the device's clock
    static DateTime DeviceUtc();
    static DateTime DeviceLocal();              // in the device's zone
    static int FrameCount();
    static float Scale();
    static void SetScale(float scale);
};
