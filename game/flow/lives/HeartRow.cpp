#include "game/flow/lives/HeartRow.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/scene/Run.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Image.h"
#include "game/flow/SoundManager.h"
#include "game/flow/lives/LifeSystem.h"
#include <algorithm>

TYPE_TABLE(HeartRow, Component, FIELD(redHeartSprite), FIELD(grayHeartSprite), FIELD(goldHeartSprite),
    FIELD(goldHeartEmptySprite), FIELD(heartsWaveStartDelay), FIELD(heartsWaveStagger), FIELD(heartsWaveDuration),
    FIELD(heartsWaveHeight), FIELD(heartsWaveJumps));

void HeartRow::OnEnable() {
    LifeSystem* lives = LifeSystem::Instance;
    if (lives) lives->OnLivesChanged.Add(this, &HeartRow::UpdateHearts);
    shownLives = lives ? lives->GetCurrentLives() : 0;
    UpdateHearts(shownLives);
}

void HeartRow::OnDisable() {
    if (LifeSystem::Instance) LifeSystem::Instance->OnLivesChanged.Remove(this, &HeartRow::UpdateHearts);
    Tweens::Kill(this, true);
}

void HeartRow::UpdateHearts(int currentLives) {
    if (currentLives > shownLives) SoundManager::Play("Collect");
    if (!Run::Current()->IsPaused()) shownLives = currentLives;  // a pause takes one, and the return gives it back
    const int most = LifeSystem::Instance ? LifeSystem::Instance->GetMaxLives() : 0;
    Tweens::Kill(this, true);
    for (int i = 0; i < object->ChildCount(); i++) {
        Object* heart = object->Child(i);
        heart->SetActive(i < (most < 1 ? LifeSystem::DefaultMaxLives : most));
        const bool isUsual = i < LifeSystem::DefaultMaxLives, isFull = i < currentLives;
        Need<Image>(heart).sprite = isUsual  ? isFull ? redHeartSprite : grayHeartSprite
                                    : isFull ? goldHeartSprite
                                             : goldHeartEmptySprite;
    }
    wave.Stop();
    wave = Wave();
}

Routine HeartRow::Wave() {
    const int legs = 2 * std::max(heartsWaveJumps, 1);
    co_await UnscaledSeconds(heartsWaveStartDelay);  // by then the layout has given them their places
    for (int i = 0; i < object->ChildCount(); i++)
        Tweens::LocalMoveY(
            object->Child(i), object->Child(i)->LocalPosition().y + heartsWaveHeight, heartsWaveDuration / float(legs))
            .SetLoops(legs, Loop::Yoyo)
            .SetDelay(heartsWaveStagger * float(i))
            .SetUnscaled()
            .SetTarget(this);
}
