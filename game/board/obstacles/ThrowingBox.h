#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"
#include <deque>

// A closed box on a cell with buckets inside. It throws them onto free cells of the board, and when
// it is empty it goes and its cell opens. What a box area and a boxing box have in common.
class ThrowingBox : public Component, public IBucketBlocker {
public:
    bool IsTriggered() const { return isTriggered; }
    bool IsInReserveGrid(const Grid* cell) const;  // its own, or one that a bucket of it may be flying to
    bool BlockMoveABucket() const override { return true; }

    Ref<Grid> grid;  // its own cell; none off the board

protected:
    friend struct TypeTableOf<ThrowingBox>;
    void SpawnBuckets();  // one for each colour of nestedBalls; they wait inside
    void UpdateBallCountText();
    static bool CanTakeBucket(const Grid* cell);
    // The next bucket flies to a reserved cell, if that is still open.
    void LaunchBallToPosition(Grid* target, float jumpDuration);
    void Close();  // some buckets are left
    void Shrink();  // the empty box goes

    std::vector<BallTypes> nestedBalls;
    std::deque<Ref<Bucket>> nestedBucketQueue;
    std::vector<Ref<Grid>> reservedGrids;
    int flying = 0;  // buckets in the air
    bool isTriggered = false;  // from the moment it opens until it is closed again

    // Set by the template
    Ref<Object> boxRenderer;
    Ref<WorldText> ballCountText;  // how many are still inside

private:
    void ReleaseGrid(const Grid* cell);
    void ReleaseAllReservedGrids();
    void Land(Bucket* bucket, Grid* target);
    void CheckAndRevealNearbyHiddenBuckets() const;
    void Disappear();
};
