/*
 * Runs work and resumes sleeping coroutines on one thread, in turns. Other threads leave their
 * items in a locked list, delays wait in a heap and next-turn sleeps in a list of their own. Pump
 * moves what is due into the ready queue, and RunAll takes in the arrivals and runs items until
 * nothing is left. The clock at the end, real or held by hand, decides which delays are due.
 */
#include "engine/async/MainThread.h"

#include "engine/async/DelayClock.h"
#include "engine/async/FlowLocal.h"
#include "engine/async/MainThreadQueue.h"
#include "engine/base/Log.h"
#include "engine/scene/FrameSteps.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <ctime>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

namespace {
struct Item {                                   // one of the two
    SleepId sleep;
    Callback<void()> work;
};
struct Delay {
    double time = 0;
    uint64_t order = 0;                         // of two at the same time the older one comes first
    Item item;
    // The standard heap keeps its greatest on top, so the later delay counts as the smaller: one
    // at 5 s is less than one at 2 s.
    bool operator<(const Delay& other) const {  // for a heap with the soonest on top
        return time != other.time ? time > other.time : order > other.order;
    }
};
struct Queue {
    std::deque<Item> ready;                     // main thread only, like the next three
    std::vector<SleepId> nextTurn;
    std::vector<Delay> delays;
    uint64_t delayCount = 0;

    std::mutex lock;                            // of what other threads have posted
    std::condition_variable arrived;
    std::vector<Item> fromOtherThreads;
    std::atomic<bool> hasArrivals = false;
};
}
// Taken while static variables are set up, so the thread that does this counts as the main one.
static const std::thread::id mainThread = std::this_thread::get_id();
static Queue& TheQueue() {
    static Queue& queue = *new Queue;           // never destroyed: other threads may post until the very end
    return queue;
}

static void Add(Item item) {
    Queue& queue = TheQueue();
    if (MainThread::IsCurrent()) {
        queue.ready.push_back(std::move(item));
        return;
    }
    std::lock_guard guard(queue.lock);
    queue.fromOtherThreads.push_back(std::move(item));
    // Set under the lock together with the list, so RunAll can skip the lock while nothing has
    // arrived.
    queue.hasArrivals.store(true, std::memory_order_release);
    queue.arrived.notify_one();
}

static void AddDelay(double time, Item item) {
    Queue& queue = TheQueue();
    queue.delays.push_back({time, queue.delayCount++, std::move(item)});
    std::push_heap(queue.delays.begin(), queue.delays.end());
}

static void RunItem(const Item& item) {
    if (!item.work) {
        Coroutine::Resume(item.sleep);
        return;
    }
    // Values that the work sets end with this scope and don't reach the next item.
    FlowScope detached;
    try {
        item.work();
    } catch (...) {
        LogCaughtException(nullptr, "work posted to the main thread");
    }
}

bool MainThread::IsCurrent() { return std::this_thread::get_id() == mainThread; }
void MainThread::Post(Callback<void()> work) {
    if (work) Add({{}, std::move(work)});
}
void MainThreadQueue::Add(SleepId sleep) { ::Add({sleep, nullptr}); }
void MainThreadQueue::AddForNextTurn(SleepId sleep) { TheQueue().nextTurn.push_back(sleep); }
void MainThreadQueue::WakeAt(double time, SleepId sleep) { AddDelay(time, {sleep, nullptr}); }
void MainThreadQueue::CallAt(double time, Callback<void()> call) {
    // The heap belongs to the main thread, so other threads send the call through the queue. The
    // time is absolute, so the detour adds nothing to it.
    if (MainThread::IsCurrent()) AddDelay(time, {{}, std::move(call)});
    else MainThread::Post([time, call = std::move(call)] { AddDelay(time, {{}, call}); });
}

void MainThreadQueue::RunAll() {
    Queue& queue = TheQueue();
    while (true) {
        if (queue.hasArrivals.load(std::memory_order_acquire)) {
            std::lock_guard guard(queue.lock);
            for (Item& item : queue.fromOtherThreads) queue.ready.push_back(std::move(item));
            queue.fromOtherThreads.clear();
            queue.hasArrivals.store(false, std::memory_order_relaxed);
        }
        if (queue.ready.empty()) return;
        // Taken out before it runs, since the work may add items or clear the queue.
        Item item = std::move(queue.ready.front());
        queue.ready.pop_front();
        RunItem(item);
    }
}

bool MainThreadQueue::IsEmpty() { return TheQueue().ready.empty() && !TheQueue().hasArrivals; }

void MainThreadQueue::Clear() {
    Queue& queue = TheQueue();
    // Outlives the guard, so that no destructor of posted work runs under the lock.
    std::vector<Item> arrivals;
    {
        std::lock_guard guard(queue.lock);
        arrivals.swap(queue.fromOtherThreads);
        queue.hasArrivals = false;
    }
    const auto ready = std::exchange(queue.ready, {});      // what they hold may post once more as it goes
    const auto delays = std::exchange(queue.delays, {});
    queue.nextTurn.clear();
}

void MainThread::Pump() {
    Queue& queue = TheQueue();
    // A sleep that asks for the next turn while this one runs lands in the emptied list and waits
    // for the next Pump.
    for (SleepId sleep : std::exchange(queue.nextTurn, {})) queue.ready.push_back({sleep, nullptr});
    const double now = DelayClock::Now();
    // A delay that this turn's work adds isn't looked at before the next Pump, even if its time
    // has passed.
    while (!queue.delays.empty() && queue.delays.front().time <= now) {
        std::pop_heap(queue.delays.begin(), queue.delays.end());
        queue.ready.push_back(std::move(queue.delays.back().item));
        queue.delays.pop_back();
    }
    MainThreadQueue::RunAll();
}

bool MainThread::PumpUntil(Callback<bool()> condition, double realSeconds) {
    Queue& queue = TheQueue();
    const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double>(realSeconds);
    while (true) {
        Pump();
        if (condition()) return true;
        if (std::chrono::steady_clock::now() >= end) return false;
        std::unique_lock guard(queue.lock);     // a millisecond, so that delays are not missed
        // With a sleep due in the next turn there is no pause, just another round.
        if (queue.nextTurn.empty())
            queue.arrived.wait_for(
                guard, std::chrono::milliseconds(1), [&] { return !queue.fromOtherThreads.empty(); });
    }
}

static FrameStep pumpMainThread(FramePhase::MainThreadQueue, 0, "main-thread queue", &MainThread::Pump);

static std::atomic<double> heldTime = 0;
static std::atomic<bool> isHeld = false;
int64_t DelayClock::RealTicks() {
    timespec now{};
    clock_gettime(CLOCK_BOOTTIME, &now);
    // 2 s and 500 ns give 20'000'005.
    return int64_t(now.tv_sec) * 10'000'000 + now.tv_nsec / 100;
}
static double RealTime() { return double(DelayClock::RealTicks()) / 1e7; }
static double offset = 0;                       // so that the clock doesn't jump when it is released

double DelayClock::Now() { return isHeld ? heldTime.load() : RealTime() + offset; }
void DelayClock::Hold() {
    // While the clock is already held, Now gives the held time, so a second Hold changes nothing.
    heldTime = Now();
    isHeld = true;
}
void DelayClock::Advance(double seconds) { heldTime = heldTime + seconds; }
void DelayClock::Release() {
    // Held at 7 while real time is 100, the offset becomes -93 and the clock goes on from 7.
    offset = heldTime - RealTime();
    isHeld = false;
}
bool DelayClock::IsHeld() { return isHeld; }
