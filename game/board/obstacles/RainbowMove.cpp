#include "game/board/obstacles/RainbowMove.h"
#include "game/level/LevelManager.h"

void RainbowMove::Initialize(Grid*) {}  // unbuilt
void RainbowMove::ReleaseGridBlockImmediate() {}  // unbuilt

void LevelManager::SpawnRainbowMoves(LevelBase*, const LevelData&) {}  // unbuilt
