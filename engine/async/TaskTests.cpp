/*
 * Checks when tasks run on, how results, errors and cancellations reach whoever awaits them, and
 * how long things live meanwhile. The coroutines append words to one string, trace, and Taken
 * hands it over and empties it, so a check sees just what came since the last one. What waits is
 * driven on by hand with MainThread::Pump, so the number of pumps is part of what is tested. The
 * string outlives a test case, and words left in it would turn up in the next.
 */
#include "engine/async/DelayClock.h"
#include "engine/async/FlowLocal.h"
#include "engine/async/MainThread.h"
#include "engine/async/Task.h"
#include "engine/base/Exceptions.h"
#include "engine/base/LogWatch.h"
#include "engine/base/PerRun.h"
#include <doctest/doctest.h>
#include <thread>

static std::string trace;
static std::string Taken() { return std::exchange(trace, ""); }

namespace {
// Tells when it goes.
struct CleanUp {
    explicit CleanUp(std::string name) : name(std::move(name)) {}
    // Empties the other's name, so that of an object moved about only the last holder reports its
    // end; a plain move wouldn't promise an empty string.
    CleanUp(CleanUp&& other) noexcept : name(std::exchange(other.name, "")) {}
    ~CleanUp() {
        if (!name.empty()) trace += "~" + name + " ";
    }
    std::string name;
};
}

static Task<int> Doubled(Task<int> number) {
    trace += "asked ";
    co_return co_await number * 2;
}

TEST_CASE("a task starts at the call, and many can await it") {
    TaskSource<int> source;
    auto first = Doubled(source.Task()), second = Doubled(source.Task());
    CHECK(Taken() == "asked asked ");
    CHECK(source.TrySetResult(21));
    CHECK_FALSE(source.TrySetResult(1));
    CHECK(Taken() == "");                       // nobody runs on inside the call that ended it
    CHECK_FALSE(first.IsCompleted());
    MainThread::Pump();
    CHECK(first.Result() == 42);
    CHECK(second.Result() == 42);
    CHECK(first == first);
    CHECK_FALSE(first == second);
}

// Fails before its first wait or after it. Either way the error ends up in the task instead of at
// the caller, and unwinding lets cleanUp write once, however many await the task.
static Task<void> Fail(bool later) {
    CleanUp cleanUp("fail");
    if (later) co_await Yield();
    throw IOException("disk full");
}
static Task<void> Cancelled() {
    co_await Yield();
    throw OperationCanceledException("enough");
}
static Task<std::string> Caught(Task<void> task) {
    try {
        co_await task;
    } catch (const Exception& error) {
        co_return std::string(error.TypeName()) + ": " + error.what();
    }
    co_return "nothing";
}

TEST_CASE("an error reaches everybody who awaits the task") {
    for (bool later : {false, true}) {
        auto failing = Fail(later);
        // In the first round the task has already failed when it is awaited, in the second it is
        // still running.
        auto first = Caught(failing), second = Caught(failing);
        MainThread::Pump();
        MainThread::Pump();
        CHECK(failing.IsFailed());
        CHECK(first.Result() == "IOException: disk full");
        CHECK(second.Result() == "IOException: disk full");
        CHECK_THROWS_AS(failing.Result(), IOException);
        CHECK(Taken() == "~fail ");
    }
    auto cancelled = Cancelled();
    CHECK_THROWS_AS(cancelled.Result(), InvalidOperationException);     // still running
    MainThread::Pump();
    CHECK(cancelled.IsCancelled());
}

// Only the innermost call yields; the others await the one below and add 1. The test pumps once,
// so a single turn has to carry the end through all 2000 levels.
static Task<int> Depth(int left) {
    if (!left) {
        co_await Yield();
        co_return 0;
    }
    auto deeper = Depth(left - 1);
    int depth = co_await deeper;
    co_return depth + 1;
}
// Awaits tasks that have already ended, so the loop has to finish within the call: the test reads
// the sum without a pump.
static Task<int> Sum(int count) {
    int sum = 0;
    for (int i = 0; i < count; i++) {
        auto one = Task<int>::FromResult(1);
        sum += co_await one;
    }
    co_return sum;
}

TEST_CASE("a long chain of awaits costs neither turns nor stack") {
    auto deep = Depth(2000);
    MainThread::Pump();
    CHECK(deep.Result() == 2000);
    CHECK(Sum(1'000'000).Result() == 1'000'000);
}

TEST_CASE("waiting for all really waits for all, and passes on what went wrong") {
    TaskSource<int> a, b;
    TaskSource<void> c;
    auto all = WhenAll(a.Task(), b.Task(), c.Task());
    // doctest runs the test case anew for each subcase, so the sources are fresh every time.
    a.TrySetException(IOException("a"));
    b.TrySetResult(2);
    MainThread::Pump();
    CHECK_FALSE(all.IsCompleted());
    SUBCASE("one error as it is") {
        c.TrySetResult();
        MainThread::Pump();
        // A single error is passed on itself, not wrapped in an AggregateException.
        CHECK(all.Error() == a.Task().Error());
    }
    SUBCASE("several errors together") {
        c.TrySetException(FormatException("c"));
        MainThread::Pump();
        try {
            all.Result();
        } catch (const AggregateException& error) {
            CHECK(error.Errors().size() == 2);
        }
        CHECK(all.IsFailed());
    }
    SUBCASE("an error before a cancellation") {
        c.TrySetCancelled();
        MainThread::Pump();
        CHECK(all.IsFailed());
    }
}

TEST_CASE("waiting for the first tells which one it was") {
    // From here the test moves the clock: 4.9 s leave the delay of 5 s open, and 0.2 s more end
    // it.
    DelayClock::Hold();
    TaskSource<int> answer;
    CancellationSource enough;
    auto late = Delay(5, enough.Token());
    auto first = WhenAny(answer.Task(), late);
    DelayClock::Advance(4.9);
    MainThread::Pump();
    CHECK_FALSE(first.IsCompleted());
    SUBCASE("the answer") {
        // A failure is an end too: the result is the task's index, 0, and the error isn't thrown
        // on.
        answer.TrySetException(TimeoutException());
        MainThread::Pump();
        CHECK(first.Result() == 0);
        enough.Cancel();
        MainThread::Pump();
        CHECK(late.IsCancelled());
    }
    SUBCASE("the end of the time") {
        DelayClock::Advance(0.2);
        MainThread::Pump();
        CHECK(first.Result() == 1);
    }
    DelayClock::Release();
}

// Writes before each yield, so with 3 turns the words come at the call and in two pumps, and the
// third pump only ends it.
static Task<void> Note(std::string name, int turns) {
    for (int i = 0; i < turns; i++) {
        trace += name + " ";
        co_await Yield();
    }
}

TEST_CASE("the queue empties in one turn, while a yield waits for the next") {
    auto a = Note("a", 3), b = Note("b", 2);
    CHECK(Taken() == "a b ");
    MainThread::Post([] {
        trace += "post ";
        MainThread::Post([] { trace += "posted-by-post "; });
        throw IOException("logged, and the rest runs");
    });
    MainThread::Pump();
    CHECK(Taken() == "post a b posted-by-post ");
    MainThread::Pump();
    CHECK(Taken() == "a ");
    MainThread::Pump();
    CHECK(a.IsSucceeded());
}

TEST_CASE("a forgotten task goes on, and its failure is logged") {
    const LogWatch log;
    Fail(true).Forget("saving");
    Cancelled().Forget();
    MainThread::Pump();
    CHECK(log.lines == "saving: IOException: disk full\n");
    // Drops the "~fail " that Fail wrote, or the next test would find it in its trace.
    Taken();
}

static FlowLocal<int> depth;
// Each level adds 1 to the value it inherits and reads it again after its waits. Deeper(2) writes
// 3, 2, 1 from the innermost call outwards: what a callee sets doesn't reach its caller.
static Task<void> Deeper(int levels) {
    depth.Set(depth.Get() + 1);
    if (levels) {
        auto next = Deeper(levels - 1);
        co_await next;
    }
    co_await Yield();
    trace += std::to_string(depth.Get()) + " ";
}

TEST_CASE("a flow's value follows its task and stays unseen outside") {
    auto a = Deeper(2), b = Deeper(0);
    CHECK(depth.Get() == 0);
    for (int i = 0; i < 4; i++) MainThread::Pump();
    CHECK(a.IsSucceeded());
    CHECK(Taken() == "3 1 2 1 ");
    CHECK(depth.Get() == 0);
}

namespace {
struct SharedService : std::enable_shared_from_this<SharedService> {
    Task<std::string> NameAfter(Task<void> gate) {
        co_await gate;
        co_return name.name;
    }
    CleanUp name{"service"};
};
}

TEST_CASE("a shared service lives as long as its tasks, and no longer") {
    Taken();
    TaskSource<void> gate;
    // The temporary pointer goes at the end of this statement; from then on the running task alone
    // keeps the service alive.
    auto name = std::make_shared<SharedService>()->NameAfter(gate.Task());
    MainThread::Pump();
    CHECK(Taken() == "");
    gate.TrySetResult();
    MainThread::Pump();
    CHECK(name.Result() == "service");
    // The end of the body lets the service go, even while name still holds the task and its
    // result.
    CHECK(Taken() == "~service ");
}

TEST_CASE("a task that another thread ends goes with the run") {
    Taken();
    // After join the thread's writes to trace are visible here, and no two threads use the string
    // at once.
    std::thread([] { TaskSource<CleanUp>().TrySetResult("value"); }).join();
    BeginNewRun();
    CHECK(Taken() == "~value ");
}
