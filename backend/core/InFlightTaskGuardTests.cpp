#include "backend/core/InFlightTaskGuard.h"

#include "engine/async/MainThread.h"
#include "engine/base/Exceptions.h"
#include <doctest/doctest.h>

using namespace Nakama;

TEST_CASE("one run serves all who ask while it lasts, each scope for itself") {
    InFlightTaskGuard guard;
    std::vector<TaskSource<void>> runs;
    const InFlightTaskGuard::Factory work = [&] {
        runs.emplace_back();
        return runs.back().Task();
    };
    const auto pump = [] {
        for (int i = 0; i < 4; i++) MainThread::Pump();
    };

    const Task<void> first = guard.RunOrJoin("ann", work);
    CHECK(runs.empty());                        // never inside the call
    pump();
    CHECK(guard.RunOrJoin("ann", work) == first);
    CHECK_FALSE(guard.RunOrJoin("Ann", work) == first);
    pump();
    CHECK(runs.size() == 2);

    CancellationSource session;                 // the run takes the first lifetime that can end
    CHECK(guard.RunOrJoin("ann", session.Token(), work) == first);
    session.Cancel();
    const Task<void> second = guard.RunOrJoin("ann", work);
    CHECK_FALSE(second == first);
    pump();
    runs[0].TrySetCancelled();
    runs[2].TrySetException(IOException("full"));
    pump();
    CHECK(first.IsCancelled());
    CHECK(Describe(second.Error()) == "IOException: full");
    CHECK_FALSE(guard.RunOrJoin("ann", work) == second);        // anew after the end

    const Task<void> unscoped = guard.RunOrJoin(work);
    guard.Reset();
    CHECK_FALSE(guard.RunOrJoin(work) == unscoped);
    CHECK_THROWS_WITH(guard.RunOrJoin("", nullptr).Forget(), "A non-empty scope is required.");
    const Task<void> broken = guard.RunOrJoin("bob", []() -> Task<void> { throw IOException("at once"); });
    pump();
    CHECK(broken.IsFailed());
}
