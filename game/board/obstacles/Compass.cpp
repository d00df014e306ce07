#include "game/board/obstacles/Compass.h"
#include "game/level/LevelManager.h"

void Compass::Initialize(const CompassData&, Grid*) {}  // unbuilt
void Compass::ReleaseAllBucketLocks() {}  // unbuilt

void LevelManager::SpawnCompass(LevelBase*, const LevelData&) {}  // unbuilt
