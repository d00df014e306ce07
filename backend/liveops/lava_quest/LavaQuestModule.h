#pragma once
#include "backend/liveops/common/ContainerModule.h"
#include "backend/liveops/lava_quest/LavaQuestService.h"

namespace Nakama::LavaQuest {

using LavaQuestPostAuthInitializationRunner = ContainerPostAuthRunner<LavaQuestFeature>;

// The way to the server's lava quest. It starts with the account, and binds and syncs after each sign-in.
//     LavaQuestModule::Api()->LevelWin();
struct LavaQuestModule : ContainerModule<LavaQuestFeature> {
    static void Initialize();
};

}
