#pragma once
#include "engine/async/Task.h"
#include "engine/base/Callback.h"
#include <memory>

// Threads beside the main one, for hashing, packing and writing. A job gets texts, bytes and files and
// never touches the records of the game; awaiting its task goes on on the main thread.
class Worker {
public:
    template <class F, class R = std::invoke_result_t<F&>> static Task<R> Run(F job) {
        TaskSource<R> source;
        Start([source, job = std::move(job)]() mutable {
            try {
                if constexpr (std::is_void_v<R>) {
                    job();
                    source.TrySetResult();
                } else source.TrySetResult(job());
            } catch (...) {
                source.TrySetException(std::current_exception());
            }
        });
        return source.Task();
    }
    static void Start(Callback<void()> job);    // what leaves it is logged
    static bool WaitUntilIdle(double realSeconds);          // scripted runs do so in each frame, to stay repeatable
};

// Calls a function again and again on a worker thread, by the DelayClock, from the first period's end on.
// It never overlaps itself. Dropping the timer ends it, but lets a call that is under way come to its end.
class PeriodicTimer {
public:
    PeriodicTimer() = default;                  // none
    PeriodicTimer(double seconds, Callback<void()> tick);
    PeriodicTimer(PeriodicTimer&&) noexcept = default;
    PeriodicTimer& operator=(PeriodicTimer&& other) noexcept {
        Stop();
        timer = std::move(other.timer);
        return *this;
    }
    ~PeriodicTimer() { Stop(); }
    void Stop();

private:
    struct Timer;
    std::shared_ptr<Timer> timer;
};
