/*
 * Waits for a condition or a time, or repeats a step, with callbacks before, during and after.
 */
#include "game/flow/tutorial/GenericCors.h"
#include "engine/scene/Time.h"

Routine GenericCors::WaitAction(Component*, Callback<bool()> condition, Call onComplete) {
    while (!condition()) co_await NextFrame();
    if (onComplete) onComplete();
}

Routine GenericCors::DelayAction(Component*, float duration, Call onStart, Call onComplete) {
    if (onStart) onStart();
    if (duration > 0) co_await Seconds(duration);
    if (onComplete) onComplete();
}

Routine GenericCors::TimeAction(
    Component*, float duration, Call onStart, Callback<void(float)> onUpdate, Call onComplete) {
    if (onStart) onStart();
    // With a duration of 1 and frames of 0.4 seconds the update hears 0, 0.4 and 0.8, and
    // completion follows at 1.2.
    for (float elapsed = 0; elapsed < duration; elapsed += Time::Delta()) {
        if (onUpdate) onUpdate(elapsed);
        co_await NextFrame();
    }
    if (onComplete) onComplete();
}

Routine GenericCors::LoopAction(
    Component*, float count, float delay, Call onStart, Callback<void(int)> onIteration, Call onComplete) {
    if (onStart) onStart();
    // A broken count rounds up: 2.5 gives the turns 0, 1 and 2.
    for (int i = 0; float(i) < count; i++) {
        if (onIteration) onIteration(i);
        // The last turn is followed by a delay too, before onComplete.
        co_await Seconds(delay > 0 ? delay : 0);
    }
    if (onComplete) onComplete();
}
