#include "engine/base/Random.h"
#include "sdk/standin/StandIns.h"
#include "tests/backend/SessionTest.h"
#include <doctest/doctest.h>

using namespace Nakama;

// One thing at random that a game, a tester, the server or the network may do. A task is none where nothing runs on.
static AnyTask DoAnything(SessionTest& game, RandomStream& random) {
    static constexpr const char* methods[] = {"AuthenticateDevice", "SessionRefresh", "OnSessionInit", "Echo",
        "AccountService/UnlinkDeviceV2", "AccountService/GetAccount"};
    const char* method = methods[random.Range(0, int(std::size(methods)))];
    std::string reason;
    switch (random.Range(0, 14)) {
        case 0: return game.api->InitializeAsync();
        case 1: return game.api->StartAuthentificationForDevice();
        case 2: return game.api->LogoutAsync({}, random.Range(0, 2) == 0, random.Range(0, 2) == 0);
        case 3: return DravikServices::Get<ISessionRecovery>()->EnsureFreshSessionAsync();
        case 4: return game.api->GetLinkedProvidersAsync();
        case 5: game.api->Reset(); break;
        case 6: DravikServices::Get<ISessionRecoveryDebugService>()->TryInvalidateAccessToken(reason); break;
        case 7: game.backend.Hold(method); break;
        case 8: game.backend.HoldAnswer(method); break;
        case 9: game.backend.Refuse(method, StatusCode::Unauthenticated); break;
        case 10: game.backend.Refuse(method, StatusCode::Unavailable); break;
        case 11: game.backend.Heal(); break;
        case 12: StandIns::SetOnline(random.Range(0, 2) == 0); break;
        default: game.Pass(random.Range(0, 3) == 0 ? 70 : random.Range(0.0f, 3.0f)); break;
    }
    return {};
}

TEST_CASE("whatever comes in whatever order, every call ends, and the player can sign in afterwards") {
    for (uint64_t seed = 1; seed <= 8; seed++) {
        INFO("seed ", seed);
        RandomStream random(seed);
        SessionTest game;
        std::vector<AnyTask> calls;
        for (int i = 0; i < 40; i++)
            if (const AnyTask call = DoAnything(game, random); call.IsSet()) calls.push_back(call);
        game.backend.Heal();
        StandIns::SetOnline(true);
        for (const AnyTask& call : calls) CHECK(Ends(call, 400));

        const NakamaInitEventArgs result = game.Initialize();
        CHECK(result.IsSuccess());
        CHECK(game.api->UserId() == result.userId);
        CHECK(ResultOf(DravikServices::Get<ILegacyMigrationDebugService>()->GetLinkedDeviceIdsAsync()).size() >= 1);
        game.Restart();
        CHECK(game.Initialize().userId == result.userId);
    }
}
