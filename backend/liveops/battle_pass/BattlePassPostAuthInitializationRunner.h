#pragma once
#include "backend/liveops/battle_pass/BattlePassInstanceSelection.h"
#include "backend/liveops/battle_pass/IBattlePassService.h"
#include "backend/liveops/instances/FeatureInstanceService.h"

namespace Nakama::BattlePass {

// The battle pass's run after a sign-in. Unlike the other modules it binds containers together with their instances,
// chooses one by its state, and syncs only that one. Directory and user test may be none.
struct BattlePassPostAuthInitializationRunner {
    static Task<void> RunAsync(std::shared_ptr<IBattlePassService> service,
        std::shared_ptr<IFeatureInstanceService> directory,
        std::shared_ptr<BattlePassFeatureInstanceAssociationCache> associationCache, std::string featureId,
        std::string userId, CancellationToken token, Callback<bool()> isCurrentUser);
};

}
