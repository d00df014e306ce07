#include "game/board/buckets/Lock.h"

void Lock::UpdateCounterText(bool) {}  // unbuilt
void Lock::LockedClicked() {}  // unbuilt
