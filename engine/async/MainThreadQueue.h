#pragma once
#include "engine/async/Coroutine.h"
#include "engine/base/Callback.h"

// The engine's own side of the main thread's queue; the game uses MainThread.h.
class MainThreadQueue {
public:
    static void Add(SleepId sleep);             // from any thread: to resume it
    static void AddForNextTurn(SleepId sleep);
    static void RunAll();                       // until it is empty; after all that may have completed a task
    static bool IsEmpty();                      // nothing is ready; delays and next turns don't count
    static void Clear();
    static void CallAt(double time, Callback<void()> call); // of the DelayClock; from any thread
    static void WakeAt(double time, SleepId sleep);
};
