#include "game/board/buckets/Rope.h"

void Rope::SetLeftBlendShape(float, float) {}  // unbuilt
void Rope::SetRightBlendShape(float, float) {}  // unbuilt
void Rope::AnimateToZero() {}  // unbuilt
void Rope::AnimateToHundred() {}  // unbuilt
void Rope::SetToZero() {}  // unbuilt
