#include "game/board/obstacles/PinBase.h"
#include "game/level/LevelManager.h"

void PinBase::SetPinDirection(PinDirection) {}  // unbuilt
void PinBase::SetPinActive(bool) {}  // unbuilt

void LevelManager::SpawnPins(LevelBase*, const LevelData&) {}  // unbuilt
