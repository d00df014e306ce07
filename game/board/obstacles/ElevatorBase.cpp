#include "game/board/obstacles/ElevatorBase.h"
#include "game/level/LevelManager.h"

void ElevatorBase::SetElevatorSize(int, int) {}  // unbuilt
void ElevatorBase::SetElevatorGroup(bool) {}  // unbuilt
void ElevatorBase::SetElevatorColors(const std::vector<BallTypes>&) {}  // unbuilt
void ElevatorBase::StoreOriginalBucketData() {}  // unbuilt

void LevelManager::SpawnElevators(LevelBase*, const LevelData&) {}  // unbuilt
