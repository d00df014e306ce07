#pragma once
#include "backend/liveops/daily_rewards/IDailyRewardsService.h"
#include "sdk/DravikServices.h"

namespace Nakama::DailyRewards {

// The way to the server's daily rewards. After each sign-in it binds and syncs the player's containers in the
// background.
struct DailyRewardsModule {
    static constexpr const char* FeatureId = "daily_rewards";
    static void Initialize();
    static Task<void> Shutdown();  // unregisters at once; the task is the service's end
    static bool TryGetApi(std::shared_ptr<IDailyRewardsService>& service) { return DravikServices::TryGet(service); }
    static std::shared_ptr<IDailyRewardsService> Api() { return DravikServices::Get<IDailyRewardsService>(); }
    // Joins a start that is under way.
    static Task<void> InitializeAfterAuthenticationAsync(std::string userId, CancellationToken token = {});
};

}
