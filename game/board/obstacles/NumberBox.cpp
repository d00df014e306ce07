#include "game/board/obstacles/NumberBox.h"

void NumberBox::Initialize(LevelBase*, Grid*, int) {}  // unbuilt
