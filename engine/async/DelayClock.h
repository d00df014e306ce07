#pragma once
#include <cstdint>

// The clock behind Delay, timed cancellation and periodic timers: real time, also without frames.
// Tests and scripted runs hold it and move it on by hand; what falls due runs in the queue's next turn.
class DelayClock {
public:
    static double Now();                        // seconds
    static void Hold();
    static void Advance(double seconds);        // only while it is held
    static void Release();
    static bool IsHeld();

    // What it counts while nobody holds it, in 100 ns. It takes no notice of changes to the device's clock, and goes on
    // while the device sleeps, which the standard library's steady clock doesn't.
    static int64_t RealTicks();
};
