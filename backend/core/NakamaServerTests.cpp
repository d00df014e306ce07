#include "backend/core/NakamaServer.h"

#include "backend/core/GrpcChannel.h"
#include "backend/session/NakamaApiClient.h"
#include "engine/async/MainThread.h"
#include "sdk/DravikServices.h"
#include "sdk/SdkTest.h"
#include "sdk/TrustedTimeService.h"
#include "tests/backend/StandInBackend.h"
#include <doctest/doctest.h>

using namespace Nakama;

namespace {
template <class T> bool Ends(const Task<T>& task) { return MainThread::PumpUntil([&] { return task.IsCompleted(); }); }

struct Online : SdkTest {
    Online() : server(std::make_shared<NakamaServer>(std::make_shared<GrpcChannelFactory>(), DravikServices::Get<ITrustedTimeService>())) {
        server->RegisterClient<INakamaApiClient>(MakeNakamaApiClient());
    }
    ~Online() { Ends(server->ShutdownAsync()); }
    NakamaEnvironmentDefinition Environment() const { return {backend.Address(), StandInBackend::serverKey}; }
    StandInBackend backend;
    std::shared_ptr<NakamaServer> server;
};
}

TEST_CASE("the server is reached, and its clients speak through the new connection") {
    Online game;
    auto started = game.server->InitializeAsync(game.Environment());
    REQUIRE(Ends(started));
    CHECK(started.IsSucceeded());
    auto echo = game.server->GetClient<INakamaApiClient>()->EchoAsync();
    REQUIRE(Ends(echo));
    CHECK(echo.Result().ips == std::vector<std::string>{"127.0.0.1"});
    auto session = game.server->GetClient<INakamaApiClient>()->AuthenticateDeviceAsync("phone", "");
    REQUIRE(Ends(session));
    CHECK(session.Result()->userId == "user-1");
    CHECK_FALSE(session.Result()->IsExpired(TimeSpan::FromMinutes(5)));
}
