#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

struct ArrowBoxData;

// Holds the bucket below it until the cell that its arrow points at is free. Placed by the level builder.
class ArrowBox : public Component, public IBucketBlocker {
public:
    void Initialize(const ArrowBoxData& data, Grid* hostGrid);
    void ForceReleaseAndDestroy();              // at once; may be called twice
    Grid* HostGrid() const { return _hostGrid; }
    bool BlockMoveABucket() const override { return true; }

    Ref<Object> visualRoot;                     // the arrow; set by the template

private:
    friend struct TypeTableOf<ArrowBox>;
    Ref<Grid> _hostGrid;
};
