#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

struct CandyBoxData;

// A bar over several cells in a line; it loses a piece from its far end whenever a cell around it is emptied.
// Placed by the level builder.
class CandyBox : public Component, public IBucketBlocker {
public:
    void Initialize(LevelBase* levelBase, const CandyBoxData& data, Grid* startGrid);
    bool BlockMoveABucket() const override { return true; }
};
