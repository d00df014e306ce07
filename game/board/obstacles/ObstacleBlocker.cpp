#include "game/board/obstacles/ObstacleBlocker.h"
#include "game/level/LevelManager.h"

void ObstacleBlocker::Initialize(Bucket*, Grid*) {}  // unbuilt
void ObstacleBlocker::ReleaseGridBlockImmediate() {}  // unbuilt
Bucket* ObstacleBlocker::TrackedBucket() const { return nullptr; }  // unbuilt

void LevelManager::SpawnObstacles(LevelBase*, const LevelData&) {}  // unbuilt
