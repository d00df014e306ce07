#include "game/board/obstacles/ChainBase.h"

void ChainBase::SetChainGroup(const std::string&, BallTypes) {}  // unbuilt
void ChainBase::DisableChainBuckets() {}  // unbuilt
void ChainBase::EnableChainBuckets() {}  // unbuilt
void ChainBase::OnStart() {}  // unbuilt
