#include "game/board/obstacles/ColorBox.h"

void ColorBox::Initialize(LevelBase*, Grid*, BallTypes, int) {}  // unbuilt
