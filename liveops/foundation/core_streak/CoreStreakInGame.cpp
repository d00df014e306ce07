#include "liveops/foundation/core_streak/CoreStreakInGame.h"
#include "engine/base/TypeTable.h"

// unbuilt: no scene holds it yet
TYPE_TABLE(CoreStreakInGame, Component);

void CoreStreakInGame::CheckRockets(LevelBase*) {}  // unbuilt
