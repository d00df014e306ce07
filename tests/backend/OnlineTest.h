#pragma once
#include "backend/core/GrpcChannel.h"
#include "backend/core/NakamaServer.h"
#include "backend/session/AccountClient.h"
#include "backend/session/NakamaApiClient.h"
#include "backend/session/ServerClients.h"
#include "engine/async/MainThread.h"
#include "engine/base/Log.h"
#include "sdk/DravikServices.h"
#include "sdk/SdkTest.h"
#include "sdk/TrustedTimeService.h"
#include "tests/backend/StandInBackend.h"

namespace Nakama {

// Waits for a task's end, in real time.
template <class T> bool Ends(const Task<T>& task, double seconds = 10) {
    return MainThread::PumpUntil([&] { return task.IsCompleted(); }, seconds);
}

// For tests: a game without scenes, a stand-in backend, and a connection to it with the core clients.
struct OnlineTest : SdkTest {
    struct Player final : ISessionProvider {
        std::string UserId() const override { return userId; }
        std::optional<std::string> AuthToken() const override { return token; }
        std::optional<std::string> RefreshToken() const override { return std::nullopt; }
        bool IsAuthenticated() const override { return token && !token->empty(); }
        std::string userId;
        std::optional<std::string> token;
    };

    OnlineTest()
        : server(std::make_shared<NakamaServer>(
              std::make_shared<GrpcChannelFactory>(), DravikServices::Get<ITrustedTimeService>())) {
        server->SetSessionProvider(player);
        server->RegisterClient<INakamaApiClient>(MakeNakamaApiClient());
        server->RegisterClient<IAccountClient>(MakeAccountClient());
        server->RegisterClient<IUpdateCheckClient>(MakeUpdateCheckClient());
        server->RegisterClient<IUserClient>(MakeUserClient());
        server->RegisterClient<IOmbrelClient>(MakeOmbrelClient());
        SetLogHandler([this](const LogEntry& entry) {
            if (entry.level >= LogLevel::Warning) problems += entry.Text() + "\n";
        });
    }
    ~OnlineTest() {
        Ends(server->ShutdownAsync());
        SetLogHandler(nullptr);
    }
    static NakamaEnvironmentDefinition At(const StandInBackend& backend) {
        return {backend.Address(), StandInBackend::serverKey};
    }
    bool Connect() {
        auto started = server->InitializeAsync(At(backend));
        return Ends(started) && started.IsSucceeded();
    }
    template <class T> std::shared_ptr<T> Client() { return server->GetClient<T>(); }
    std::string Problems() { return std::exchange(problems, ""); }

    StandInBackend backend;
    std::shared_ptr<Player> player = std::make_shared<Player>();
    std::shared_ptr<NakamaServer> server;

private:
    std::string problems;
};

}
