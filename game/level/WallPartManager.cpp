#include "game/level/WallPartManager.h"

PerRun<Ref<WallPartManager>> WallPartManager::Instance;

Object* WallPartManager::GetWallPartTransformAt(int, int) const { return nullptr; }  // unbuilt
void WallPartManager::OnWake() {}  // unbuilt

bool WallPart::CheckNeighbours() const { return false; }  // unbuilt
void WallPart::OnStart() {}  // unbuilt

void WallDestroyer::OnWake() {}  // unbuilt
void WallDestroyer::OnStart() {}  // unbuilt
