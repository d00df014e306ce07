#include "game/board/buckets/Ice.h"

void Ice::SetIceCount() {}  // unbuilt
void Ice::DecreaseCount() {}  // unbuilt
