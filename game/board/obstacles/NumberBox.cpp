#include "game/board/obstacles/NumberBox.h"
#include "game/level/LevelManager.h"

void NumberBox::Initialize(LevelBase*, Grid*, int) {}  // unbuilt

void LevelManager::SpawnNumberBoxes(LevelBase*, const LevelData&) {}  // unbuilt
