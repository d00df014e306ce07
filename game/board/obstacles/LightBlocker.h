#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

class LightBlockerVisualTransitions;
struct LightData;

// A traffic light: holds its cell while red, turns yellow when the cells it watches are free, and green
// with its whole group. Placed by the level builder.
class LightBlocker : public Component, public IBucketBlocker {
public:
    enum class LightBlockPhase : int32_t { BlockingRed, WatchClearYellow, ResolvingGreen };

    // All lights of the level are placed before the first one looks at its neighbours.
    void Initialize(int groupId, int watchMask, int watchRowDelta, int watchColumnDelta, Grid* grid);
    void OnMoveDoneRefresh();
    static std::vector<Vector2Int> WatchedCells(const LightData& data);  // (row, column); some may be off the board
    static void NotifyBlockingRedWatchesMayHaveChanged();  // whoever frees a cell without a move
    void BeginGreenResolve();  // its whole group is yellow
    void ForceReleaseAndDestroy();  // at once; may be called twice
    bool BlockMoveABucket() const override { return true; }

    LightBlockPhase Phase = LightBlockPhase::BlockingRed;

protected:
    void OnDestroy() override;

private:
    friend struct TypeTableOf<LightBlocker>;
    static int NormalizeWatchMask(int watchMask, int watchRowDelta, int watchColumnDelta);
    void ResolveVisualReferences();
    void ShowStand();
    void ShowWatchedCells();
    bool IsWatchCellClear() const;
    bool IsNeighborCellClear(Vector2Int step) const;
    void OnOwnCellChanged(Grid*, Bucket*) { ShowStand(); }
    void OnWatchedCellChanged(Grid* cell, Bucket* previousBucket);
    Routine LookAgainAtEndOfFrame();
    void PlaySquashThenDestroy();
    void FinishDestroy();
    void LeaveLevel();
    void ReleaseBucketBlock();

    // Set by the template, or found below "ModelHolder".
    Ref<Object> visualScaleRoot, redVisual, yellowVisual, greenVisual;
    Ref<Object> stand;  // on a cell without a bucket; set by the template
    Ref<Object> watchMarks;  // one towards each neighbour: front, back, right, left; set by the template
    Ref<LightBlockerVisualTransitions> _visualFx;
    int _groupId = 0;
    int _watchMask = 0;
    Ref<Grid> _occupiedGrid;
    Ref<Bucket> _blockedBucket;
    bool _released = false;  // cell and bucket have been given back
    Vector3 _initialScale{1};
    Ref<Tween> _scaleTween;
};
