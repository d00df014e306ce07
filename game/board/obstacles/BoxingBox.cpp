#include "game/board/obstacles/BoxingBox.h"
#include "engine/async/Routine.h"
#include "game/level/LevelManager.h"

void BoxingBox::Initialize(const std::vector<BallTypes>&) {}  // unbuilt
void BoxingBox::TriggerBoxingBox() {}  // unbuilt
bool BoxingBox::IsInReserveGrid(const Grid*) const { return false; }  // unbuilt

void LevelManager::SpawnBoxingBoxes(LevelBase*, const LevelData&) {}  // unbuilt
Routine LevelManager::CheckBoxingBoxAssignmentsAfterInitialization(Ref<LevelBase>, int, int) { co_return; }  // unbuilt
