#include "game/board/obstacles/Cage.h"
#include "game/level/LevelManager.h"

void Cage::Initialize(const CageData&, Grid*) {}  // unbuilt
void Cage::ReleaseBucket() {}  // unbuilt

void LevelManager::SpawnCages(LevelBase*, const LevelData&) {}  // unbuilt
