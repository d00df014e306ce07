#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// After several wins in a row, rockets fill some buckets at the start of a level. Part of the gameplay scene.
class CoreStreakInGame : public Component {
public:
    void CheckRockets(LevelBase* levelBase);
};
