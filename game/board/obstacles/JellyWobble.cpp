#include "game/board/obstacles/JellyWobble.h"

void JellyWobble::Build() {}  // unbuilt
void JellyWobble::Hit(Vector3, float) {}  // unbuilt
