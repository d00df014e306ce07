#include "game/board/obstacles/RainbowMove.h"
#include "game/level/LevelManager.h"
#include <algorithm>

void RainbowMove::Initialize(Grid*) {}  // unbuilt
void RainbowMove::ReleaseGridBlockImmediate() {}  // unbuilt

bool RainbowMove::IsInReserveGrid(const Grid* cell) const {
    return cell && std::any_of(path.begin(), path.end(), [cell](const Grid* ahead) { return ahead == cell; });
}

void LevelManager::SpawnRainbowMoves(LevelBase*, const LevelData&) {}  // unbuilt
