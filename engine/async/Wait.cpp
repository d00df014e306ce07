/*
 * Puts sleeping coroutines into lists and wakes them at fixed points of the frame. A co_await
 * reaches one of the Begin functions through Sleep, and that files the SleepId in waits or, for
 * turns and real time, in the MainThreadQueue. The three frame steps at the end then take the
 * lists in hand and resume who is due. A woken coroutine may begin its next wait at once, so a
 * list must never be walked while it can still grow.
 */
#include "engine/async/Wait.h"

#include "engine/async/DelayClock.h"
#include "engine/async/MainThreadQueue.h"
#include "engine/base/PerRun.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Time.h"
#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

// Frames of 0.02 s add up to a little less than a wait of 0.1.
static constexpr double TimeSlack = 1e-5;

// All coroutines that wait for a moment of the frame, for time or for a condition. Each step wakes those
// that began to wait before it, in the order in which they began, and who waits for them runs on at once.
class FrameWaits {
public:
    struct Timed {
        double time = 0;
        // Breaks ties: of two waits for the same time, the one with the lower number began first
        // and comes out first, which a heap alone wouldn't ensure.
        uint64_t order = 0;
        SleepId sleep;
        bool operator<(const Timed& other) const {  // for a heap with the soonest on top
            return time != other.time ? time > other.time : order > other.order;
        }
    };
    struct Framed {
        SleepId sleep;
        int frame = 0;
    };
    struct Condition {
        SleepId sleep;
        // Points into the wait itself, which isn't owned here, so it may be used only while the
        // coroutine is asleep.
        ConditionCheck* check = nullptr;
    };

    void AddTimed(std::vector<Timed>& heap, double time, SleepId sleep) {
        heap.push_back({time, count++, sleep});
        std::push_heap(heap.begin(), heap.end());
    }
    void StepRoutines() {
        const int frame = Time::FrameCount();
        // Takes the list away first: a coroutine that waits for the next frame again lands in the
        // new, empty one and not in the one being walked.
        for (const Framed& wait : std::exchange(nextFrame, {})) {
            // A wait that began earlier in this same frame stays: begun in frame 12 before this
            // step, it ends in frame 13.
            if (wait.frame == frame) nextFrame.push_back(wait);
            else Resume(wait.sleep);
        }
        StepTimed(gameTime, Time::Now());
        StepTimed(unscaledTime, Time::UnscaledNow());
        StepConditions();
        MainThreadQueue::RunAll();
    }
    static void StepAll(std::vector<SleepId>& sleeps) {
        for (SleepId sleep : std::exchange(sleeps, {})) Resume(sleep);
        MainThreadQueue::RunAll();
    }

    std::vector<Framed> nextFrame;
    std::vector<SleepId> endOfFrame, fixedStep;
    std::vector<Timed> gameTime, unscaledTime;
    std::vector<Condition> conditions;

private:
    static void Resume(SleepId sleep) {
        Coroutine::Resume(sleep);
        // Lets those who await the woken coroutine run on before the next sleeper wakes.
        MainThreadQueue::RunAll();
    }
    static void StepTimed(std::vector<Timed>& heap, double now) {
        while (!heap.empty() && heap.front().time <= now + TimeSlack) {
            std::pop_heap(heap.begin(), heap.end());
            // Copies the id and removes the entry before resuming, since the coroutine may push
            // its next wait into this very heap.
            const SleepId sleep = heap.back().sleep;
            heap.pop_back();
            Resume(sleep);
        }
    }
    void StepConditions() {
        for (const Condition& wait : std::exchange(conditions, {})) {
            // Has to come before the check is touched: if the coroutine no longer sleeps, its wait
            // may be gone.
            if (!Coroutine::IsAsleep(wait.sleep)) continue;
            // Stays true if the condition throws, so that the coroutine wakes and gets the error
            // from await_resume.
            bool isTrue = true;
            try {
                isTrue = wait.check->isTrue(wait.check);
            } catch (...) {
                // Asks again, because the condition itself may have ended the coroutine before it
                // threw.
                if (Coroutine::IsAsleep(wait.sleep)) wait.check->error = std::current_exception();
            }
            if (isTrue) Resume(wait.sleep);
            else conditions.push_back(wait);
        }
    }
    uint64_t count = 0;
};
static PerRun<FrameWaits> waits;

void MomentWait::Begin(void* wait, SleepId id) {
    const auto& self = *static_cast<MomentWait*>(wait);
    switch (self.kind) {
        case Kind::NextTurn: MainThreadQueue::AddForNextTurn(id); break;
        case Kind::EndOfFrame: waits->endOfFrame.push_back(id); break;
        case Kind::NextFixedStep: waits->fixedStep.push_back(id); break;
        case Kind::RealTime:
            // An infinite wait orders no wake-up; something else has to end it, such as a
            // cancelled token.
            if (self.seconds < INFINITY) MainThreadQueue::WakeAt(DelayClock::Now() + self.seconds, id);
            break;
        case Kind::GameTime:
        case Kind::UnscaledTime:
            if (self.seconds > TimeSlack) {         // a shorter wait would end in the step that it began in
                const bool isScaled = self.kind == Kind::GameTime;
                waits->AddTimed(isScaled ? waits->gameTime : waits->unscaledTime,
                    (isScaled ? Time::Now() : Time::UnscaledNow()) + self.seconds, id);
                break;
            }
            // Seconds(0), like a negative time, thus ends in the next frame.
            [[fallthrough]];
        case Kind::NextFrame: waits->nextFrame.push_back({id, Time::FrameCount()}); break;
    }
}

void CancellableWait::Begin(void* wait, SleepId id) {
    auto& self = *static_cast<CancellableWait*>(wait);
    // The base casts its void pointer straight to MomentWait, so it must be given exactly that
    // address.
    MomentWait::Begin(static_cast<MomentWait*>(&self), id);
    self.onCancel = self.token.OnCancel([id] { Coroutine::Wake(id); });
}

void ConditionCheck::Begin(void* wait, SleepId id) {
    waits->conditions.push_back({id, static_cast<ConditionCheck*>(wait)});
}

static FrameStep stepRoutines(FramePhase::Routines, 0, "routines", [] { waits->StepRoutines(); });
static FrameStep stepFixed(FramePhase::Triggers, 1000, "routines", [] { FrameWaits::StepAll(waits->fixedStep); });
static FrameStep stepEndOfFrame(FramePhase::EndOfFrame, 0, "routines", [] { FrameWaits::StepAll(waits->endOfFrame); });
