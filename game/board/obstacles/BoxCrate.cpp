#include "game/board/obstacles/BoxCrate.h"

void BoxCrate::Initialize(LevelBase*, Grid*) {}  // unbuilt
