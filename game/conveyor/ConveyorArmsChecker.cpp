#include "game/conveyor/ConveyorArmsChecker.h"

bool& ConveyorArmsChecker::isMovingFollowers() { static std::remove_cvref_t<bool&> none; return none; } // unbuilt
void ConveyorArmsChecker::SetReady() {}  // unbuilt
void ConveyorArmsChecker::OnStart() {}  // unbuilt
void ConveyorArmsChecker::OnFrame() {}  // unbuilt
void ConveyorArmsChecker::OnDisable() {}  // unbuilt
void ConveyorArmsChecker::OnTriggerEnter(Collider*) {}  // unbuilt
