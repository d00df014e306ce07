#include "game/conveyor/ConveyorArms.h"

void ConveyorArms::ShiftBallsForward() {}  // unbuilt
void ConveyorArms::CheckAndRevealFirstHiddenArmsFollower(bool) {}  // unbuilt
void ConveyorArms::DisableHiddenBallOutlines() {}  // unbuilt
void ConveyorArms::MoveAnimationConveyor(float) {}  // unbuilt
bool ConveyorArms::IsAnyBallMoving() const { return false; }  // unbuilt
void ConveyorArms::OnWake() {}  // unbuilt
void ConveyorArms::OnStart() {}  // unbuilt
void ConveyorArms::SetupCustomSplineFollowers() {}  // unbuilt
