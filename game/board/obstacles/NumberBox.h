#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

// A box over four cells; every cleared bucket sends it an orb, and the last one opens it.
// Placed by the level builder.
class NumberBox : public Component, public IBucketBlocker {
public:
    void Initialize(LevelBase* levelBase, Grid* originGrid, int number);
    bool BlockMoveABucket() const override { return true; }
};
