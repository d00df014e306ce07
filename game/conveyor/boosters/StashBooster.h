#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// A tray beside the first slot that takes all balls of one colour off the main belt and hands them to buckets of that
// colour as they come. BoosterManager makes it; it stays until it is empty. There is never more than one.
class StashBooster : public Component {
public:
    static bool IsActive();                     // until it has gone from view
    static bool IsGathering();
    static int UnitsHeld();
    static int UnitsFor(const Bucket* bucket);  // of its colour
    static void HandTo(Bucket* bucket);         // as many as it still takes, wherever it stands
    static std::vector<int> Surplus();          // by colour: units on the main belt that no slot bucket needs

    void Initialize();
    void PlaceBallsInBucket(Bucket* targetBucket);
    Vector3 GetTargetLocalPosition(int ballID) const;
    Vector3 GetTargetWorldPosition(int ballID) const;

    BallTypes currentType = BallTypes::None;

    // Set by the template.
    Ref<Object> ballParent, pivot, visual;
    float ballRadius = 0.14f;                   // half the distance between balls of the heap

protected:
    void OnDestroy() override;

private:
    Routine Arrive();
    void GatherBalls();
    void OnAnimationEnded();
    void OnBucketJumped();
    void OnNewAreaAdded(Area*) { MakeRoom(); }
    void OnAreaRemoved(Area*) { MakeRoom(); }
    void MakeRoom();
    void Listen(bool listens);
    void Disappear();

    std::vector<Ref<Object>> balls;             // the top of the heap is last
    bool isGathering = true;
    Ref<Tween> scaleTween;
};
