#include "game/board/obstacles/ChainRing.h"
#include "game/level/LevelManager.h"

void ChainRing::Initialize(Bucket*) {}  // unbuilt
void ChainRing::RegisterLink(ChainLink*) {}  // unbuilt
void ChainRing::OnLinkBroken(ChainLink*) {}  // unbuilt
void ChainRing::RemoveRing() {}  // unbuilt
void ChainRing::ReleaseBlockImmediate() {}  // unbuilt
void ChainRing::OnDestroy() {}  // unbuilt

void ChainLink::Initialize(ChainRing*, Grid*) {}  // unbuilt
void ChainLink::OnDestroy() {}  // unbuilt

void ChainLinkAddon::DestroyAllUnderBuckets(const std::vector<Ref<Bucket>>&) {}  // unbuilt

void LevelManager::SpawnChainBoxes(LevelBase*, const LevelData&) {}  // unbuilt
