#pragma once
#include "game/fwd.h"

// The bucket carries a second one of another colour, which fills and goes first.
struct MultiBox {
    bool isMultiBox = false;                    // set on both buckets
    BallTypes boxColor = BallTypes::None;       // of the inner one
    Ref<Bucket> bucket;                         // the inner one; set by the template
    Ref<Bucket> mainBucket;                     // the outer one, on both

    void Initialize(Bucket* outerBucket);
    Bucket* MultiBucket() const { return bucket; }
    Bucket* InnerBucket() const { return isMultiBox ? bucket : nullptr; }  // none in the inner one itself
    Bucket* MainBucket() const { return mainBucket; }
};
