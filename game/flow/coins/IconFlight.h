#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Ref.h"
#include "engine/fwd.h"

// Coins or hearts that fly in a small swarm from where they were won to their counter. Each owner of a flight has its
// own seconds and sizes.
struct IconFlight {
    const Sprite* icon = nullptr;               // none: a coin
    float coinAnimationDuration = 0.5f;         // the way itself
    float coinBounceDuration = 0.3f;            // until it has its size
    float coinFadeInDuration = 0.2f;
    float coinScaleStart = 0.3f, coinScaleEnd = 0.5f;
    float coinRotationSpeed = 720;              // degrees on the way
    float arc = 0.3f;                           // how far the way bends, as a share of its length

    // The icons lie on the layer, which an end of its life takes with it. onLanded hears how many have landed.
    void Fly(Object* layer, const Object* from, const Object* to, int count, Callback<void(int landed)> onLanded) const;
};

// It has taken something: it grows and shrinks in turn, and its size comes back exactly.
void PulseCounter(Object* counter, int legs = 5, float legSeconds = 0.06f);
