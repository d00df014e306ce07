/*
 * Keeps a crate over a block of two by two cells until three buckets have left cells beside it.
 * Initialize covers the block and subscribes to its neighbours; their events reach
 * OnGridBucketChanged, which throws off a plank and counts down. At zero Break ends the
 * subscriptions, frees the covered buckets and lets the crate shrink away.
 */
#include "game/board/obstacles/BoxCrate.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/flow/SoundManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"

TYPE_TABLE(BoxCrate, Component, FIELD(boxVisual), FIELD(pieces));

void BoxCrate::Initialize(LevelBase* levelBase, Grid* originGrid) {
    Cover(levelBase, originGrid);
    // Here x steps over rows and y over columns, and the corners are left out. With the origin at
    // (3, 2) the crate covers (3, 2) to (4, 3) and listens at (2, 2), (2, 3), (3, 1), (4, 1), (5,
    // 2), (5, 3), (3, 4) and (4, 4).
    for (Vector2Int step : {Vector2Int(-1, 0), Vector2Int(-1, 1), Vector2Int(0, -1), Vector2Int(1, -1),
             Vector2Int(2, 0), Vector2Int(2, 1), Vector2Int(0, 2), Vector2Int(1, 2)})
        SubscribeToGrid(levelBase, originGrid->row + step.x, originGrid->column + step.y);
}

void BoxCrate::SubscribeToGrid(const LevelBase* levelBase, int row, int column) {
    Grid* cell = levelBase->GridAt(row, column);
    // At the edge of the board some neighbours don't exist, so the crate listens to fewer cells.
    if (!cell) return;
    cell->onBucketChanged.Add(this, &BoxCrate::OnGridBucketChanged);
    subscribedGrids.push_back(cell);
}

// Only a bucket on its way to a slot hits the crate, not one that is carried off.
void BoxCrate::OnGridBucketChanged(Grid* cell, Bucket* previousBucket) {
    if (cell->bucket() || !previousBucket || !previousBucket->isMoving) return;
    // Taken before the countdown below, so the hits are numbered 0, 1, 2 while counter is 3, 2, 1.
    // A missing plank still costs a hit.
    const int hit = START_COUNT - counter;
    // Finishes the last punch, so that the new one starts from the true scale.
    Tweens::Complete(boxVisual);
    Tweens::PunchScale(boxVisual, Vector3(0.1f), 0.3f, 4, 0);
    if (hit < int(pieces.size()) && pieces[size_t(hit)]) ThrowPlank(pieces[size_t(hit)], hit);
    // Hits 0, 1 and 2 put the effect at -0.6, 0 and 0.6 along x.
    FXPoolManager::PlayFX("particles/CrateParticle", Position() + Vector3(float(hit - 1) * 0.6f, 0.6f, 0));
    SoundManager::Play("CrateHit");
    if (--counter == 0) Break();
}

void BoxCrate::ThrowPlank(Object* plank, int index) {
    // Detached because the plank flies for 1.5 seconds, while a broken crate is destroyed after
    // half a second.
    plank->SetParent(nullptr);
    Tweens::Jump(plank, plank->Position() + Vector3(1 - 2 * index, 1, -3), 1, 1, 1.5f);
    Tweens::LocalRotatePastFull(plank, plank->LocalEuler() + Vector3(0, 1800, 0), 1.5f).SetEase(Ease::Linear);
    // One second of delay and half a second of shrinking end together with the jump, and then the
    // plank is destroyed.
    Tweens::Scale(plank, 0, 0.5f).SetDelay(1).SetEase(Ease::OutQuart).OnComplete([plank = Ref<Object>(plank)] {
        plank->Destroy();
    });
}

void BoxCrate::Break() {
    // The object lives on while it shrinks, so it must stop listening first or later moves would
    // still count as hits.
    for (Grid* cell : subscribedGrids)
        if (cell) cell->onBucketChanged.Remove(this, &BoxCrate::OnGridBucketChanged);
    SoundManager::Play("CrateBreak");
    FXPoolManager::PlayFX("particles/CrateBreak", Position() + Vector3(0, 0.4f, 0));
    Tweens::Complete(boxVisual);
    Tweens::Scale(boxVisual, 0, 0.5f).SetEase(Ease::InBack).OnComplete([self = Ref<Object>(object)] {
        self->Destroy();
    });
    // Runs at once, without waiting for the shrinking to end.
    ReleaseBuckets();
}

// ---- the builder's part

void LevelManager::SpawnBoxCrates(LevelBase* levelBase, const LevelData& levelData) {
    const auto* prefab = levelData.boxCrates.empty() ? nullptr : LoadAsset<Template>("Prefabs_New/BoxCrate");
    for (const BoxCrateData& data : levelData.boxCrates) {
        Grid* origin;
        if (auto* crate = CoveringBox::Spawn<BoxCrate>(levelBase, prefab, "Box crate", data.row, data.column, origin))
            crate->Initialize(levelBase, origin);
    }
}
