#pragma once
#include <cstdint>

// The parts of one frame, in their order. FixedStep and Triggers come once for each 0.02 s of game
// time, so not at all in some frames; Drawing comes only when somebody can see it.
enum class FramePhase : uint8_t {
    Input,                                      // what the window or a script reported reaches the game
    MainThreadQueue,                            // work posted by other threads, and what it posts in turn
    FixedStep,                                  // waiting starts, then all OnFixedStep
    Triggers,
    Frame,                                      // waiting starts, then all OnFrame
    Tweens,
    Routines,                                   // and tasks that wait for a frame, for time or a condition
    LateFrame,                                  // all OnLateFrame
    Removal,                                    // destroyed objects go
    Layout,
    Drawing,
    EndOfFrame,                                 // routines and tasks that wait for the frame's end
    SceneLoad,
    LastRemoval,
    Count
};

// What a part of the engine does in every frame: a static object in the .cpp of that part. Within one
// phase they run by their order, then by name; the scene's own work has order 0. What leaves one is
// caught and logged. Time::Delta() is the step's length, in FixedStep and Triggers 0.02 s.
// Use: static FrameStep stepTweens(FramePhase::Tweens, 0, "tweens", &StepTweens);
struct FrameStep {
    FrameStep(FramePhase phase, int order, const char* name, void (*run)())
        : phase(phase), order(order), name(name), run(run), next(first) {
        first = this;
    }
    FramePhase phase;
    int order;
    const char* name;
    void (*run)();
    FrameStep* next;
    static FrameStep* first;
};
