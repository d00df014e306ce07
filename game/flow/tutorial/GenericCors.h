#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Callback.h"

// Small routines that run on their first argument. Any callback but the condition may be missing.
struct GenericCors {
    using Call = Callback<void()>;
    static Routine WaitAction(Component* runner, Callback<bool()> condition, Call onComplete);
    static Routine DelayAction(Component* runner, float duration, Call onStart, Call onComplete);
    // The update hears the seconds passed, from 0 and never the whole duration.
    static Routine TimeAction(
        Component* runner, float duration, Call onStart, Callback<void(float)> onUpdate, Call onComplete);
    static Routine LoopAction(
        Component* runner, float count, float delay, Call onStart, Callback<void(int)> onIteration, Call onComplete);
};
