#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/flow/coins/IconFlight.h"

// Flies hearts from a button to the counter of lives, the next time lives change after it was armed.
class LifeAnimationUI : public Component {
public:
    static PerRun<Ref<LifeAnimationUI>> Instance;
    void SetStarterAndTargeter(Object* start, Object* target);  // no target: the usual counter
    void SpawnCoinsAnimate();

    Ref<Object> coinTargetPoint;                // set in the scene file
    IconFlight flight;

protected:
    friend struct TypeTableOf<LifeAnimationUI>;
    void OnWake() override;
    void OnEnable() override { Instance = this; }           // of several, the one that came into view last
    void OnStart() override;

private:
    void OnLivesChanged(int) { SpawnCoinsAnimate(); }
    Ref<Object> starter, targeter;
};
