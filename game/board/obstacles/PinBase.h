#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"
#include "game/level/Directions.h"

// A bar across some cells, held by the bucket behind its base; slides out when that one leaves.
// Placed by the level builder.
class PinBase : public Component {
public:
    void SetPinDirection(PinDirection direction);               // looks for the holding bucket too
    void SetPinCount(int count) { pinCount = count; }
    void SetPinActive(bool active);             // false: it slides out
    bool IsSlidingOut() const { return isSlidingOut; }
    void FindAndAssignOppositeBucket();
    void AssignOppositeBucket(Bucket* bucket);
    static Bucket* FindBucketAtPosition(Vector3 worldPosition); // the nearest within 0.5, or none

    PinDirection pinDirection = PinDirection::None;
    int pinCount = 0;                           // of parts
    Ref<Bucket> oppositeBucket;                 // the one that holds it
    std::vector<Ref<BoosterBlock>> boosterBlocks;               // one on each part
    std::vector<Ref<Bucket>> blockedBuckets;    // beside its parts
    std::vector<Ref<Grid>> pinPartGrids;        // under its parts

protected:
    void OnStart() override;

private:
    bool isSlidingOut = false;
    Routine HoldBlocks();
    void SetupOppositeBucketClickEvent();
    void OnOppositeBucketChanged(Grid* grid, Bucket* previousBucket);
    void AnimatePinBeforeDeactivate();
    void Retracted();
    Vector3 GetMoveDirection() const;           // back into the place of the holding bucket
};
