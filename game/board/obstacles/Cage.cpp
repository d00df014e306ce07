#include "game/board/obstacles/Cage.h"

void Cage::Initialize(const CageData&, Grid*) {}  // unbuilt
void Cage::ReleaseBucket() {}  // unbuilt
