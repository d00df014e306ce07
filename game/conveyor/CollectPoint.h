#pragma once
#include "game/conveyor/BeltGate.h"

struct GameDatas;

// Stands across the belt beside the slots: each ball that passes may jump into a bucket of its colour.
// Part of the gameplay scene.
class CollectPoint : public BeltGate {
public:
    void ResetPitchCounter();
    void OnPointPassed(Object* point) override;

    static Bucket* BucketFor(BallTypes colour);  // a partly filled one first, else the first in slot order

protected:
    void OnStart() override;
    void OnFrame() override;

private:
    struct Flight {
        Ref<Object> unit, place;  // place: a ball point of the bucket
        Ref<Bucket> bucket;
        Ref<MeshRenderer> look;                 // of the unit
        Vector3 start{0}, end{0};
        float hop = 0;  // how much higher it is seen half-way
        float time = 0;  // seconds since the start
    };
    struct RestingScale {
        Ref<Object> visual;
        Vector3 scale{1};
    };

    Routine OpenAfterFirstFrame();
    void Miss();
    std::vector<Object*> TakeUnits(Object* point, Ball* ball) const;
    void SendUnits(const std::vector<Object*>& units, Bucket* bucket);
    Vector3 RestingScaleOf(Object* visual);
    void Land(const Flight& flight);
    void PulseBucket(Bucket* bucket);
    void EndPulse(Object* visual);
    void AskForFail();

    bool isOpen = false;  // once the scene has settled
    std::vector<Flight> flights;
    std::vector<RestingScale> originalScales;  // of bucket visuals, before any pulse
    int totalCollectedBalls = 0;  // units since the last miss; raises the sound's pitch
    int consecutiveCollectedBuckets = 0;  // buckets filled since the last miss
    bool checkFailCondition = false;  // the next landing asks whether the level is lost
    Ref<Tween> pulse;  // of the bucket that took the last unit
};
