/*
 * Listens to the bus while enabled and answers with sound, haptics and particles. A full bucket
 * starts Close, which waits on its own while OnFull goes on to look for other buckets, so the
 * confetti doesn't wait for the lid.
 */
#include "game/level/BucketFeast.h"
#include "engine/async/Routine.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "game/board/buckets/Bucket.h"
#include "game/flow/BusSystem.h"
#include "game/flow/SoundManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/LevelBase.h"
#include <algorithm>

TYPE_TABLE(BucketFeast, Component);

static constexpr float LidSeconds = 0.12f;      // from the last ball until the lid meets the rim

void BucketFeast::OnEnable() {
    BusSystem::OnBucketJump->Add(this, &BucketFeast::OnLanded);
    BusSystem::OnBucketDestroyStarted->Add(this, &BucketFeast::OnFull);
}

void BucketFeast::OnDisable() {
    BusSystem::OnBucketJump->Remove(this, &BucketFeast::OnLanded);
    BusSystem::OnBucketDestroyStarted->Remove(this, &BucketFeast::OnFull);
}

void BucketFeast::OnLanded() { SoundManager::Play("BucketLand"); }

void BucketFeast::OnFull(Bucket* bucket) {
    Close();
    const LevelBase* level = LevelBase::instance.Get();
    if (!level) return;
    // The full bucket is left out by hand, so the answer doesn't depend on whether it is already
    // marked as in destruction.
    const auto isWaiting = [bucket](const Bucket* each) {
        return each && each != bucket && each->object->IsActive() && !each->isInDestruction();
    };
    // Also true for an empty list. Empty entries, inactive buckets and those being destroyed don't
    // hold the confetti back.
    if (std::none_of(level->buckets.begin(), level->buckets.end(), isWaiting))
        FXPoolManager::PlayFX("particles/LastBucket", Position(), Quaternion(1, 0, 0, 0), nullptr, 4);
}

Routine BucketFeast::Close() {
    co_await Seconds(LidSeconds);
    SoundManager::Play("BucketClose");
    Haptics::Play(Haptic::Medium);
}
