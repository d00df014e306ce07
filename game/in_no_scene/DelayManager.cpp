#include "game/in_no_scene/DelayManager.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"

// In no scene: kept for screens that want it.
TYPE_TABLE(DelayManager, Component);

PerRun<Ref<DelayManager>> DelayManager::instance;

void DelayManager::OnWake() {
    if (instance) return Destroy();
    instance = this;
    object->KeepAcrossScenes();
}

void DelayManager::OnFrame() {
    byDuration.Pass(Time::Delta());
    byFrames.Pass(1);
}

// Emptied first, so that the callback can ask for the next delay.
void DelayManager::Slot::Pass(float amount) {
    if (callback && (left -= amount) <= 0) std::exchange(callback, nullptr)();
}
