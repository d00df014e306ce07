#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

struct CageData;

// Stands on a cell, holds what is there, and walks its path one cell with every bucket that leaves.
// Placed by the level builder.
class Cage : public Component, public IBucketBlocker {
public:
    void Initialize(const CageData& data, Grid* startGrid);
    void ReleaseBucket();                       // bucket or empty cell; may be called twice
    bool BlockMoveABucket() const override { return true; }

    Ref<Grid> currentGrid;                      // where it stands or is going
    Ref<Bucket> blockedBucket;
};
