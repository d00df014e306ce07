#include "game/board/obstacles/Barrier.h"

void Barrier::Initialize(bool, Grid*) {}  // unbuilt
void Barrier::SetBlocked(bool) {}  // unbuilt
void Barrier::ReleaseGridBlockImmediate() {}  // unbuilt
