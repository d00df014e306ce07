#include "game/conveyor/ArmsFollower.h"

void ArmsFollower::SetSpline(Spline*) {}  // unbuilt
void ArmsFollower::SetSpeed(float) {}  // unbuilt
void ArmsFollower::SetPosition(float) {}  // unbuilt
void ArmsFollower::StopMovement() {}  // unbuilt
void ArmsFollower::StartMovement() {}  // unbuilt
void ArmsFollower::MoveAndRotate(Vector3, Vector3, float) {}  // unbuilt
void ArmsFollower::OnWake() {}  // unbuilt
void ArmsFollower::OnStart() {}  // unbuilt
void ArmsFollower::OnDestroy() {}  // unbuilt
