#pragma once
#include "engine/physics/Physics.h"

// What a collider fills in the world: a turned box, or a ball.
struct Solid {
    Vector3 center{0};
    Vector3 half[3] = {};  // from the center to three faces; a ball's radius is the length of the first
    bool isBall = false;

    static Solid Of(const Collider& collider);
    Bounds Around() const;
    bool Meets(const Solid& other) const;
    Vector3 PushOut(const Solid& ball) const;  // the shortest way by which a ball leaves this; 0 when they don't meet
    // The ray's direction has length 1; not from inside.
    bool IsHitBy(const Ray& ray, float longest, RayHit& hit) const;
};
