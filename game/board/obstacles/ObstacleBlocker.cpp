#include "game/board/obstacles/ObstacleBlocker.h"

void ObstacleBlocker::Initialize(Bucket*, Grid*) {}  // unbuilt
void ObstacleBlocker::ReleaseGridBlockImmediate() {}  // unbuilt
Bucket* ObstacleBlocker::TrackedBucket() const { return nullptr; }  // unbuilt
