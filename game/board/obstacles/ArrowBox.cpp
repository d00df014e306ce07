#include "game/board/obstacles/ArrowBox.h"
#include "game/level/LevelManager.h"

void ArrowBox::Initialize(const ArrowBoxData&, Grid*) {}  // unbuilt
void ArrowBox::ForceReleaseAndDestroy() {}  // unbuilt

void LevelManager::SpawnArrowBoxes(LevelBase*, const LevelData&) {}  // unbuilt
