// What the player has, and what lies between levels.
#include "engine/ui/CanvasGroup.h"
#include "game/conveyor/Conveyor.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "tests/play/PlayWords.h"

PLAY_CONDITION(lives, "# what the player has") {
    return LifeSystem::Instance ? LifeSystem::Instance->GetCurrentLives() : 0;
}

PLAY_CONDITION(endless, "# hours of endless lives, with the one that has begun") {
    return LifeSystem::Instance ? (int64_t(LifeSystem::Instance->RestOfTime()) + 3599) / 3600 : 0;
}

// A damaged belt is never ready, but uncovered.
PLAY_CONDITION(playing, "# whether a level takes taps") {
    const LevelManager* manager = LevelManager::instance.Get();
    if (!LevelBase::instance || !manager || manager->IsGameEnded() || !Conveyor::instance) return false;
    return Conveyor::instance->IsReady || (manager->fader && !manager->fader->object->IsActive());
}
