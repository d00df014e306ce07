#include "game/board/buckets/Crate.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/flow/SoundManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/LevelBase.h"
#include <algorithm>

RECORD_TABLE(Crate, FIELD(crateRenderer), FIELD(crateCountText), FIELD(crateMeshes));

void Crate::Initialize(Bucket* newBucket) {
    bucket = newBucket;
    startCrateCount = crateCount;
    UpdateCrateMeshes();
}

void Crate::SetCrateCount() {
    if (crateCountText) crateCountText->SetText(std::to_string(crateCount));
    UpdateCrateMeshes();
}

// One of five stages of damage: from whole to nearly broken, however many knocks the crate takes.
static int StageOf(int count, int startCount) {
    if (count < 1 || startCount < 1) return -1;
    const int knocks = std::max(startCount - count, 0);
    if (startCount > 5) return std::min(int(float(knocks) / (float(startCount) / 5)), 4);
    static constexpr int stageAfter[6][5] = {{}, {0}, {0, 2}, {0, 2, 4}, {0, 1, 2, 4}, {0, 1, 2, 3, 4}};
    return stageAfter[startCount][knocks];
}

void Crate::UpdateCrateMeshes() {
    const int shown = StageOf(crateCount, startCrateCount);
    for (int stage = 0; stage < int(crateMeshes.size()); stage++)
        if (Object* mesh = crateMeshes[size_t(stage)]) mesh->SetActive(stage == shown);
}

void Crate::DecreaseCount() {
    crateCount--;
    SetCrateCount();
    FXPoolManager::PlayFX("particles/CrateParticle", bucket->Position() + Vector3(0, 0.5f, 0));
    SoundManager::Play("CrateHit");
    if (crateCount > 0) return;
    isCrate = false;
    SoundManager::Play("CrateBreak");
    if (crateRenderer) crateRenderer->SetActive(false);
    bucket->SetAroundBuckets();
}

void Bucket::DecreaseCrateCount() {
    LevelBase* level = LevelBase::instance.Get();
    if (!level) return;
    for (size_t i = 0; i < level->buckets.size(); i++) {
        Bucket* bucket = level->buckets[i];
        if (!bucket || !bucket->crate.isCrate) continue;
        LogInfo("Crate bulundu, count azaltılıyor...");
        bucket->crate.DecreaseCount();
        bucket->CountHeldBalls();
    }
}
