#include "backend/core/GrpcRequestTracker.h"

#include "engine/base/Text.h"
#include "sdk/AppServices.h"
#include "tests/backend/OnlineTest.h"
#include <doctest/doctest.h>

using namespace Nakama;

TEST_CASE("calls are numbered, measured and told, and failures pass unchanged") {
    std::string log;
    OnlineTest game;
    SetLogHandler([&](const LogEntry& entry) {
        constexpr std::string_view category = "NakamaLogger.Tracking: ";
        if (entry.Text().starts_with(category)) log += entry.Text().substr(category.size()) + "\n";
    });
    const auto lifecycle = DravikServices::Get<IAppLifecycleService>();
    const auto profiler = std::make_shared<NakamaProfiler>(lifecycle);
    game.server->AddInterceptor(std::make_shared<GrpcRequestTracker>(profiler, true));
    REQUIRE(game.Connect());
    const auto api = game.Client<INakamaApiClient>();
    REQUIRE(Ends(api->EchoAsync()));
    const std::string id = log.substr(1, log.find(']') - 1);
    CHECK(log == "[" + id + "] Request started: /nakama.api.Nakama/Echo (size: 5 bytes)\n[" + id +
                     "] Request completed: /nakama.api.Nakama/Echo (duration: 0.00ms, response size: 16 bytes)\n");

    log.clear();
    game.backend.Refuse("Echo", StatusCode::Unavailable, "busy");
    game.backend.Refuse("Version", StatusCode::NotFound, "gone");
    auto busy = api->EchoAsync();
    REQUIRE(Ends(busy));
    CHECK(Describe(busy.Error()) == "RpcException: Status(StatusCode=\"Unavailable\", Detail=\"busy\")");
    REQUIRE(Ends(api->GetVersionAsync()));
    CHECK(Contains(log, "Request failed (transient): /nakama.api.Nakama/Echo - Unavailable"));
    CHECK(Contains(log, "Request failed: /nakama.api.Nakama/Version - NotFound"));
    log.clear();
    REQUIRE(Ends(api->OnSessionInitAsync()));
    CHECK(log.find("ObParams: AppVersion=1.4.0, BundleId=com.mavrin.zubrik") < log.find("Request completed"));

    lifecycle->lateUpdated(0.1f);
    REQUIRE(profiler->DisplayLogs().size() == 4);
    CHECK(NakamaProfiler::Describe(*profiler->DisplayLogs()[0]) == id + "  Echo  OK  0ms  5 B / 16 B");
    CHECK(Contains(NakamaProfiler::Describe(*profiler->DisplayLogs()[1]), "Echo  ERR"));
    CHECK(profiler->requestsFrameData.Rows().empty());          // all of them have ended
}
