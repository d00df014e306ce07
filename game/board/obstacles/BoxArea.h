#pragma once
#include "game/board/obstacles/ThrowingBox.h"

struct BoxAreaData;

// A striped chest that watches some of the cells round it. After each move it throws
// a bucket onto each of them that is free. Placed by the level builder.
class BoxArea : public ThrowingBox {
public:
    void Initialize(const BoxAreaData& data, Grid* newGrid);
    bool IsInCheckArea(const Grid* cell) const; // a watched cell, or its own
    void Trigger();                             // opens it, if a bucket can be thrown

    Ref<Object> indicatorParent;  // markers of the watched cells; cages borrow the first one. Set by the template

protected:
    friend struct TypeTableOf<BoxArea>;
    void OnStart() override { SpawnBuckets(); }
    void OnFrame() override;
    void OnDestroy() override;

private:
    void SetGridListeners(int checkArea);
    void OnBucketMoved();
    void PlaceMarkers();
    void OnMoveABucketTriggered(bool isPanelOpen);
    std::vector<Ref<Grid>> GetAvailablePositionsAround();  // as many as buckets are left
    Routine OpenBoxLidAndLaunchBalls(std::vector<Ref<Grid>> cells);
    void MoveNextBucket(float height, float seconds);
    void SetLid(float weight);
    void SetHeight(float weight);

    std::vector<Ref<Grid>> checkGrids;
    bool isWatching = false;                    // its last look found a cell without a bucket, but closed
    float textDefaultScale = 1;
    Ref<Tween> moveABlockTween;
};
