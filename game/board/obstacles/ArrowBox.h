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
    void OnTakenAway(Bucket*) override {}       // the arrow goes along

    Ref<Object> visualRoot;                     // the arrow, which turns and shrinks; set by the template

protected:
    friend struct TypeTableOf<ArrowBox>;
    void OnLateFrame() override;
    void OnDestroy() override;

private:
    Object* Visual() const { return visualRoot ? visualRoot.Get() : object; }
    void OnTargetBucketChanged(Grid*, Bucket*) { RefreshTargetWatch(); }
    void OnMoveDone() { RefreshTargetWatch(); }             // a barrier or a light may have opened the cell
    void RefreshTargetWatch();
    bool IsTargetCellVacated() const;
    bool LetGo();                               // false when it has done so before
    void Resolve();
    void PlayDisappearAndDestroy();
    void UnregisterListeners();

    Ref<Grid> _hostGrid, _targetGrid;
    Ref<Bucket> _hostBucket;
    bool _resolved = false;
    uint32_t _bucketPose = 0;                   // that it has followed
};
