#include "game/board/buckets/SendBox.h"

void SendBox::Initialize(Bucket*) {}  // unbuilt
void SendBox::MovingToArea() {}  // unbuilt
void SendBox::Cleanup() {}  // unbuilt
