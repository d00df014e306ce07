#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

class ConveyorSpeedIngameOfferController;

// One rocket of the win streak: it flies in from beyond the display and fills its bucket. From Prefabs/StreakRocket.
class CoreStreakRocket : public Component {
public:
    void Initialize(Bucket* newTarget, float delay, const Object* camera, Callback<void()> newOnComplete);

    Ref<Object> visuals;                        // a flat picture whose nose points up
    std::string impactParticle;

private:
    void FaceTheWay(Quaternion view);
    void OnReached();

    Ref<Bucket> target;
    Callback<void()> onComplete;
    Vector3 prevPos{0};
};

// After several wins in a row, rockets fill some buckets at the start of a level. Part of the gameplay scene.
class CoreStreakInGame : public Component {
public:
    void CheckRockets(LevelBase* levelBase);
    bool IsFiring() const { return rocketCount > 0; }

    // Set in the scene file.
    const Template* rocketPrefab = nullptr;
    Ref<CanvasGroup> group;                     // the banner
    Ref<Object> textRectT, rocketParent;
    Ref<Label> rocketCountText;
    Ref<ConveyorSpeedIngameOfferController> conveyorSpeedOffer;  // its tutorial comes first

private:
    Routine Fire(Ref<LevelBase> level, int rockets);
    void Launch(LevelBase* level, int rockets);
    float ShowBanner(int rockets);
    void OnRocketCompleted();

    int rocketCount = 0;                        // still to arrive
    std::vector<Vector3> bucketPoses;
    Ref<Tween> camShake;
};
