#include "game/board/obstacles/BoxingBox.h"

void BoxingBox::Initialize(const std::vector<BallTypes>&) {}  // unbuilt
void BoxingBox::TriggerBoxingBox() {}  // unbuilt
bool BoxingBox::IsInReserveGrid(const Grid*) const { return false; }  // unbuilt
