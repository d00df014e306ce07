/*
 * Runs jobs on up to eight threads and lets a timer hand its ticks to them. Worker::Start queues a
 * job together with the caller's flow values; a thread takes it out under the lock, runs it
 * without the lock and logs what it throws. The timer lives on the main-thread queue: each call
 * there starts a tick on a worker and orders the next call, until it finds the timer stopped.
 */
#include "engine/async/Worker.h"

#include "engine/async/DelayClock.h"
#include "engine/async/FlowLocal.h"
#include "engine/async/MainThreadQueue.h"
#include "engine/base/Log.h"
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace {
struct Job {
    Callback<void()> work;
    FlowValues* flow = nullptr;
};

// The threads start when there is work for them and end with the program, after the job in hand.
class Workers {
public:
    ~Workers() {
        {
            // Released before the joins, since the threads need the lock to wake and see isEnding.
            // Jobs still in the queue are dropped.
            std::lock_guard guard(lock);
            isEnding = true;
        }
        arrived.notify_all();
        for (std::thread& thread : threads) thread.join();
    }
    void Add(Job job) {
        std::lock_guard guard(lock);
        jobs.push_back(std::move(job));
        // Compares with the number of jobs because a notified thread counts as idle until it
        // wakes: with one idle thread and one job not yet taken, a second job makes 2 > 1 and gets
        // a new thread.
        if (int(jobs.size()) > idle && threads.size() < MaxThreads) threads.emplace_back([this] { Work(); });
        else arrived.notify_one();
    }
    bool WaitUntilIdle(double realSeconds) {
        std::unique_lock guard(lock);
        return finished.wait_for(
            guard, std::chrono::duration<double>(realSeconds), [&] { return jobs.empty() && !busy; });
    }

private:
    static constexpr size_t MaxThreads = 8;     // some only wait for the outside world

    void Work() {
        std::unique_lock guard(lock);
        while (true) {
            idle++;
            arrived.wait(guard, [&] { return isEnding || !jobs.empty(); });
            idle--;
            if (isEnding) return;
            Job job = std::move(jobs.front());
            jobs.pop_front();
            // Counted before the lock is released, or WaitUntilIdle could see an empty queue while
            // this job runs.
            busy++;
            guard.unlock();
            {
                FlowScope scope(job.flow);
                try {
                    job.work();
                } catch (...) {
                    LogCaughtException(nullptr, "worker");
                }
                // Destroys what the job captured without holding the lock, so a destructor may
                // start another job, and before the job stops counting as busy.
                job.work = nullptr;
            }
            guard.lock();
            busy--;
            if (jobs.empty() && !busy) finished.notify_all();
        }
    }

    std::mutex lock;
    std::condition_variable arrived, finished;
    std::deque<Job> jobs;
    std::vector<std::thread> threads;
    int idle = 0, busy = 0;
    bool isEnding = false;
};
}
static Workers& TheWorkers() {
    static Workers workers;
    return workers;
}

void Worker::Start(Callback<void()> job) { TheWorkers().Add({std::move(job), Flow::Keep()}); }
bool Worker::WaitUntilIdle(double realSeconds) { return TheWorkers().WaitUntilIdle(realSeconds); }

struct PeriodicTimer::Timer {
    double seconds = 0;
    Callback<void()> tick;
    std::atomic<bool> isStopped = false, isBusy = false;

    static void Next(std::shared_ptr<Timer> timer, double time) {
        MainThreadQueue::CallAt(time, [timer, time] {
            if (timer->isStopped) return;
            // If the last tick is still running, this one is skipped and not queued.
            if (!timer->isBusy.exchange(true))
                Worker::Start([timer] {
                    // Clears the flag even if tick throws; otherwise the timer would never tick
                    // again.
                    struct Free {
                        Timer& timer;
                        ~Free() { timer.isBusy = false; }
                    } free{*timer};
                    if (!timer->isStopped) timer->tick();
                });
            // A long sleep of the device isn't made up for.
            const double next = time + timer->seconds, now = DelayClock::Now();
            // Counts from the due time, so lateness doesn't add up. With a period of 10, a call
            // due at 30 that comes at 1020 is followed by one at 1030.
            Next(timer, next > now ? next : now + timer->seconds);
        });
    }
};

PeriodicTimer::PeriodicTimer(double seconds, Callback<void()> tick) : timer(std::make_shared<Timer>()) {
    // Keeps the next call in the future even for a period of 0 or less.
    timer->seconds = std::max(seconds, 0.001);
    timer->tick = std::move(tick);
    Timer::Next(timer, DelayClock::Now() + timer->seconds);
}
void PeriodicTimer::Stop() {
    if (timer) timer->isStopped = true;
    timer = nullptr;
}
