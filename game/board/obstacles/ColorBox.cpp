#include "game/board/obstacles/ColorBox.h"
#include "game/level/LevelManager.h"

void ColorBox::Initialize(LevelBase*, Grid*, BallTypes, int) {}  // unbuilt

void LevelManager::SpawnColorBoxes(LevelBase*, const LevelData&) {}  // unbuilt
