#include "liveops/foundation/core_streak/CoreStreakInGame.h"
#include "engine/base/TypeTable.h"

TYPE_TABLE(CoreStreakInGame, Component);

void CoreStreakInGame::CheckRockets(LevelBase*) {}  // unbuilt
