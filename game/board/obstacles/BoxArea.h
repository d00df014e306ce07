#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

struct BoxAreaData;

// A closed box on a cell; when one of its watched neighbours is free after a move, it throws its buckets
// there, one each, and vanishes when it is empty. Placed by the level builder.
class BoxArea : public Component, public IBucketBlocker {
public:
    void Initialize(const BoxAreaData& data, Grid* newGrid);
    bool IsInCheckArea(const Grid* cell) const; // a watched cell, or its own
    bool IsInReserveGrid(const Grid* cell) const;   // a bucket is on its way there
    bool IsTriggered() const { return isTriggered; }
    void Trigger();
    bool BlockMoveABucket() const override { return true; }

    Ref<Object> indicatorParent;                // markers of the watched cells; cages borrow the first one. Set by the template

private:
    friend struct TypeTableOf<BoxArea>;
    bool isTriggered = false;
};
