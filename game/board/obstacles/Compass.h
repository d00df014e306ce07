#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

struct CompassData;

// Holds its four neighbours except the one it points at, and turns on with every move. Placed by the level builder.
class Compass : public Component, public IBucketBlocker {
public:
    void Initialize(const CompassData& data, Grid* grid);
    void ReleaseAllBucketLocks();               // may be called twice
    bool BlockMoveABucket() const override { return false; }
};
