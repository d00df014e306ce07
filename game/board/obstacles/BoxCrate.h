#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

// A crate over four cells; three buckets that leave its neighbourhood break it. Placed by the level builder.
class BoxCrate : public Component, public IBucketBlocker {
public:
    void Initialize(LevelBase* levelBase, Grid* originGrid);
    bool BlockMoveABucket() const override { return true; }
};
