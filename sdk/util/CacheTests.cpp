#include "engine/async/MainThread.h"
#include "engine/scene/Run.h"
#include "sdk/util/CancellationConsentRequest.h"
#include "sdk/util/LruCache.h"
#include <doctest/doctest.h>

TEST_CASE("a full cache forgets what nobody asked for longest") {
    LruCache<std::string, int> cache(2);
    int value = 0;
    cache.Set("a", 1);
    cache.Set("b", 2);
    CHECK(cache.TryGet("a", value));
    cache.Set("c", 3);
    CHECK_FALSE(cache.TryGet("b", value));
    CHECK((cache.TryGet("a", value) && value == 1));
    cache.Set("a", 4);
    CHECK((cache.TryGet("a", value) && value == 4));
    CHECK(cache.Count() == 2);
    CHECK(cache.Evict("a"));
    CHECK_FALSE(cache.Evict("a"));
    using Cache = LruCache<std::string, int>;
    CHECK_THROWS_AS(Cache(0), ArgumentException);
    CHECK_THROWS_AS(Cache(1, TimeSpan()), ArgumentException);
}

TEST_CASE("a cached value lives only for its time, counted from when it was set") {
    Run run({.firstScene = "", .isHeadless = true});
    LruCache<std::string, int> cache(2, TimeSpan::FromMinutes(1));
    int value = 0;
    cache.Set("a", 1);
    run.Frame(40);
    cache.Set("b", 2);
    run.Frame(21);
    CHECK_FALSE(cache.TryGet("a", value));
    CHECK(cache.Count() == 1);
    CHECK(cache.TryGet("b", value));
}

namespace {
// A shared request that goes on until it is cancelled.
struct Request {
    explicit Request(CancellationPolicy policy)
        : shared(
              [this](CancellationToken token) {
                  inner = token;
                  return end.Task();
              },
              policy) {}
    CancellationToken inner;
    TaskSource<int> end;
    CancellationConsentRequest<int> shared;
};
}

TEST_CASE("a shared request is cancelled when its callers agree as its policy wants") {
    CancellationSource first, second;
    SUBCASE("all of them") {
        Request request(CancellationPolicy::CancelWhenAll);
        CHECK(request.shared.TryRegisterCaller(first.Token()));
        CHECK(request.shared.TryRegisterCaller(second.Token()));
        first.Cancel();
        CHECK_FALSE(request.inner.IsCancelled());
        second.Cancel();
        CHECK(request.inner.IsCancelled());
        CHECK_FALSE(request.shared.TryRegisterCaller(CancellationToken()));     // too late
    }
    SUBCASE("one who can't give up keeps it going") {
        Request request(CancellationPolicy::CancelWhenAll);
        request.shared.TryRegisterCaller(first.Token());
        request.shared.TryRegisterCaller(CancellationToken());
        first.Cancel();
        CHECK_FALSE(request.inner.IsCancelled());
    }
    SUBCASE("any of them") {
        Request request(CancellationPolicy::CancelWhenAny);
        request.shared.TryRegisterCaller(first.Token());
        request.shared.TryRegisterCaller(second.Token());
        second.Cancel();
        CHECK(request.inner.IsCancelled());
    }
    SUBCASE("nobody, once it is done") {
        Request request(CancellationPolicy::CancelWhenAny);
        request.shared.TryRegisterCaller(first.Token());
        request.end.TrySetResult(7);
        for (int i = 0; i < 3; i++) MainThread::Pump();
        first.Cancel();
        CHECK_FALSE(request.inner.IsCancelled());
        CHECK(request.shared.Task().Result() == 7);
    }
}
