// What the player has, and what lies between levels.
#include "game/conveyor/Conveyor.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "tests/play/PlayWords.h"

PLAY_CONDITION(lives, "") { return LifeSystem::Instance ? LifeSystem::Instance->GetCurrentLives() : 0; }

PLAY_CONDITION(playing, "") {                   // the board takes taps
    return LevelBase::instance && LevelManager::instance && !LevelManager::instance->IsGameEnded() &&
           Conveyor::instance && Conveyor::instance->IsReady;
}
