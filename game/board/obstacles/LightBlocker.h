#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

// A traffic light: holds its cell while red, turns yellow when the cells it watches are free, and green
// with its whole group. Placed by the level builder.
class LightBlocker : public Component, public IBucketBlocker {
public:
    enum class LightBlockPhase : int32_t { BlockingRed, WatchClearYellow, ResolvingGreen };

    void Initialize(int groupId, int watchMask, int watchRowDelta, int watchColumnDelta, Grid* grid);
    void OnMoveDoneRefresh();
    static void NotifyBlockingRedWatchesMayHaveChanged();       // whoever frees a cell without a move
    void ForceReleaseAndDestroy();              // at once; may be called twice
    bool BlockMoveABucket() const override { return true; }

    LightBlockPhase Phase = LightBlockPhase::BlockingRed;
};
