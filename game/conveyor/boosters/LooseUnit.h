#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Math.h"
#include "game/fwd.h"
#include <vector>

// One of the five units of a ball that a booster has taken off a belt. It is nobody's child until it flies, so that
// neither the collect point nor an arm takes it for a ball of the belt. Its place in a bucket is taken with the
// promise.
struct LooseUnit {
    using Way = Callback<Vector3(Vector3 from, Vector3 to, float part)>;

    Ref<Object> ball;
    Ref<Object> holder;  // where it lay; those of an arm may go
    Ref<Bucket> bucket;  // once it is promised
    Ref<Object> place;

    static constexpr int OfBall = 5;
    static std::vector<LooseUnit> Split(Ball* beltBall);  // the ball goes; what was hidden shows
    bool PromiseTo(Bucket* target);  // false when it has no free place
    void Ride(float seconds) const;  // along with its holder

    // Both ends are looked up on the way: belts run and buckets move.
    Tween& FlyTo(Object* parent, Vector3 localPlace, float seconds, Way way) const;
    Tween& FlyIn(float seconds, Way way, Callback<void()> onLanded = nullptr) const;  // counts as it lands
    static Way Arc(float height);
};

// The balls of the belts, arms included, that would go into this bucket: as many as fit in whole.
std::vector<Ball*> BallsToTakeFor(Bucket* bucket);
// Takes them and promises all their units to it. The name is for the log.
std::vector<LooseUnit> TakeBallsFor(Bucket* bucket, const char* booster);
float RisingPitch(size_t index, size_t count);  // of the collect sound
