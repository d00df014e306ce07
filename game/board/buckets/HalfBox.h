#pragma once
#include "game/fwd.h"

// One half of a box: it collects nothing until the other half of its colour joins it in its slot.
struct HalfBox {
    bool isHalf = false;
    bool isOtherHalf = false;                   // which of the two; only different ones fit
    Ref<Bucket> otherHalfBucket;                // on its way into this one's slot
    Ref<Object> halfRoot;
    Ref<Object> mainBucketVisual, mainBucketGlassVisual;        // the whole box and its lid
    Ref<Object> mainBucketFloor;                // seen in it while it is sunk
    Ref<Object> halfBucketVisual, otherHalfBucketVisual;

    void Initialize(Bucket* newBucket);
    bool IsSuitable(const Bucket* other) const;
    void UpdateColor(const Material* material);
    void Merged();
    Object* ActiveHalf() const { return isOtherHalf ? halfBucketVisual : otherHalfBucketVisual; }

private:
    void ShowWhole(bool isWhole);
    Bucket* currentBucket = nullptr;
};
