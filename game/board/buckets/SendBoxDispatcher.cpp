#include "game/board/buckets/SendBoxDispatcher.h"

void SendBoxDispatcher::RegisterPrefabs(const Template*, const Template*, float, float) {}  // unbuilt
void SendBoxDispatcher::SetupDesignatedTargets() {}  // unbuilt
void SendBoxDispatcher::Trigger(Bucket*, int, float) {}  // unbuilt
void SendBoxDispatcher::Reset() {}  // unbuilt
