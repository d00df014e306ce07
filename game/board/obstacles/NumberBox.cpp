/*
 * Runs a machine that covers buckets and opens after a set number of buckets have been cleared.
 * Each bucket that starts to go sends out an orb, and the counter falls only when an orb arrives.
 * At zero the machine opens, lets its buckets grow back and releases them, then removes itself. It
 * listens on the shared bus until it is saturated or destroyed.
 */
#include "game/board/obstacles/NumberBox.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/flow/BusSystem.h"
#include "game/flow/SoundManager.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"

TYPE_TABLE(NumberBox, CounterBox, FIELD(rotatePart), FIELD(openPart));

void NumberBox::Initialize(LevelBase* levelBase, Grid* originGrid, int number) {
    Cover(levelBase, originGrid);
    counter = number;
    UpdateCounterText();
    BusSystem::OnBucketDestroyStarted->Add(this, &NumberBox::OnBucketDestroyStarted);
}

void NumberBox::OnStart() {
    // Only the height is zero, so Open needs to bring back nothing but y.
    for (Bucket* bucket : blockedBuckets)
        if (bucket) bucket->object->SetLocalScale({1, 0, 1});   // flat below the machine
}

void NumberBox::OnDestroy() { BusSystem::OnBucketDestroyStarted->Remove(this, &NumberBox::OnBucketDestroyStarted); }

void NumberBox::OnBucketDestroyStarted(Bucket* bucket) {
    SpawnOrb(bucket, 0.3f);
    // Later buckets then send no orbs here.
    if (IsSaturated()) BusSystem::OnBucketDestroyStarted->Remove(this, &NumberBox::OnBucketDestroyStarted);
}

void NumberBox::OnOrbReached(Vector3) {
    // Orbs may arrive in quick succession; finishing the running punch first keeps the next one
    // from starting at a swollen scale.
    Tweens::Complete(boxVisual);
    Tweens::PunchScale(boxVisual, Vector3(0.1f), 0.3f, 4, 0);
    Tweens::Complete(rotatePart);
    Tweens::LocalRotatePastFull(rotatePart, {0, 360, 0}, 0.3f);
    PlayEffect(orbPlaceParticle);
    // With 2 left, the second orb opens it; a further one finds 0 and cannot open it twice.
    if (counter > 0 && --counter == 0) Open();
    UpdateCounterText();
}

void NumberBox::Open() {
    PlayEffect(destroyParticle);
    SoundManager::Play("Unlock");
    Tweens::LocalRotate(openPart, {-130, 0, 0}, 0.3f);
    Tweens::Complete(boxVisual);
    Tweens::Scale(boxVisual, 0, 0.5f).SetEase(Ease::InBack).OnComplete([] { LookAtBoardAgain(); });
    // Leaves time for the 0.5 second shrink to end first.
    CallLater(1, [this] { object->Destroy(); });
    for (Bucket* bucket : blockedBuckets)
        if (bucket) Tweens::ScaleY(bucket->object, 1, 0.3f).SetDelay(0.3f);           // not through the machine
    ReleaseBuckets();
}

// ---- the builder's part

void LevelManager::SpawnNumberBoxes(LevelBase* levelBase, const LevelData& levelData) {
    const auto* prefab = levelData.numberBoxes.empty() ? nullptr : LoadAsset<Template>("Prefabs_New/NumberBox");
    for (const NumberBoxData& data : levelData.numberBoxes) {
        Grid* origin;
        if (auto* box = CoveringBox::Spawn<NumberBox>(levelBase, prefab, "Number box", data.row, data.column, origin))
            box->Initialize(levelBase, origin, data.number);
    }
}
