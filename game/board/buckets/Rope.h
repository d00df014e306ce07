#pragma once
#include "engine/base/Math.h"
#include "game/fwd.h"

// Ties two buckets: they leave together. The first of the two shows the rope, whose ends follow the lids.
struct Rope {
    Ref<Bucket> connectedBucket;                // set on both; none once they have left
    Ref<Object> ropeRenderer;                   // stands in the middle between them
    Ref<MeshRenderer> ropeSkinnedRenderer;      // shape 0 follows the left bucket's lid, 1 the right one's
    Vector2 openCloseValue{0};                  // weights for a closed and for an open lid

    void Initialize(Bucket* newBucket) { bucket = newBucket; }
    void Stretch();                             // from its bucket to the partner, however they stand
    void FollowBuckets();                       // one of them is on its way over the board …
    void FollowLids();                          // … and may have changed sides with the other
    bool IsLeftEnd() const;                     // of two buckets in one column the rear one is left
    void SetLeftBlendShape(float lidWeight, float duration);    // 0 open, 100 closed
    void SetRightBlendShape(float lidWeight, float duration);
    void AnimateToZero() { MoveToHeight(0); }   // the whole rope, up to open lids …
    void AnimateToHundred() { MoveToHeight(-0.25f); }           // … and down to closed ones
    void SetToZero();

private:
    Rope& Shown();                              // of the two records the one with the display
    void MoveToHeight(float height);
    void FollowLid(int shape, float lidWeight, float duration);
    Bucket* bucket = nullptr;
};
