#include "game/flow/lives/LifeAnimationUI.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/ui/Sprite.h"
#include "game/flow/SoundManager.h"
#include "game/flow/lives/LifeSystem.h"

TYPE_TABLE(LifeAnimationUI, Component, FIELD(coinTargetPoint), FIELD(flight));

PerRun<Ref<LifeAnimationUI>> LifeAnimationUI::Instance;

void LifeAnimationUI::OnWake() { flight.icon = LoadAsset<Sprite>("heart"); }

void LifeAnimationUI::OnStart() {
    if (!LifeSystem::Instance) return;
    LifeSystem::Instance->OnLivesChanged.Add(this, &LifeAnimationUI::OnLivesChanged);
    LifeSystem::Instance->OnLivesRefilled.Add(this, &LifeAnimationUI::SpawnCoinsAnimate);
}

void LifeAnimationUI::SetStarterAndTargeter(Object* start, Object* target) {
    starter = start;
    targeter = target;
}

void LifeAnimationUI::SpawnCoinsAnimate() {
    const Ref<Object> from = std::exchange(starter, nullptr), given = std::exchange(targeter, nullptr);
    const Ref<Object> to = given ? given : coinTargetPoint;
    if (!from || !to) return;
    flight.Fly(object, from, to, 5, [to](int landed) {
        SoundManager::Play("Collect");
        if (landed == 1 && to) PulseCounter(to);
    });
}
