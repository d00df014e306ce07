#pragma once
#include "engine/scene/Component.h"
#include <memory>

// Makes its object wobble like jelly when something hits it: it squashes, sways and twists, and its foot stays
// where it is. Costs nothing while it is at rest.
class JellyWobble : public Component {
public:
    struct Spring {
        float stiffness = 0, damping = 0, impulse = 0, max = 0, maxVelocity = 0;
    };
    struct Target;                              // a mesh that takes part

    JellyWobble();
    ~JellyWobble() override;
    void Build();                               // once; the first hit does it too
    void Hit(Vector3 worldDir, float strength); // no direction: it only squashes and twists
    bool IsAtRest() const { return sleeping; }

    static void Step(float& x, float& v, const Spring& spring, float dt);
    static float SoftLimit(float x, float maxNegative, float maxPositive);      // never quite reached
    static float Smooth(float x);

    // Set by the template
    std::vector<Ref<MeshRenderer>> deformTargets;               // none: all below the object
    std::vector<Ref<Object>> followTop;                         // ride on it
    Spring squash{130, 5.5f, 4.2f, 0.32f, 6};
    Spring sway{85, 3.8f, 2.6f, 0.38f, 4};
    Spring twist{110, 4.5f, 90, 8, 250};                        // degrees
    float maxStretch = 0.22f;
    float volumePreserve = 0.6f;                // how much wider it gets when it is lower
    float anchorHeight = 0.12f;                 // the part of its height that neither sways nor twists
    bool updateNormals = true;                  // else the light stays on it as at rest

protected:
    void OnFrame() override;

private:
    struct Follower {
        Ref<Object> object;
        Vector3 position;
        Quaternion rotation;
    };
    struct Slice {                              // what happens to all points of one height
        Vector2 turn{1, 0};                         // how far x goes to x and to z
        Vector2 offset{0};
    };
    void AddTarget(MeshRenderer& renderer);
    Slice SliceAt(float y) const;
    Vector3 Deform(Vector3 point) const;
    void Deform(Target& target) const;
    void ApplyPose();
    void ApplyRestPose();
    void PlaceFollowers();

    std::vector<std::unique_ptr<Target>> targets;
    std::vector<Follower> followers;
    Bounds bounds{Vector3(0), Vector3(0, 1, 0)};                // local, at rest
    Vector3 baseScale{1};
    Quaternion baseRotation{1, 0, 0, 0};
    bool built = false, sleeping = true;

    // Where each spring is and how fast it moves, and the pose that follows from them
    float sq = 0, sqVel = 0;                    // squash
    Vector2 sw{0}, swVel{0};                    // sway, to x and z
    float tw = 0, twVel = 0;                    // twist, in degrees
    float yScale = 1, xzScale = 1, twistAngle = 0;
    Vector2 swayOffset{0};
};
