#include "game/conveyor/Ball.h"

void Ball::AddConveyor(Conveyor*) {}  // unbuilt
void Ball::RemoveConveyor(Conveyor*) {}  // unbuilt
void Ball::OnEnable() {}  // unbuilt
void Ball::OnDisable() {}  // unbuilt
