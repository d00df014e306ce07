#include "game/flow/ScriptableManager.h"
#include "engine/base/TypeTable.h"
#include "game/flow/GameDatas.h"

RECORD_TABLE(GameDatas, FIELD(conveyorSpeed), FIELD(followerSpeed), FIELD(bucketColumnSpacing), FIELD(bucketRowSpacing),
    FIELD(randomLevelStartCount), FIELD(minPitch), FIELD(maxPitch), FIELD(maxBallsForMaxPitch), FIELD(availableEase),
    FIELD(availableAnimationDuration));
TYPE_TABLE(ScriptableManager, Component, FIELD(gameDatas));

PerRun<Ref<ScriptableManager>> ScriptableManager::instance;

void ScriptableManager::OnWake() {
    if (instance) return object->Destroy();
    instance = this;
    object->KeepAcrossScenes();
}

static const GameDatas* Loaded() {
    return ScriptableManager::instance ? ScriptableManager::instance->gameDatas : nullptr;
}

const GameDatas& ScriptableManager::Settings() {
    static const GameDatas defaults;
    return Loaded() ? *Loaded() : defaults;
}
Tween& ScriptableManager::EaseAsAvailable(Tween& tween) { return tween.SetEase(Settings().availableEase); }
float ScriptableManager::AvailableDuration(float duration) {
    return Loaded() ? Loaded()->availableAnimationDuration : duration;
}
