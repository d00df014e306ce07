#pragma once
#include "engine/base/Ref.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"
#include "game/level/Directions.h"

// Its lid covers the two cells ahead. When the bucket leaves, a glove presses the button on the lid: the
// lid goes, and the target bucket with the same id is shot into a slot; see SendBoxDispatcher.
struct SendBox : Living, IBucketBlocker {
    static constexpr int COVER_LENGTH = 2;      // cells

    bool isSendBox = false;
    int id = 0;
    PinDirection direction = PinDirection::Forward;
    const Template* visualPrefab = nullptr;     // with a SendBoxVisual
    const Template* markerPrefab = nullptr;     // over the target
    const Template* springPrefab = nullptr;     // below it
    float springYOffset = 0.2f;
    float springYaw = 180;                      // degrees

    void Initialize(Bucket* newBucket);
    bool BlockMoveABucket() const override { return true; }
    void MovingToArea();
    void Cleanup();                             // when the bucket goes

private:
    std::string GetHostConflict(Bucket* host) const;            // why that bucket can't be a send box; empty if it can
    std::string WhyNotCovered(Bucket* neighbour) const;
    void CoverNeighbours();
    void SpawnVisual();
    void ReleaseCovered();
    void Uncover();

    Bucket* bucket = nullptr;
    Ref<SendBoxVisual> visual;
    std::vector<Ref<Bucket>> coveredBuckets;
};
