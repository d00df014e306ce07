/*
 * Checks the way between worker threads and the main one: results, errors and flow values of jobs,
 * tasks begun on a worker, the periodic timer and events whose handlers return tasks. Where a
 * worker takes part, the tests wait with PumpUntil or WaitUntilIdle, since one pump could come
 * before the job is done.
 */
#include "engine/async/DelayClock.h"
#include "engine/async/FlowLocal.h"
#include "engine/async/MainThread.h"
#include "engine/async/TaskEvent.h"
#include "engine/async/Worker.h"
#include "engine/base/Exceptions.h"
#include <atomic>
#include <doctest/doctest.h>

static FlowLocal<std::string> user;
static Task<std::string> Pack(std::string text) {
    user.Set("ann");
    auto packed =
        Worker::Run([text] { return (MainThread::IsCurrent() ? "main " : "worker ") + text + " for " + user.Get(); });
    std::string result = co_await packed;
    co_return result + (MainThread::IsCurrent() ? ", back on main" : ", lost");
}

TEST_CASE("a worker's result comes back to the main thread") {
    auto packed = Pack("level");
    auto failed = Worker::Run([] { throw IOException("disk full"); });
    CHECK(MainThread::PumpUntil([&] { return packed.IsCompleted() && failed.IsCompleted(); }));
    CHECK(packed.Result() == "worker level for ann, back on main");
    CHECK(failed.IsFailed());
}

// Begins on a worker. The answer is the value only if the body ends on the main thread, else 0, so
// one check covers both.
static Task<int> StartElsewhere(TaskSource<int> later) {
    auto number = later.Task();
    int value = co_await number;
    co_await Yield();
    co_return MainThread::IsCurrent() ? value : 0;
}

TEST_CASE("a task that starts on another thread goes on on the main one") {
    // Many rounds vary the timing: the value may arrive before, during or after the start of the
    // task that awaits it, in odd rounds from a worker as well.
    for (int round = 0; round < 100; round++) {
        TaskSource<int> later;
        TaskSource<Task<int>> started;
        Worker::Start([=] { started.TrySetResult(StartElsewhere(later)); });
        if (round % 2) Worker::Start([=] { later.TrySetResult(7); });
        else later.TrySetResult(7);
        // The outer task has to end before its Result, the inner task, can be asked.
        REQUIRE(MainThread::PumpUntil(
            [&] { return started.Task().IsCompleted() && started.Task().Result().IsCompleted(); }));
        CHECK(started.Task().Result().Result() == 7);
    }
}

TEST_CASE("a periodic timer ticks on a worker, by the clock") {
    DelayClock::Hold();
    std::atomic<int> ticks = 0, onMain = 0;
    {
        PeriodicTimer timer(10, [&] {
            ticks++;
            onMain += MainThread::IsCurrent();
        });
        // The order matters: the clock makes the call due, the pump hands the tick to a worker,
        // and the wait lets it finish before the count is read.
        const auto pass = [&](double seconds) {
            DelayClock::Advance(seconds);
            MainThread::Pump();
            Worker::WaitUntilIdle(10);
            return ticks.load();
        };
        CHECK(pass(9.9) == 0);
        CHECK(pass(0.2) == 1);
        // The clock stands at 20.05. The first tick came at 10.1, yet the second is due at 20, not
        // 20.1.
        CHECK(pass(9.95) == 2);
        CHECK(pass(1000) == 3);                 // the device slept
        CHECK(pass(1) == 3);
        timer.Stop();
        CHECK(pass(20) == 3);
    }
    CHECK(onMain == 0);
    DelayClock::Release();
}

static std::string trace;
namespace {
struct Account : std::enable_shared_from_this<Account> {
    Task<void> OnLogout(std::string name) {
        trace += "begin ";
        co_await Yield();
        trace += name + " ";
    }
    Task<void> OnLogoutFails(std::string) {
        co_await Yield();
        throw IOException("offline");
    }
};
}
// No coroutine, so it throws at the call itself; Raise has to turn that into a failed task.
static Task<void> RefuseAtOnce(std::string) { throw InvalidOperationException("no"); }

TEST_CASE("an event of tasks waits for all its handlers") {
    TaskEvent<std::string> logout;
    auto account = std::make_shared<Account>();
    logout.Add(account, &Account::OnLogout);
    // Takes the handlers of this moment: the failing one added next isn't called, so this raise
    // succeeds.
    auto raised = logout.Raise("bob");
    logout.Add(account, &Account::OnLogoutFails);
    account.reset();                            // who runs lives on until the end
    MainThread::Pump();
    CHECK(raised.IsSucceeded());
    CHECK(trace == "begin bob ");

    // Added by plain address, so nothing keeps it alive; it has to outlast the tasks, which end in
    // the pump below.
    Account other;
    logout.Add(&other, &Account::OnLogoutFails);
    logout.Add(&RefuseAtOnce);
    // Comes last and still has to run, after one handler that fails later and one that throws at
    // once. Their two errors make the AggregateException.
    logout.Add(&other, &Account::OnLogout);
    trace.clear();
    auto failing = logout.Raise("carl");
    MainThread::Pump();
    CHECK(trace == "begin carl ");
    CHECK_THROWS_AS(failing.Result(), AggregateException);
}
