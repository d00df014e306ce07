/*
 * Tests the order of readers and writers, cancellation while waiting, nested calls, shutdown and
 * failures. The told operations write +name and -name into a story when they begin and end, and
 * wait in between until End names them, so a test can compare the exact order. End completes the
 * source first and then pumps the main thread, which lets the waiting operations go on.
 */
#include "sdk/util/ReaderWriterLockExecutor.h"

#include "engine/async/DelayClock.h"
#include "engine/async/MainThread.h"
#include "engine/async/Worker.h"
#include <doctest/doctest.h>
#include <map>

namespace {
// An operation that lasts until the test says so, and tells when it begins and ends.
struct Story {
    std::vector<std::string> lines;
    std::map<std::string, TaskSource<void>> ends;
};
// Cancellation doesn't stop it early: it waits for its end and then answers -1, or else the length
// of its name, as 6 for writer.
Task<int> Tell(Story* story, std::string name, CancellationToken token) {
    story->lines.push_back("+" + name);
    auto end = story->ends[name].Task();
    co_await end;
    story->lines.push_back("-" + name);
    co_return token.IsCancelled() ? -1 : int(name.size());
}
struct Executor {
    explicit Executor(bool detectReentrance = false) : executor("Library", detectReentrance) {}
    Task<int> Read(std::string name, CancellationToken token = {}) {
        return executor.ExecuteReadAsync(
            [story = &story, name](CancellationToken inner) { return Tell(story, name, inner); }, token);
    }
    Task<int> Write(std::string name, CancellationToken token = {}) {
        return executor.ExecuteWriteAsync(
            [story = &story, name](CancellationToken inner) { return Tell(story, name, inner); }, nullptr, token);
    }
    void End(const std::string& name) {
        story.ends[name].TrySetResult();
        // The end passes through several awaiting tasks before the next operation starts, which
        // may take more than one turn.
        for (int i = 0; i < 5; i++) MainThread::Pump();
    }
    // Empties the story as well, so each check sees what happened since the last one.
    std::vector<std::string> Lines() { return std::exchange(story.lines, {}); }
    // Declared before the executor and so destroyed after it; the operations hold a pointer to it.
    Story story;
    ReaderWriterLockExecutor executor;
};
using Lines = std::vector<std::string>;
}

TEST_CASE("a writer waits for the readers before it and keeps later ones out") {
    Executor library;
    auto a = library.Read("a"), b = library.Read("b");
    // It holds the write lock while it waits for a and b, so late queues behind it at that lock.
    auto writer = library.Write("writer");
    auto late = library.Read("late");
    CHECK(library.Lines() == Lines{"+a", "+b"});
    library.End("a");
    CHECK(library.Lines() == Lines{"-a"});
    library.End("b");
    CHECK(library.Lines() == Lines{"-b", "+writer"});
    library.End("writer");
    CHECK(library.Lines() == Lines{"-writer", "+late"});
    library.End("late");
    CHECK(writer.Result() == 6);
    CHECK(late.IsSucceeded());
}

TEST_CASE("who gives up waiting gives every lock back") {
    Executor library;
    CancellationSource impatience;
    auto reader = library.Read("reader");
    auto writer = library.Write("writer");
    auto second = library.Write("second", impatience.Token());
    auto third = library.Read("third", impatience.Token());
    // Both wait for the lock that writer holds. They give up without having begun, so the story
    // has no line of them.
    impatience.Cancel();
    library.End("reader");
    CHECK(second.IsCancelled());
    CHECK(third.IsCancelled());
    library.End("writer");
    auto last = library.Write("last");
    library.End("last");
    CHECK(last.IsSucceeded());
    CHECK(library.Lines() == Lines{"+reader", "-reader", "+writer", "-writer", "+last", "-last"});
}

static Task<int> CallNested(ReaderWriterLockExecutor* executor) {
    // The mark of being inside must outlast this wait, or the nested read would be let in.
    auto work = Worker::Run([] { return 1; });  // comes back from another thread
    co_await work;
    auto nested = executor->ExecuteReadAsync([](CancellationToken) { return Task<int>::FromResult(2); });
    co_return co_await nested;
}

TEST_CASE("a nested call is refused wherever the operation waited before") {
    Executor library(true);
    auto nested = library.executor.ExecuteWriteAsync([&](CancellationToken) { return CallNested(&library.executor); });
    // The worker finishes in its own time, so a fixed number of pumps wouldn't do.
    CHECK(MainThread::PumpUntil([&] { return nested.IsCompleted(); }));
    CHECK(TypeNameOfError(nested.Error()) == "ReentrantLockException");
    auto after = library.Read("after");         // outside it, calls are welcome again
    library.End("after");
    CHECK(after.IsSucceeded());
}

TEST_CASE("a shutdown refuses new work, cancels the running one and waits for its end") {
    Executor library;
    // Time stands still until Advance, so the limit of 1 second can't pass by itself.
    DelayClock::Hold();
    auto reader = library.Read("reader");
    auto shutdown = library.executor.ShutdownAsync(1);
    // Joins without a limit, so it still succeeds at the reader's end after the first wait has
    // timed out.
    auto joined = library.executor.ShutdownAsync();
    auto late = library.Read("late");
    MainThread::Pump();
    CHECK(Describe(late.Error()) ==
          "InvalidOperationException: Library is shutting down. All further tasks are rejected.");
    CHECK_FALSE(shutdown.IsCompleted());

    DelayClock::Advance(1.01);
    for (int i = 0; i < 5; i++) MainThread::Pump();
    CHECK(Describe(shutdown.Error()) == "TimeoutException: Library shutdown timed out. Pending operations: 1");
    library.End("reader");
    CHECK(reader.Result() == -1);               // it was told
    CHECK(joined.IsSucceeded());
    DelayClock::Release();
}

TEST_CASE("a failing operation passes its failure on and frees the way") {
    Executor library;
    int scopes = 0;
    auto failing = library.executor.ExecuteWriteAsync(
        [](CancellationToken) { return Task<int>::FromException(IOException("disk full")); },
        [&] {
            // Counts up when the scope is made, and the deleter counts down, so the 0 below shows
            // that the failure released it.
            scopes++;
            return std::shared_ptr<void>(&scopes, [](int* scopes) { (*scopes)--; });
        });
    MainThread::Pump();
    CHECK(Describe(failing.Error()) == "IOException: disk full");
    CHECK(scopes == 0);
    auto next = library.Write("next");
    // It began without another pump, so the failed writer had already given the lock back.
    CHECK(library.Lines() == Lines{"+next"});
    library.End("next");
}
