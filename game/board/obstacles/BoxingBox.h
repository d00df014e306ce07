#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

// A closed box on a cell; when a bucket beside it leaves, it throws its buckets onto the nearest free
// cells of the whole board, and vanishes when it is empty. Placed by the level builder.
class BoxingBox : public Component, public IBucketBlocker {
public:
    void Initialize(const std::vector<BallTypes>& colors);
    void TriggerBoxingBox();
    bool IsTriggered() const { return isTriggered; }
    bool IsInReserveGrid(const Grid* cell) const;   // a bucket may be on its way there
    bool BlockMoveABucket() const override { return true; }

    Ref<Grid> grid;                             // its own cell, known after the second frame

private:
    friend struct TypeTableOf<BoxingBox>;
    bool isTriggered = false;
};
