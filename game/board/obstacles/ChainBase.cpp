#include "game/board/obstacles/ChainBase.h"
#include "game/level/LevelManager.h"

void ChainBase::SetChainGroup(const std::string&, BallTypes) {}  // unbuilt
void ChainBase::DisableChainBuckets() {}  // unbuilt
void ChainBase::EnableChainBuckets() {}  // unbuilt
void ChainBase::OnStart() {}  // unbuilt

void LevelManager::SpawnChains(LevelBase*, const LevelData&) {}  // unbuilt
