#pragma once
#include "backend/core/GrpcChannel.h"
#include "backend/core/NakamaServer.h"
#include "backend/session/AccountClient.h"
#include "backend/session/NakamaApiClient.h"
#include "backend/session/ServerClients.h"
#include "engine/async/MainThread.h"
#include "sdk/DravikServices.h"
#include "sdk/TrustedTimeService.h"
#include "sdk/standin/StandIns.h"
#include "tests/backend/AccountTest.h"

namespace Nakama {

// For tests below the sign-in: a connection of the test's own, with the core clients and a player who is set by hand.
// Each start makes a new one, and connects it when the last one was connected.
struct OnlineTest : AccountTest {
    struct Player final : ISessionProvider {
        std::string UserId() const override { return userId; }
        std::optional<std::string> AuthToken() const override { return token; }
        std::optional<std::string> RefreshToken() const override { return std::nullopt; }
        bool IsAuthenticated() const override { return token && !token->empty(); }
        std::string userId;
        std::optional<std::string> token;
    };

    OnlineTest() : AccountTest({.hasServer = false, .starts = false}) { Start(); }
    ~OnlineTest() override {
        if (run) Ends(server->ShutdownAsync());
        End();
    }
    static NakamaEnvironmentDefinition At(const StandInBackend& backend) {
        return {backend.Address(), StandInBackend::serverKey};
    }
    bool Connect() {
        auto started = server->InitializeAsync(At(backend));
        return isConnected = Ends(started) && started.IsSucceeded();
    }
    void SignIn(const std::string& userId) {
        player->userId = userId;
        player->token = backend.MakeToken(userId, 365 * 86400);
    }
    template <class T> std::shared_ptr<T> Client() { return server->GetClient<T>(); }

    std::shared_ptr<Player> player = std::make_shared<Player>();
    std::shared_ptr<NakamaServer> server;
    Callback<void(INakamaServer&)> addClients;  // those of the test, for the connections of later starts

protected:
    void OnStarted() override {
        server = std::make_shared<NakamaServer>(
            std::make_shared<GrpcChannelFactory>(), DravikServices::Get<ITrustedTimeService>());
        server->SetSessionProvider(player);
        server->RegisterClient<INakamaApiClient>(MakeNakamaApiClient());
        server->RegisterClient<IAccountClient>(MakeAccountClient());
        server->RegisterClient<IUpdateCheckClient>(MakeUpdateCheckClient());
        server->RegisterClient<IUserClient>(MakeUserClient());
        server->RegisterClient<IOmbrelClient>(MakeOmbrelClient());
        if (addClients) addClients(*server);
        if (isConnected) Connect();
    }
    void OnEnding() override { server = nullptr; }

private:
    bool isConnected = false;
};

}
