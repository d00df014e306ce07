#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/level/LevelData.h"

class Bucket;
class Grid;
class MeshRenderer;
class Tween;

// Holds its four neighbours except the one it points at, and turns on with every move. Placed by the level builder.
class Compass : public Component, public IBucketBlocker {
public:
    void Initialize(const CompassData& data, Grid* grid);
    void SwitchState();                         // with every move
    void ReleaseGridBlockImmediate();           // its cell and its buckets; the caller then destroys it
    void ReleaseAllBucketLocks();               // may be called twice
    CompassData::Direction NextDirection(CompassData::Direction direction) const;
    float AngleFromDirection(CompassData::Direction direction) const;       // degrees round the vertical axis
    bool BlockMoveABucket() const override { return false; }
    bool IsBeside(const Grid* cell) const;      // holds what stands there, unless it points at it

    CompassData::Direction currentDirection = CompassData::Direction::Forward;

protected:
    void OnDestroy() override;

private:
    friend struct TypeTableOf<Compass>;
    void OnGridBucketChanged(Grid* grid, Bucket* previousBucket);
    void HoldOrRelease(Bucket* bucket, int direction);
    void UpdateVisual();
    void ShowIndicator(int direction, bool animate) const;

    Ref<Object> movePart;                       // the needle; it and the rest are set by the template
    std::vector<Ref<MeshRenderer>> indicators;  // one for each neighbour, in the order of the directions
    Color activeColor, disabledColor;  // of the neighbour that may go, and of the others; a clear one shows nothing
    Ref<Tween> partTween;
    Ref<Grid> currentGrid;
    Ref<Grid> checkGrids[4];  // none where a wall or barrier stood when it was placed
};
