#include "game/board/buckets/SwitchColor.h"

void SwitchColor::Initialize(Bucket*) {}  // unbuilt
void SwitchColor::OnClickableUpdated() {}  // unbuilt
void SwitchColor::MovingToArea() {}  // unbuilt
void SwitchColor::Cleanup() {}  // unbuilt
