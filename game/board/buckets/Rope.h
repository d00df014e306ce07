#pragma once
#include "engine/base/Math.h"
#include "game/fwd.h"

// Ties two buckets: they leave together. The first of the two shows the rope, which follows both lids.
struct Rope {
    Ref<Bucket> connectedBucket;                // set on both; none once they have left
    Ref<Object> ropeRenderer;
    Ref<MeshRenderer> ropeSkinnedRenderer;      // shape 0 follows the left bucket's lid, 1 the right one's
    Vector2 openCloseValue{0};                  // weights for a closed and for an open lid

    void Initialize(Bucket* newBucket) { bucket = newBucket; }
    void SetLeftBlendShape(float lidWeight, float duration);    // 0 open, 100 closed
    void SetRightBlendShape(float lidWeight, float duration);
    void AnimateToZero();
    void AnimateToHundred();
    void SetToZero();

private:
    Bucket* bucket = nullptr;
};
