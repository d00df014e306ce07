#include "game/conveyor/CollectPoint.h"

void CollectPoint::ResetPitchCounter() {}  // unbuilt
void CollectPoint::OnStart() {}  // unbuilt
void CollectPoint::OnTriggerEnter(Collider*) {}  // unbuilt
