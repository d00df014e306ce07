#include "game/board/obstacles/ElevatorBase.h"

void ElevatorBase::SetElevatorSize(int, int) {}  // unbuilt
void ElevatorBase::SetElevatorGroup(bool) {}  // unbuilt
void ElevatorBase::SetElevatorColors(const std::vector<BallTypes>&) {}  // unbuilt
void ElevatorBase::StoreOriginalBucketData() {}  // unbuilt
