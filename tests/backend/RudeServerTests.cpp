#include "backend/accounts/PlayerProfileService.h"
#include "backend/liveops/battle_pass/BattlePassModule.h"
#include "backend/liveops/battle_pass/BattlePassSettings.h"
#include "backend/liveops/daily_rewards/DailyRewardsModule.h"
#include "backend/liveops/daily_rewards/DailyRewardsSettings.h"
#include "backend/liveops/gifts/GiftsModule.h"
#include "backend/liveops/lava_quest/LavaQuestModule.h"
#include "backend/liveops/streak_tournament/StreakTournamentModule.h"
#include "backend/storage/StorageModule.h"
#include "engine/base/Random.h"
#include "sdk/standin/StandIns.h"
#include "tests/HistorySeeds.h"
#include "tests/backend/LiveOpsTest.h"
#include "tests/backend/RudeServer.h"
#include <doctest/doctest.h>

using namespace Nakama;

namespace {
struct Taker final : Gifts::IGiftItemGrantHandler {
    Task<void> GrantItemsAsync(Gifts::Gift, CancellationToken) override { return Task<void>::FromResult(); }
};

void SwitchAllOn() {
    BattlePass::BattlePassSettingsAsset::Load()->autoInitializeOnAuth = true;
    DailyRewards::DailyRewardsSettingsAsset::Load()->autoInitializeOnAuth = true;
    LavaQuest::LavaQuestFeature::Settings::Load()->autoInitializeOnAuth = true;
    StreakTournament::StreakTournamentFeature::Settings::Load()->autoInitializeOnAuth = true;
}

// Something that a game asks of its server, or does without it.
AnyTask AskAnything(LiveOpsTest& game, RandomStream& chance) {
    const auto pass = BattlePass::BattlePassModule::Api();
    const auto rewards = DailyRewards::DailyRewardsModule::Api();
    const auto tournament = ContainerModule<StreakTournament::StreakTournamentFeature>::Api();
    const auto quest = ContainerModule<LavaQuest::LavaQuestFeature>::Api();
    const auto gifts = Gifts::GiftsModule::Api();
    const auto profiles = DravikServices::Get<IPlayerProfileService>();
    const auto wallet = std::make_shared<Taker>();
    const int number = chance.Range(0, 6);
    switch (chance.Range(0, 30)) {
        case 0: return game.api->LogoutAsync();
        case 1:
        case 2: return game.api->InitializeAsync();
        case 3: return DravikServices::Get<ISessionRecovery>()->EnsureFreshSessionAsync();
        case 4: return game.api->GetLinkedProvidersAsync();
        case 5: return profiles->GetPlayerProfileAsync();
        case 6: return profiles->GetPlayerProfilesForUsersAsync({"user-1", "user-2"});
        case 7: return profiles->UpdatePlayerProfileAsync({.displayName = "Ann"});
        case 8: return gifts->ClaimAllPendingAndGrantAsync(wallet);
        case 9: return gifts->RecoverUnackedGrantsAsync(wallet);
        case 10: return pass->SyncAllAsync();
        case 11: pass->ClaimAllUnclaimed(); break;
        case 12: pass->ClaimReward("free", number); break;
        case 13: return pass->SyncAsync({{"tokens", number * 10}});
        case 14: return rewards->SyncAllAsync();
        case 15: return rewards->ClaimAsync("free", number);
        case 16: return rewards->ClaimAllPendingRewardsAsync();
        case 17: return rewards->ResurrectAsync();
        case 18: tournament->RecordProgressItem("level", 1); break;
        case 19: tournament->RecordStreakWin(); break;
        case 20: tournament->RecordStreakLoss(); break;
        case 21: return tournament->SyncAllAsync();
        case 22: quest->LevelWin(); break;
        case 23: quest->LevelLose(); break;
        case 24: quest->Resurrect(); break;
        case 25: quest->Claim(); break;
        case 26: return quest->SyncAllAsync();
        case 27: return quest->StartAsync();
        default: game.Pass(chance.Range(0, 3) == 0 ? 70 : chance.Range(0.0f, 3.0f)); break;
    }
    return {};
}
}

static void DisturbServer(StandInBackend& server, RandomStream& chance) {
    static constexpr const char* methods[] = {"AuthenticateDevice", "SessionRefresh", "OnSessionInit", "Echo",
        "SyncedStorage/SyncedStorageSynchronize", "SyncedStorage/SyncedStorageCompleteSync",
        "SyncedStorage/SyncedStoragePutObjectsAtomic", "FeatureInstanceService/FeatureInstanceList",
        "BattlePass/BattlePassSync", "DailyReward/DailyRewardClaim", "StreakTournament/StreakTournamentSync",
        "LavaQuest/LavaQuestSync", "LavaQuest/LavaQuestStart"};
    const char* method = methods[chance.Range(0, int(std::size(methods)))];
    switch (chance.Range(0, 20)) {
        case 0:
        case 1: return MakeRude(server, chance.Next(), chance.Range(1, 4));
        case 2: return server.Hold(method);
        case 3: return server.HoldAnswer(method);
        case 4:
        case 5: return server.Release(method);
        case 6: return server.RevokeTokens();
        case 7: return StandIns::SetOnline(false);
        case 8:
        case 9: return StandIns::SetOnline(true);
        case 10: server.clockOffset = TimeSpan::FromDays(chance.Range(-2, 3)); return;
        default: return;
    }
}

TEST_CASE("whatever a server answers, every call ends, no secret is logged, and a better server is used again") {
    for (const int seed : HistorySeeds(1, 3)) {
        CAPTURE(seed);
        RandomStream chance{uint64_t(seed)};
        LiveOpsTest game(&SwitchAllOn);
        game.Enter();
        MakeRude(game.backend, chance.Next(), 2);
        std::vector<AnyTask> calls;
        std::set<std::string> secrets = {StandInBackend::serverKey};
        for (int i = 0; i < 150; i++) {
            DisturbServer(game.backend, chance);
            if (chance.Range(0, 40) == 0) {
                game.Kill();
                calls = {game.api->InitializeAsync()};
            }
            try {
                if (const AnyTask call = AskAnything(game, chance); call.IsSet()) calls.push_back(call);
            } catch (const InvalidOperationException&) {        // nobody is signed in
            }
            for (const char* key : {"nakama.token", "nakama.refresh_token"})
                if (const std::string token = game.Stored(key); std::ranges::count(token, '.') == 2)
                    secrets.insert(token);
        }
        game.backend.Heal();
        game.backend.clockOffset = TimeSpan();
        StandIns::SetOnline(true);
        for (const AnyTask& call : calls) CHECK(Ends(call, 400));
        for (const std::string& secret : secrets) CHECK_FALSE(game.Logged(secret));
        game.Kill();
        CHECK(game.Initialize().IsSuccess());
        game.Pass(1);
        CHECK_NOTHROW(ResultOf(game.api->GetLinkedProvidersAsync()));
    }
}
