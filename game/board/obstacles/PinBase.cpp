#include "game/board/obstacles/PinBase.h"

void PinBase::SetPinDirection(PinDirection) {}  // unbuilt
void PinBase::SetPinActive(bool) {}  // unbuilt
