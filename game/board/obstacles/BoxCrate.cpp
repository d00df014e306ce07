#include "game/board/obstacles/BoxCrate.h"
#include "game/level/LevelManager.h"

void BoxCrate::Initialize(LevelBase*, Grid*) {}  // unbuilt

void LevelManager::SpawnBoxCrates(LevelBase*, const LevelData&) {}  // unbuilt
