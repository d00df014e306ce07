#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

// A lift under up to four cells: when all are empty, the buckets that wait below rise into them.
// Placed by the level builder; gone once it has risen.
class ElevatorBase : public Component, public IBucketBlocker {
public:
    void SetElevatorSize(int newWidth, int newHeight);
    void SetElevatorGroup(bool newIs2x2);
    void SetElevatorColors(const std::vector<BallTypes>& colors);
    void StoreOriginalBucketData();
    bool BlockMoveABucket() const override { return true; }

    int width = 2, height = 1;
    bool is2x2 = false;
    BallTypes bucketColor = BallTypes::Red;     // beyond the list of colours
    std::vector<Ref<Grid>> elevatorGrids;
    std::vector<Ref<Bucket>> underBuckets;      // held until they have risen
};
