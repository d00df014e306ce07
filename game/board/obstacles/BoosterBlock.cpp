#include "game/board/obstacles/BoosterBlock.h"

void BoosterBlock::DetectSurroundingObjects() {}  // unbuilt
void BoosterBlock::SetBlockedByPin(PinBase*) {}  // unbuilt
void BoosterBlock::RemovePinBlock() {}  // unbuilt
bool BoosterBlock::IsBlockedByPin() const { return false; }  // unbuilt
