/*
 * Keeps the first instance that wakes for the whole run and gives static access to its settings,
 * so callers need no null check of their own.
 */
#include "game/flow/ScriptableManager.h"
#include "engine/base/TypeTable.h"
#include "game/flow/GameDatas.h"

RECORD_TABLE(GameDatas, FIELD(conveyorSpeed), FIELD(followerSpeed), FIELD(bucketColumnSpacing), FIELD(bucketRowSpacing),
    FIELD(randomLevelStartCount), FIELD(minPitch), FIELD(maxPitch), FIELD(maxBallsForMaxPitch), FIELD(availableEase),
    FIELD(availableAnimationDuration));
TYPE_TABLE(ScriptableManager, Component, FIELD(gameDatas));

PerRun<Ref<ScriptableManager>> ScriptableManager::instance;

void ScriptableManager::OnWake() {
    // A later copy destroys its own object and leaves the first in place.
    if (instance) return object->Destroy();
    instance = this;
    object->KeepAcrossScenes();
}

const GameDatas& ScriptableManager::Settings() {
    static const GameDatas defaults;
    return HasSettings() ? *instance->gameDatas : defaults;
}
Tween& ScriptableManager::EaseAsAvailable(Tween& tween) { return tween.SetEase(Settings().availableEase); }
// Without settings the caller's duration stands, whereas the ease comes from the default record.
float ScriptableManager::AvailableDuration(float duration) {
    return HasSettings() ? instance->gameDatas->availableAnimationDuration : duration;
}
