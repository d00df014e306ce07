#include "game/level/Ramp.h"

void Ramp::OnStart() {}  // unbuilt
void Ramp::OnFrame() {}  // unbuilt
