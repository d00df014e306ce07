#include "app/services/ads/AdsManager.h"
#include "app/startup/BusSystem.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "sdk/Dravik.h"
#include "sdk/util/Extensions.h"

TYPE_TABLE(AdsManager, Component);

PerRun<Ref<AdsManager>> AdsManager::Instance;

void AdsManager::OnWake() {
    if (Instance) return object->Destroy();
    Instance = this;
    object->KeepAcrossScenes();
}

bool AdsManager::TryShowInterstitial(const std::string&) {      // unbuilt
    BusSystem::CallInterstitialDone(false);
    return false;
}

void AdsManager::ShowRewardedVideo(
    Callback<void(bool)> onDone, const std::string& placement) {     // unbuilt: caps and watchdogs
    if (isAdPending) return onDone(false);
    isAdPending = true;
    const auto finish = [manager = Ref(this), onDone](bool wasSeen) {
        if (!manager) return;
        manager->isAdPending = false;
        manager->lastClosed = Time::RealSinceStart();
        onDone(wasSeen);
    };
    Dravik::ShowRewardedVideo(
        [finish](bool wasSeen) { DravikMainThreadExecutor::Execute([finish, wasSeen] { finish(wasSeen); }); },
        placement);        // ads answer from any thread
}

bool AdsManager::ShouldSuppressLifeLossOnPause() const {
    return isAdPending || Time::RealSinceStart() - lastClosed < 3;
}
