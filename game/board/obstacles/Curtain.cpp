#include "game/board/obstacles/Curtain.h"
#include "game/level/LevelManager.h"

void Curtain::DecreaseCount() {}  // unbuilt
void Curtain::UpdateCountText(int) {}  // unbuilt
void Curtain::SetActive(bool) {}  // unbuilt
void Curtain::OnStart() {}  // unbuilt

void LevelManager::SpawnCurtains(LevelBase*, const LevelData&) {}  // unbuilt
