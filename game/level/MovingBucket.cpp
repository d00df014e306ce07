#include "game/level/MovingBucket.h"

void MovingBucket::MoveBucket(bool) {}  // unbuilt
void MovingBucket::MoveBucketToSpecificArea(Object*, bool) {}  // unbuilt
void MovingBucket::ForceMoveBucketToArea(Object*, float, Vector3, float) {}  // unbuilt
bool MovingBucket::CanMoveBucket() const { return false; }  // unbuilt
float MovingBucket::GetJumpDuration(int) { return 0; }  // unbuilt
Tunnel* MovingBucket::FindTunnelExitAtPosition(Vector3) { return nullptr; }  // unbuilt
