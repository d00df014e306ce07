/*
 * Checks the service table through its public templates: replacing and removing, waiting
 * callbacks, the end of a run, and lookups from a second thread. Each case begins a new run before
 * it relies on the table being empty, because the table is shared by the whole process.
 */
#include "sdk/DravikServices.h"

#include "engine/base/Exceptions.h"
#include "engine/base/PerRun.h"
#include <atomic>
#include <doctest/doctest.h>
#include <thread>

namespace {
struct IGreeter {
    virtual ~IGreeter() = default;
    virtual int Greet() = 0;
};
struct Greeter : IGreeter {
    explicit Greeter(int number) : number(number) {}
    int Greet() override { return number; }
    int number;
};
}

TEST_CASE("a service is found by its interface until it is removed") {
    BeginNewRun();
    CHECK_FALSE(DravikServices::IsRegistered<IGreeter>());
    CHECK_FALSE(DravikServices::TryGet<IGreeter>());
    CHECK_THROWS_AS(DravikServices::Get<IGreeter>(), InvalidOperationException);

    DravikServices::Add<IGreeter>(std::make_shared<Greeter>(1));
    DravikServices::Add<IGreeter>(std::make_shared<Greeter>(2));        // a later one takes its place
    CHECK(DravikServices::Get<IGreeter>()->Greet() == 2);

    CHECK(DravikServices::Remove<IGreeter>());
    CHECK_FALSE(DravikServices::Remove<IGreeter>());
    CHECK_FALSE(DravikServices::IsRegistered<IGreeter>());
}

TEST_CASE("who waits for a service is called once, at its next registration") {
    BeginNewRun();
    int calls = 0, last = 0;
    auto count = [&](const std::shared_ptr<IGreeter>& greeter) {
        calls++;
        last = greeter->Greet();
    };
    // The broken callback registers first, so the count below also proves that its exception does
    // not keep the next one from running.
    DravikServices::WhenServiceRegistered<IGreeter>(
        [](const std::shared_ptr<IGreeter>&) { throw Exception("broken"); });
    DravikServices::WhenServiceRegistered<IGreeter>(count);
    CHECK(calls == 0);
    DravikServices::Add<IGreeter>(std::make_shared<Greeter>(1));
    DravikServices::Add<IGreeter>(std::make_shared<Greeter>(2));
    // The second Add finds nobody waiting, so the count stays at 1 and the greeter seen is the
    // first.
    CHECK(calls == 1);
    CHECK(last == 1);

    DravikServices::WhenServiceRegistered<IGreeter>(count);             // already there
    CHECK(calls == 2);
    CHECK(last == 2);
}

TEST_CASE("services end with the run of the game") {
    BeginNewRun();
    DravikServices::Add<IGreeter>(std::make_shared<Greeter>(1));
    BeginNewRun();
    CHECK_FALSE(DravikServices::IsRegistered<IGreeter>());
}

// As an ad network does, in the instant in which the player quits.
TEST_CASE("another thread may look services up while the run ends") {
    // Declared before the thread, so the flag outlives it.
    std::atomic<bool> isOver = false;
    std::jthread network([&] {
        while (!isOver)
            if (const auto greeter = DravikServices::TryGet<IGreeter>()) greeter->Greet();
    });
    // Many short runs give the lookups a chance to fall into the moment in which the table is
    // emptied. The other thread may still hold a greeter then; its shared pointer keeps that one
    // alive.
    for (int run = 0; run < 10000; run++) {
        DravikServices::Add<IGreeter>(std::make_shared<Greeter>(run));
        BeginNewRun();
        if (DravikServices::IsRegistered<IGreeter>()) FAIL("a service has outlived its run");
    }
    // Must come before the jthread is destroyed, for its destructor joins and the loop ends on
    // nothing but this flag.
    isOver = true;
}
