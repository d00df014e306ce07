#pragma once
#include "engine/async/Routine.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

// Fills a bucket in a slot straight from the belts. One for the run, beside the BoosterManager.
// A fill costs a booster only when a ball moves.
class FillABucketManager : public Component {
public:
    static PerRun<Ref<FillABucketManager>> instance;

    void FillABucket(Bucket* bucketToFill, bool consumeInventory);              // the balls jump across
    void FillABucketAnimation(Bucket* bucketToFill, bool consumeInventory);     // in the middle of the screen

    static bool TryGetBestFillableBucket(Bucket*& bucket);      // for a continue: one with balls left, else any
    static bool IsFillable(const Bucket* bucket);
    static bool HasAvailableBallsForFill(Bucket* bucket);  // a fill would move at least one
    static std::vector<Ball*> GetBallsInBucket(const Bucket* bucket);
    static bool IsBallInAnyBucket(const Ball* ball);

    void ActivateFillBoosterParticles();        // marks the buckets in the slots
    void DeactivateFillBoosterParticles();
    void ShiftConveyor(float delay);            // the arms close their gaps; the last call counts
    void CheckAndUpdateTutorial();

protected:
    void OnWake() override;

private:
    void FinishFill(bool consumeInventory, float shiftDelay);

    Routine shiftConveyorRoutine;
};
