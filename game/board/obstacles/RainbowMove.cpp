#include "game/board/obstacles/RainbowMove.h"

void RainbowMove::Initialize(Grid*) {}  // unbuilt
void RainbowMove::ReleaseGridBlockImmediate() {}  // unbuilt
