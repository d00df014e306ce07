#include "game/board/obstacles/LightBlocker.h"
#include "game/level/LevelManager.h"

void LightBlocker::Initialize(int, int, int, int, Grid*) {}  // unbuilt
void LightBlocker::OnMoveDoneRefresh() {}  // unbuilt
void LightBlocker::NotifyBlockingRedWatchesMayHaveChanged() {}  // unbuilt
void LightBlocker::ForceReleaseAndDestroy() {}  // unbuilt

void LevelManager::SpawnLights(LevelBase*, const LevelData&) {}  // unbuilt
