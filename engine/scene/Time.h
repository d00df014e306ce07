#pragma once
#include <cstdint>

class DateTime;

// The clocks of a run. Game time stands still at scale 0; real time never does. Scripted runs
// replace all of them at once.
class Time {
public:
    static constexpr float FixedStep = 0.02f;   // seconds

    static float Delta();                       // scaled seconds since the last frame; FixedStep within a fixed step
    static float UnscaledDelta();
    static float SinceFixedStep();  // how much later than the last fixed step this frame is, less than FixedStep
    static double Now();  // scaled seconds since the run began
    static double UnscaledNow();
    static double RealSinceStart();  // goes on while the game is paused or in the background
    static int64_t MonotonicTicks();  // 100 ns; unaffected by changes of the device's clock
    static DateTime DeviceUtc();  // what the player's clock shows, which may be wrong or jump
    static void SetDeviceUtc(const DateTime& now);  // of a simulated run: as if the player changed the clock
    static int FrameCount();
    static float Scale();
    static void SetScale(float scale);

private:
    friend class Run;
    static void Begin(bool isSimulated, int64_t startTicks);
    static void End();
    static void Pass(double seconds);  // of a simulated run; real clocks go by themselves
    static void BeginFrame(float seconds);
    static bool NextFixedStep();  // false when game time has no more of them
    static void EndFixedSteps();
};
