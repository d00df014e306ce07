#include "game/board/obstacles/Compass.h"

void Compass::Initialize(const CompassData&, Grid*) {}  // unbuilt
void Compass::ReleaseAllBucketLocks() {}  // unbuilt
