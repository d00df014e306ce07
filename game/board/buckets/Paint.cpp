#include "game/board/buckets/Paint.h"

void Paint::Initialize() {}  // unbuilt
void Paint::MovingToArea(Area*, Bucket*) {}  // unbuilt
void Paint::UpdateColor(const Material*) {}  // unbuilt
void Paint::UpdateHeight(bool) {}  // unbuilt
