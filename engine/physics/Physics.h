#pragma once
#include "engine/scene/Component.h"

// A box or sphere that rays, overlaps and triggers meet. Wider than what is seen where fingers aim.
class Collider : public Component {
public:
    enum class Shape : uint8_t { Box, Sphere };
    Shape shape = Shape::Box;
    // Local; a sphere's diameter is size.x. Changed later on, they count from the next fixed step.
    Vector3 center{0}, size{1};
    bool isTrigger = false;  // tells both sides OnTriggerEnter, once per entry; one of the two needs a Body
    Bounds WorldBounds() const;

protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    friend class ColliderGrid;
    int place = -1;  // in the grid, while switched on
};

// Moves with its object and enters triggers, with all colliders on the object and below; without one,
// a collider only stands there. With a speed it flies by itself; with gravity it falls, and a ball then
// comes to rest on other colliders.
class Body : public Component {
public:
    float mass = 1, damping = 0, angularDamping = 0.05f;
    bool usesGravity = false;
    Vector3 velocity{0}, angularVelocity{0};  // units and radians a second
    void AddImpulse(Vector3 impulse);
    void AddTorqueImpulse(Vector3 impulse);

protected:
    void OnEnable() override;
    void OnDisable() override;
    void OnFixedStep() override;
};

struct Ray {
    Vector3 origin{0}, direction{0, 0, 1};
};
struct RayHit {
    Collider* collider = nullptr;
    Vector3 point{0}, normal{0};
    float distance = 0;
};

// Questions about the colliders' present poses. Rays skip inactive objects, disabled colliders, layer 2 and a collider
// in which they start. Triggers are met like all others.
class Physics {
public:
    static constexpr int IgnoreRaycastLayer = 2;
    static bool Raycast(Ray ray, float distance, RayHit* hit = nullptr, uint32_t layers = ~0u);  // the nearest
    static std::vector<RayHit> RaycastAll(Ray ray, float distance, uint32_t layers = ~0u);  // up to 32, nearest first
};
