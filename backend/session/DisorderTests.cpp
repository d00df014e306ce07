#include "engine/base/Random.h"
#include "sdk/standin/StandIns.h"
#include "tests/backend/SessionTest.h"
#include "tests/play/FullDisk.h"
#include <doctest/doctest.h>

using namespace Nakama;

// One thing at random that a game, a tester, the server, the network or the disk may do; none when no task runs on.
static AnyTask DoAnything(SessionTest& game, std::optional<FullDisk>& disk, RandomStream& random) {
    static constexpr const char* methods[] = {"AuthenticateDevice", "SessionRefresh", "OnSessionInit", "Echo",
        "AccountService/UnlinkDeviceV2", "AccountService/GetAccount"};
    const char* method = methods[random.Range(0, int(std::size(methods)))];
    std::string reason;
    switch (random.Range(0, 16)) {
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
        case 13:
            if (!disk) disk.emplace();
            break;
        case 14: disk.reset(); break;
        default: game.Pass(random.Range(0, 3) == 0 ? 70 : random.Range(0.0f, 3.0f)); break;
    }
    return {};
}

TEST_CASE("whatever comes in whatever order, every call ends, and the player can sign in afterwards") {
    for (uint64_t seed = 1; seed <= 8; seed++) {
        INFO("seed ", seed);
        RandomStream random(seed);
        SessionTest game;
        std::optional<FullDisk> disk;
        std::vector<AnyTask> calls;
        for (int i = 0; i < 40; i++)
            if (const AnyTask call = DoAnything(game, disk, random); call.IsSet()) calls.push_back(call);
        game.backend.Heal();
        disk.reset();
        StandIns::SetOnline(true);
        for (const AnyTask& call : calls) CHECK(Ends(call, 400));

        const NakamaInitEventArgs result = game.Initialize();
        CHECK(result.IsSuccess());
        CHECK(game.api->UserId() == result.userId);
        CHECK(ResultOf(DravikServices::Get<ILegacyMigrationDebugService>()->GetLinkedDeviceIdsAsync()).size() >= 1);
        game.Pass(11);
        game.Kill();
        CHECK(game.Initialize().userId == result.userId);
    }
}
