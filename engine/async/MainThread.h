#pragma once
#include "engine/base/Callback.h"

// Work for the main thread. Each frame empties the queue, work posted meanwhile included; tests and
// shutdown, which have no frames, pump it themselves. Nothing ever blocks the main thread on a task.
class MainThread {
public:
    static bool IsCurrent();
    static void Post(Callback<void()> work);    // from any thread; never runs inside this call
    static void Pump();                         // one turn: due delays, then all that waits in the queue
    static bool PumpUntil(Callback<bool()> condition, double realSeconds = 10);     // false when the time ran out
};
