#include "game/board/buckets/LittleBox.h"

void LittleBox::Initialize(Bucket*) {}  // unbuilt
bool LittleBox::IsSuitable(const Bucket*) const { return false; }  // unbuilt
void LittleBox::Merge() {}  // unbuilt
bool LittleBox::HasBallPoint(int) { return false; }  // unbuilt
