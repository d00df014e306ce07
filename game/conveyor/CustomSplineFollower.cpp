#include "game/conveyor/CustomSplineFollower.h"

void CustomSplineFollower::SetSpline(Spline*) {}  // unbuilt
void CustomSplineFollower::SetPosition(float) {}  // unbuilt
void CustomSplineFollower::ClearSplineLengthCache() {}  // unbuilt
void CustomSplineFollower::OnStart() {}  // unbuilt
void CustomSplineFollower::OnFixedStep() {}  // unbuilt
void CustomSplineFollower::OnFrame() {}  // unbuilt
void CustomSplineFollower::OnDestroy() {}  // unbuilt
