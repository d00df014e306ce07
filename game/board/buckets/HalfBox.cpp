#include "game/board/buckets/HalfBox.h"

void HalfBox::Initialize(Bucket*) {}  // unbuilt
bool HalfBox::IsSuitable(const Bucket*) const { return false; }  // unbuilt
void HalfBox::UpdateColor(const Material*) {}  // unbuilt
void HalfBox::Merged() {}  // unbuilt
