#pragma once
#include "backend/liveops/battle_pass/IBattlePassService.h"
#include "sdk/DravikServices.h"

namespace Nakama::BattlePass {

// The way to the server's battle pass. After each sign-in it binds the player's containers, makes one of them active
// and syncs that, all in the background.
struct BattlePassModule {
    static constexpr const char* DefaultFeatureId = "battle_pass";
    static void Initialize();
    static Task<void> Shutdown();
    static bool TryGetApi(std::shared_ptr<IBattlePassService>& service) { return DravikServices::TryGet(service); }
    static std::shared_ptr<IBattlePassService> Api() { return DravikServices::Get<IBattlePassService>(); }
    // Joins a start that is under way.
    static Task<void> InitializeAfterAuthenticationAsync(std::string userId, CancellationToken token = {});
};

}
