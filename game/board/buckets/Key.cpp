#include "game/board/buckets/Key.h"

void Key::Initialize(Bucket*) {}  // unbuilt
void Key::FindAndUnlock() {}  // unbuilt
void Key::AnimateParentToZero() {}  // unbuilt
void Key::AnimateParentToHundred() {}  // unbuilt
void Key::SetParentToZero() {}  // unbuilt
