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

    void Initialize(Bucket* newBucket);  // once the whole board stands: other elements decide what it may be and cover
    bool BlockMoveABucket() const override { return true; }
    void MovingToArea();
    bool IsAboutToRelease() const override { return isOpening; }
    void Cleanup() { ReleaseCovered(); }  // when the bucket goes: a half may, before its lid has gone

private:
    std::string GetHostConflict() const;  // why the bucket can't be a send box; empty if it can
    void CoverNeighbours();
    int LidLength() const;
    void SpawnVisual();
    void ReleaseCovered();
    void Uncover();

    Bucket* bucket = nullptr;
    bool isOpening = false;  // its lid is about to go
    Ref<SendBoxVisual> visual;
    std::vector<Ref<Bucket>> coveredBuckets;
};
