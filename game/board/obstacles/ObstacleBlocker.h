#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// Waits under a bucket; once that one has left, a block rises and closes the cell. Placed by the level builder.
class ObstacleBlocker : public Component {
public:
    void Initialize(Bucket* bucket, Grid* sourceGrid);
    void ReleaseGridBlockImmediate();           // the caller then destroys it
    Bucket* TrackedBucket() const;              // on its cell now, or none
    Grid* SourceGrid() const { return _sourceGrid; }
    bool IsLockActive() const { return _isLocked; }             // the block has risen

private:
    friend struct TypeTableOf<ObstacleBlocker>;
    Ref<Grid> _sourceGrid;
    bool _isLocked = false;
};
