#include "game/board/obstacles/CandyBox.h"
#include "game/level/LevelManager.h"

void CandyBox::Initialize(LevelBase*, const CandyBoxData&, Grid*) {}  // unbuilt

void LevelManager::SpawnCandyBoxes(LevelBase*, const LevelData&) {}  // unbuilt
