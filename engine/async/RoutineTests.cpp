/*
 * Checks when routines and tasks run, wait and end, by driving a run frame by frame. The
 * coroutines write words into one shared trace, CleanUp adds one when local variables are
 * destroyed, and the tests compare the trace step by step. Taken also empties it, so a check sees
 * only what came since the one before.
 */
#include "engine/async/Routine.h"
#include "engine/async/Task.h"
#include "engine/base/Exceptions.h"
#include "engine/scene/Component.h"
#include "engine/scene/Run.h"
#include "engine/scene/Time.h"
#include <doctest/doctest.h>

static std::string trace;
static std::string Taken() { return std::exchange(trace, ""); }

namespace {
struct CleanUp {
    explicit CleanUp(const char* name) : name(name) {}
    // Runs at a normal end as well as when the coroutine is stopped or cancelled in a wait, so the
    // trace shows either.
    ~CleanUp() { trace += std::string("~") + name + " "; }
    const char* name;
};

// Does things over time and writes them down.
class Walker : public Component {
public:
    // The name comes by value, since the routine outlives the temporary string of the call.
    Routine Steps(std::string name, int count) {
        CleanUp cleanUp("steps");
        for (int i = 0; i < count; i++) {
            trace += name + std::to_string(i) + " ";
            co_await NextFrame();
        }
    }
    Routine Moments() {
        trace += "now ";
        co_await NextFixedStep();
        trace += "fixed ";
        co_await NextFrame();
        trace += "frame ";
        co_await EndOfFrame();
        trace += "end ";
        co_await EndOfFrame();
        trace += "end ";
    }
    Routine Wait(double seconds, bool isScaled) {
        if (isScaled) co_await Seconds(seconds);
        else co_await UnscaledSeconds(seconds);
        trace += isScaled ? "scaled " : "unscaled ";
    }
    Routine Outer() {
        Routine inner = Steps("inner", 2);
        co_await inner;
        trace += "outer ";
        co_await inner;                         // one that ended is no wait
        trace += "done ";
    }
    // Holds a reference across its waits, so the caller's variable has to outlive the routine.
    Routine Watch(const int& value) {
        co_await Until([&] { return value == 3; });
        trace += "three ";
        co_await Until([&] { return value > 5 ? throw IOException("bad value") : false; });
    }
    Routine StopSelf() {
        CleanUp cleanUp("self");
        co_await NextFrame();
        StopAllRoutines();
        trace += "stopped ";
        co_await NextFrame();
        trace += "never ";
    }
    Task<int> Count(int frames) {
        CleanUp cleanUp("count");
        for (int i = 0; i < frames; i++) co_await NextFrame();
        co_return frames;
    }
    Task<void> DieAndWait() {
        CleanUp cleanUp("die");
        object->DestroyNow();
        trace += "dead ";
        co_await NextFrame();
        trace += "never ";
    }
};

struct WalkerRun : Run {
    // The trace is shared by all tests, so what an earlier one left is thrown away.
    WalkerRun() : Run({.firstScene = "", .isHeadless = true}) { trace.clear(); }
    void Frames(int count = 1) {
        for (int i = 0; i < count; i++) Frame(0.02f);
    }
    Walker* walker = Object::Create("walker")->AddComponent<Walker>();
};
}

TEST_CASE("a routine runs at once up to its first wait, then a step a frame") {
    WalkerRun run;
    // Two steps mean a0 in the call, a1 in the first frame and the end of the loop in the second.
    Routine a = run.walker->Steps("a", 2), b = run.walker->Steps("b", 3);
    CHECK(Taken() == "a0 b0 ");
    run.Frames();
    CHECK(Taken() == "a1 b1 ");
    run.Frames();
    CHECK(Taken() == "~steps b2 ");
    CHECK_FALSE(a.IsRunning());
    CHECK(b.IsRunning());
    b.Stop();
    CHECK(Taken() == "~steps ");
    run.Frames();
    CHECK(Taken() == "");
}

TEST_CASE("a routine meets the moments of a frame in their order") {
    WalkerRun run;
    run.walker->Moments();
    run.Frames();
    // The wait for a frame that begins in the fixed step isn't met by the same frame, but by the
    // second.
    CHECK(Taken() == "now fixed ");
    run.Frames();
    CHECK(Taken() == "frame end ");
    run.Frames();
    CHECK(Taken() == "end ");
}

TEST_CASE("waits for time end with the frame in which the time has passed") {
    WalkerRun run;
    // A frame of 0.02 s counts as 0.01 s scaled, so the scaled 0.1 s takes ten frames and the
    // unscaled five. The checks come after frames 1, 4, 5, 9 and 10.
    Time::SetScale(0.5f);
    run.walker->Wait(0.1, true);
    run.walker->Wait(0.1, false);
    run.walker->Wait(0, true);                  // the next frame
    run.Frames();
    CHECK(Taken() == "scaled ");
    run.Frames(3);
    CHECK(Taken() == "");
    run.Frames();
    CHECK(Taken() == "unscaled ");
    run.Frames(4);
    CHECK(Taken() == "");
    run.Frames();
    CHECK(Taken() == "scaled ");
}

TEST_CASE("a routine waits for another, and both go on in the same frame") {
    WalkerRun run;
    run.walker->Outer();
    run.Frames();
    CHECK(Taken() == "inner0 inner1 ");
    run.Frames();
    // The end of inner wakes Outer within this frame, and the second await finds it ended and goes
    // straight on.
    CHECK(Taken() == "~steps outer done ");
}

TEST_CASE("a condition is asked in each frame, and its error ends the routine") {
    WalkerRun run;
    int value = 0;
    Routine watch = run.walker->Watch(value);
    run.Frames();
    CHECK(Taken() == "");
    value = 3;
    run.Frames();
    CHECK(Taken() == "three ");
    // At 3 the second condition was merely false; 6 makes it throw.
    value = 6;
    run.Frames();
    CHECK_FALSE(watch.IsRunning());
}

TEST_CASE("routines end with their object's activity, tasks only with its life") {
    WalkerRun run;
    run.walker->Steps("a", 9);
    auto count = run.walker->Count(4), endless = run.walker->Count(99);
    Taken();
    run.walker->SetEnabled(false);              // the component alone doesn't matter
    run.Frames();
    CHECK(Taken() == "a1 ");
    run.walker->object->SetActive(false);
    CHECK(Taken() == "~steps ");
    // Its body never begins, so the next check finds neither its word nor its clean-up.
    CHECK_FALSE(run.walker->Steps("hidden", 1).IsRunning());
    run.walker->object->SetActive(true);
    // With the one above these make four frames, so Count(4) ends here: its object's hidden time
    // didn't stop it.
    run.Frames(3);
    CHECK(Taken() == "~count ");
    CHECK(count.Result() == 4);
    run.walker->object->Destroy();
    run.Frames();
    CHECK(Taken() == "~count ");
    CHECK(endless.IsCancelled());
}

TEST_CASE("who ends itself comes to its next wait and no further") {
    WalkerRun run;
    run.walker->StopSelf();
    run.Frames();
    CHECK(Taken() == "stopped ~self ");
    auto task = run.walker->DieAndWait();
    CHECK(Taken() == "dead ~die ");
    CHECK(task.IsCancelled());
}

static Task<void> AskAtTheEnd(Walker&, Walker* other, Task<int>* answer) {
    struct AtEnd {
        ~AtEnd() { *answer = other->Count(9); }
        Walker* other;
        Task<int>* answer;
    } atEnd{other, answer};
    co_await NextFrame();
}

TEST_CASE("a task that another one's clean-up starts ends with its component all the same") {
    // Outlives the run, whose end may still destroy a coroutine that writes to it.
    Task<int> answer;
    WalkerRun run;
    // A child of the walker's object, so destroying the parent ends the asking task too, and its
    // clean-up starts Count on a walker that is itself going down.
    auto* late = Object::Create("late", run.walker->object)->AddComponent<Walker>();
    const Task<void> asking = AskAtTheEnd(*late, run.walker, &answer);
    run.walker->object->DestroyNow();
    CHECK(answer.IsCancelled());
    CHECK(Taken() == "~count ");
}

static Routine Flash(Component*, int& flashes) {
    while (true) {
        flashes++;
        co_await NextFrame();
    }
}

TEST_CASE("a run takes along all that still waits") {
    Task<int> count;
    int flashes = 0;
    {
        WalkerRun run;
        Flash(run.walker, flashes);
        count = [](int) -> Task<int> {          // nobody's task
            CleanUp cleanUp("free");
            co_await Seconds(100);
            co_return 1;
        }(0);
        run.Frames(2);
        CHECK(Taken() == "");
    }
    // One flash in the call and one in each of the two frames; the end of the run adds none.
    CHECK(flashes == 3);
    CHECK(Taken() == "~free ");
    CHECK(count.IsCancelled());
}
