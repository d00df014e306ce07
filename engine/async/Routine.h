#pragma once
#include "engine/async/Wait.h"
#include <vector>

class RoutinePromise;

// What a component does over time: a member function that may wait.
//
//     Routine Hud::Greet() { co_await Seconds(0.3f); label->Show(); }
//
// Calling it runs it up to its first wait; keeping the Routine is only for stopping or awaiting it. It
// ends when its object is switched off or destroyed, and none starts on an object that is off. Local
// variables clean up in any case. A static function names its component as the first parameter.
class Routine {
public:
    using promise_type = RoutinePromise;
    Routine() = default;                        // none
    bool IsRunning() const;
    explicit operator bool() const { return IsRunning(); }
    void Stop() const;                          // one that stops itself ends at its next wait

    class Awaiter;
    Awaiter operator co_await() const&;         // waits for its end, whatever ends it
    void operator co_await() && = delete;  // first give the routine a name: Routine fade = Fade(); co_await fade;

private:
    friend class RoutinePromise;
    explicit Routine(Coroutine::Place place) : place(place) {}
    Coroutine::Place place;
};

// ---- below: what makes a function a routine

class RoutinePromise : public Coroutine {
public:
    template <class... Args>
    explicit RoutinePromise(const Args&... args)
        : Coroutine(
              std::coroutine_handle<RoutinePromise>::from_promise(*this), WorkedFor(args...), Ends::WithActivity) {}
    ~RoutinePromise() override;
    Routine get_return_object() { return Routine(TakePlace()); }
    struct Start {
        bool canStart;
        bool await_ready() const noexcept { return canStart; }
        void await_suspend(std::coroutine_handle<> self) const noexcept { self.destroy(); }
        void await_resume() const noexcept {}
    };
    Start initial_suspend() const { return {CanStart()}; }
    std::suspend_never final_suspend() const noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() noexcept;  // logged; the routine ends

private:
    friend class Routine;
    bool CanStart() const;
    template <class First, class... Rest> static Component* WorkedFor(const First& first, const Rest&... rest) {
        if constexpr (PointedComponent<First>::isKnown) return PointedComponent<First>::Of(first);
        else if constexpr (CoroutineLambda<First>) {
            static_assert(std::is_empty_v<First>,
                "a coroutine outlives what its lambda holds: hand it over as parameters instead");
            return WorkedFor(rest...);
        } else {
            static_assert(IsComponent<First>,
                "a routine is a member function of a component, or takes the component as its first parameter");
            return ComponentOf(first);
        }
    }
    std::vector<SleepId> waiters;
};

class Routine::Awaiter {
public:
    explicit Awaiter(Routine routine) : routine(routine) {}
    bool await_ready() const { return !routine.IsRunning(); }
    template <class Promise> void await_suspend(std::coroutine_handle<Promise> handle) {
        handle.promise().Sleep(&Begin, this);
    }
    void await_resume() const {}

private:
    static void Begin(void* wait, SleepId id);
    Routine routine;
};
inline Routine::Awaiter Routine::operator co_await() const& { return Awaiter(*this); }
