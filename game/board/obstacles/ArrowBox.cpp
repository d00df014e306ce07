#include "game/board/obstacles/ArrowBox.h"

void ArrowBox::Initialize(const ArrowBoxData&, Grid*) {}  // unbuilt
void ArrowBox::ForceReleaseAndDestroy() {}  // unbuilt
