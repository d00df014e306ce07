#pragma once
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"
#include "game/fwd.h"

// Waits under a bucket; once that one has left, a block rises and closes the cell. Placed by the level builder.
class ObstacleBlocker : public Component {
public:
    void Initialize(Bucket* bucket, Grid* sourceGrid);
    void ReleaseGridBlockImmediate();           // the caller then destroys it
    Bucket* TrackedBucket() const;              // on its cell now, or none
    Grid* SourceGrid() const { return _sourceGrid; }
    bool IsLockActive() const { return _isLocked; }             // the block has risen

protected:
    void OnDestroy() override;

private:
    friend struct TypeTableOf<ObstacleBlocker>;
    void OnSourceGridBucketChanged(Grid* grid, Bucket* previousBucket);
    void BeginFinalizeWhenSourceGridVacated();
    Routine CoFinalizeWhenSourceGridVacated();
    void LockSourceGrid();
    void SetParticleActive(bool isActive);
    void PlayRiseAnimation();

    Ref<MeshRenderer> risingBlockSkinnedMesh;   // shape 0: sunk at 100, risen at 0
    std::vector<Ref<Particles>> _particleSystems;               // play while it waits
    float animationDuration = 0.3f;             // seconds
    Ease animationEase = Ease::OutBack;
    Ref<Grid> _sourceGrid;
    Ref<Bucket> _leaving;                       // that stood there last
    Ref<Tween> _blendshapeTween;
    bool _isLocked = false;
};
