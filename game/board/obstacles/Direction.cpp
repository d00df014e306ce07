#include "game/board/obstacles/Direction.h"
#include "game/level/LevelManager.h"

void Direction::Initialize(CarrierDirection, int, int) {}  // unbuilt
void Direction::ActivateCarrier() {}  // unbuilt
void Direction::AssignGroupIDs() {}  // unbuilt
Vector2Int Direction::GetCurrentGridPosition() const { return {}; }  // unbuilt
Vector2Int Direction::CalculateTargetGridPosition() const { return {}; }  // unbuilt

void LevelManager::SpawnDirections(LevelBase*, const LevelData&) {}  // unbuilt
