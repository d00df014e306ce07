#pragma once
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/level/LevelData.h"

class Bucket;
class Grid;
class Sequence;
class Tween;

// Stands on a cell, holds what is there, and walks its path one cell with every bucket that leaves.
// Placed by the level builder.
class Cage : public Component, public IBucketBlocker {
public:
    void Initialize(const CageData& newData, Grid* startGrid);
    void ReleaseBucket();                       // bucket or empty cell; may be called twice
    void BlockBucketOnGrid(Grid* grid);
    void ReleaseGridBlock();
    bool IsMoving() const { return bool(moveTween); }
    bool BlockMoveABucket() const override { return true; }

    CageData data;
    Ref<Grid> currentGrid;                      // where it stands or is going
    Ref<Bucket> blockedBucket;
    std::vector<Ref<Grid>> pathGrids;           // the start first; after the last it returns there

protected:
    void OnDestroy() override;

private:
    friend struct TypeTableOf<Cage>;
    void OnBucketSentToSlot(Bucket* bucket);
    void OnGridMovementCompleted();
    void OnBucketChanged(Grid* grid, Bucket* previousBucket);
    Routine CloseIfNothingComes();
    void MoveToCurrentGrid();
    void Arrive();
    Grid* NextGrid() const;
    void UpdateArrowRotation(bool animate);
    void InitializeIndicators(Grid* startGrid);
    void ClearIndicators();
    void OnMoveABucketTriggered(bool isOpen);

    Ref<Object> arrowTransform;                 // points at the next cell; else the child "Arrow"
    float activeYOffset = 0.05f;                // above its cell while it stands there …
    float sinkYOffset = -1.5f;                  // … and while it changes cells
    float sinkDuration = 0.25f, riseDuration = 0.3f;
    Ease sinkEase = Ease::InQuad, riseEase = Ease::OutQuad;
    Ref<Object> indicatorParent;                // of the marks along its path
    std::vector<Ref<Object>> spawnedIndicators;
    bool hasClosedGrid = false;                 // the empty cell took buckets before
    bool isAwaiting = false;                    // its empty cell is reserved for something
    int currentPathIndex = 0;
    int64_t lastAdvanceFrame = -1;
    Ref<Sequence> moveTween;
    Ref<Tween> moveABlockTween;
};
