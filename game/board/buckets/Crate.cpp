#include "game/board/buckets/Crate.h"

void Crate::Initialize(Bucket*) {}  // unbuilt
void Crate::SetCrateCount() {}  // unbuilt
void Crate::UpdateCrateMeshes() {}  // unbuilt
void Crate::DecreaseCount() {}  // unbuilt
