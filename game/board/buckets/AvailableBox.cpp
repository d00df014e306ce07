#include "game/board/buckets/AvailableBox.h"

void AvailableBox::Initialize(Bucket*) {}  // unbuilt
void AvailableBox::CheckArea() {}  // unbuilt
void AvailableBox::OnClickableUpdated(bool) {}  // unbuilt
void AvailableBox::MovingToArea() {}  // unbuilt
void AvailableBox::Cleanup() {}  // unbuilt
