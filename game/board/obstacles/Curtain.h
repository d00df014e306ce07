#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

// Hangs before a block of buckets until enough others have been cleared. Placed by the level builder.
class Curtain : public Component, public IBucketBlocker {
public:
    void DecreaseCount();                       // a bucket anywhere has begun to go
    void UpdateCountText(int newCount);
    void SetActive(bool active);
    bool BlockMoveABucket() const override { return true; }

    int count = 1;                              // buckets to be cleared until it opens
    bool isActive = true;                       // until the last moment of its opening
    std::vector<Ref<Bucket>> curtainBuckets;    // none once it is open

protected:
    void OnStart() override;
};
