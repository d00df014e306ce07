#pragma once

// The clock behind Delay, timed cancellation and periodic timers: real time, also without frames.
// Tests and scripted runs hold it and move it on by hand; what falls due runs in the queue's next turn.
class DelayClock {
public:
    static double Now();                        // seconds
    static void Hold();
    static void Advance(double seconds);        // only while it is held
    static void Release();
    static bool IsHeld();
};
