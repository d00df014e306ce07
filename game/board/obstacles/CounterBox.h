#pragma once
#include "engine/tween/Tween.h"
#include "game/board/obstacles/CoveringBox.h"

// A box over four cells with a number on it. What the player does elsewhere sends orbs to it; each takes
// one off, and the last one opens the box. What a colour box and a number box have in common.
class CounterBox : public CoveringBox {
public:
    bool IsAboutToRelease() const override { return counter > 0 && IsSaturated(); }
    int OrbsNeeded() const { return counter; }

protected:
    friend struct TypeTableOf<CounterBox>;
    bool IsSaturated() const { return activeOrbCount >= counter; }      // enough are on their way
    void SpawnOrb(const Bucket* from, float flightSeconds, std::string_view arrivalSound = {});
    void UpdateCounterText();
    static void PlayEffect(Object* effect);     // one that the template keeps switched off
    virtual void TintOrb(Object*) {}
    virtual void OnOrbReached(Vector3 direction) = 0;           // level, the way it came

    int counter = 0;                            // orbs still needed
    int activeOrbCount = 0;                     // in flight

    // Set by the template
    Ref<Object> boxVisual, orbGoal;
    Ref<WorldText> numberText;
    const Template* orbPrefab = nullptr;
    Ref<Object> orbPlaceParticle, destroyParticle;
};
