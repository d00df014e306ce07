/*
 * Checks cancellation and the lock built on it: which callbacks run and how often, how linked and
 * timed sources behave, what removal promises across threads, and in what order tasks get their
 * turn. Most cases collect a short text or flags on one thread; the removal case races a second
 * one.
 */
#include "engine/async/AsyncLock.h"
#include "engine/async/Cancellation.h"
#include "engine/async/DelayClock.h"
#include "engine/async/MainThread.h"
#include "engine/async/Task.h"
#include "engine/base/Exceptions.h"
#include <doctest/doctest.h>
#include <thread>

TEST_CASE("a cancelled token tells its callbacks once") {
    CHECK_FALSE(CancellationToken().CanBeCancelled());
    CancellationSource source;
    CancellationToken token = source.Token();
    CHECK(token.CanBeCancelled());
    std::string calls;
    auto a = token.OnCancel([&] { calls += "a"; });
    auto dropped = token.OnCancel([&] { calls += "dropped"; });
    dropped.Remove();
    CancellationCallback b, c;
    b = token.OnCancel([&] {
        calls += "b";
        c.Remove();                             // one callback may take away another, or itself
        b.Remove();
        source.Cancel();
    });
    c = token.OnCancel([&] { calls += "c"; });
    token.ThrowIfCancelled();
    source.Cancel();
    source.Cancel();
    // "dropped" went before the cancelling, and b took c away before its turn. The Cancel inside b
    // and the second one outside add nothing.
    CHECK(calls == "ab");
    auto late = token.OnCancel([&] { calls += "late"; });
    CHECK(calls == "ablate");
    CHECK_THROWS_AS(token.ThrowIfCancelled(), OperationCanceledException);
}

TEST_CASE("a linked source is cancelled with any of its tokens, and alone") {
    CancellationSource quit, timeout;
    // The empty token can't be cancelled and adds no parent.
    CancellationSource call({quit.Token(), timeout.Token(), CancellationToken()});
    CancellationSource other({quit.Token()});
    // Cancelling goes from a token to the sources linked to it, not back up.
    call.Cancel();
    CHECK_FALSE(quit.IsCancelled());
    timeout.Cancel();
    CHECK_FALSE(other.IsCancelled());
    quit.Cancel();
    CHECK(other.IsCancelled());
    // Linking to a token that is already cancelled cancels the new source in its constructor.
    CHECK(CancellationSource({quit.Token()}).IsCancelled());
}

TEST_CASE("a source can be cancelled by the clock") {
    DelayClock::Hold();
    CancellationSource source(2.0);
    // The clock is moved by hand: 1.9 falls short of the 2.0 seconds, 2.1 passes them. The timed
    // call needs a Pump to run.
    DelayClock::Advance(1.9);
    MainThread::Pump();
    CHECK_FALSE(source.IsCancelled());
    DelayClock::Advance(0.2);
    MainThread::Pump();
    CHECK(source.IsCancelled());
    DelayClock::Release();
}

TEST_CASE("a callback that was removed neither runs nor is still running") {
    // Many rounds, because the threads may meet differently each time: Remove can come before,
    // during or after the callback. In each case the value must be free to go once Remove returns.
    for (int round = 0; round < 200; round++) {
        CancellationSource source;
        auto value = std::make_unique<int>(0);
        auto call = source.Token().OnCancel([&] { ++*value; });
        std::thread other([&] { source.Cancel(); });
        call.Remove();
        value.reset();                          // safe from here on
        other.join();
    }
}

static Task<void> Enter(AsyncLock& lock, std::string& trace, std::string name, CancellationToken token) {
    AsyncLock::Turn turn = co_await lock.Enter(token);
    trace += "+" + name;
    // Gives up the thread while holding the turn, so that the others have to queue.
    co_await Yield();
    trace += "-" + name;
}

TEST_CASE("a lock lets in one task at a time, in order of arrival, and who gave up is skipped") {
    AsyncLock lock;
    std::string trace;
    CancellationSource enough;
    // Each task runs at once up to its first sleep: a gets in, and b, c and d line up in that
    // order.
    auto a = Enter(lock, trace, "a", {}), b = Enter(lock, trace, "b", enough.Token()),
         c = Enter(lock, trace, "c", enough.Token()), d = Enter(lock, trace, "d", {});
    CHECK(trace == "+a");
    MainThread::Pump();
    CHECK(trace == "+a-a+b");
    enough.Cancel();
    for (int i = 0; i < 3; i++) MainThread::Pump();
    // c wakes without a turn and leaves the line, so the end of b lets in d.
    CHECK(trace == "+a-a+b-b+d-d");
    CHECK(b.IsSucceeded());                     // it was inside already
    CHECK(c.IsCancelled());
    CHECK_FALSE(lock.IsTaken());
    auto late = Enter(lock, trace, "late", enough.Token());
    // The lock is free, yet a cancelled token is refused without waiting for a Pump.
    CHECK(late.IsCancelled());
}
