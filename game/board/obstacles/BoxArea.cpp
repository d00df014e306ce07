#include "game/board/obstacles/BoxArea.h"
#include "game/level/LevelManager.h"

void BoxArea::Initialize(const BoxAreaData&, Grid*) {}  // unbuilt
bool BoxArea::IsInCheckArea(const Grid*) const { return false; }  // unbuilt
bool BoxArea::IsInReserveGrid(const Grid*) const { return false; }  // unbuilt
void BoxArea::Trigger() {}  // unbuilt

void LevelManager::SpawnBoxArea(LevelBase*, const LevelData&) {}  // unbuilt
