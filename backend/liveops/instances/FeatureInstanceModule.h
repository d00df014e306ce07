#pragma once
#include "backend/liveops/instances/FeatureInstanceService.h"
#include "sdk/DravikServices.h"

namespace Nakama {

// The way to the instance directory. It starts before the features' modules, so after a sign-in it has forgotten the
// old list before they ask.
struct FeatureInstanceModule {
    static void Initialize();
    static Task<void> Shutdown();
    static bool TryGetApi(std::shared_ptr<IFeatureInstanceService>& service) { return DravikServices::TryGet(service); }
    static std::shared_ptr<IFeatureInstanceService> Api() { return DravikServices::Get<IFeatureInstanceService>(); }
};

}
