#include "game/board/obstacles/CounterBox.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/flow/SoundManager.h"
#include <algorithm>

TYPE_TABLE(CounterBox, Component, FIELD(boxVisual), FIELD(orbGoal), FIELD(numberText), FIELD(orbPrefab),
    FIELD(orbPlaceParticle), FIELD(destroyParticle));

void CounterBox::UpdateCounterText() {
    if (numberText) numberText->SetText(std::to_string(std::max(counter, 0)));
}

void CounterBox::PlayEffect(Object* effect) {
    if (!effect) return;
    effect->SetActive(true);
    Particles::RestartAll(effect);
}

// It hops out of the bucket, then shoots over to the box.
void CounterBox::SpawnOrb(const Bucket* from, float flightSeconds, std::string_view arrivalSound) {
    activeOrbCount++;
    const Vector3 start = from->Position() + Vector3(0, 0.4f, 0), way = Position() - start;
    const Vector3 hop = start + Vector3(Random::Range(-0.1f, 0.1f), 0, Random::Range(-0.1f, 0.1f));
    const Ref<Object> orb = Need(orbPrefab).Create(start, Quaternion(1, 0, 0, 0));
    TintOrb(orb);
    orb->SetLocalScale({1, 0, 1});
    Tweens::NewSequence()
        .Append(Tweens::ScaleY(orb, 1, 0.3f).SetEase(Ease::OutBack))
        .Join(Tweens::Jump(orb, hop, 1, 1, 0.4f))
        .Append(Tweens::Move(orb, orbGoal->Position(), flightSeconds).SetEase(Ease::InCubic))
        .SetTarget(orb)                         // the level may be left while it flies
        .OnComplete([self = Ref<CounterBox>(this), orb, sound = std::string(arrivalSound), way] {
            if (Object* ball = orb->Find("Ball")) ball->SetActive(false);
            Particles::StopAll(orb);            // the trail fades by itself
            Tweens::DelayedCall(2, [orb] {
                if (orb) orb->Destroy();
            });
            if (!sound.empty()) SoundManager::Play(sound);
            if (!self) return;
            self->activeOrbCount--;
            self->OnOrbReached({way.x, 0, way.z});
        });
}
