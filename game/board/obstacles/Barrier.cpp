#include "game/board/obstacles/Barrier.h"
#include "game/level/LevelManager.h"

void Barrier::Initialize(bool, Grid*) {}  // unbuilt
void Barrier::SetBlocked(bool) {}  // unbuilt
void Barrier::ReleaseGridBlockImmediate() {}  // unbuilt

void LevelManager::SpawnBarriers(LevelBase*, const LevelData&) {}  // unbuilt
