#include "game/board/obstacles/Barrier.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ElevatorBase.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"

TYPE_TABLE(Barrier, Component, FIELD(movePart));

static constexpr float LoweredHeight = -0.645f;

void Barrier::Initialize(bool isRaised, Grid* grid) {
    blockCollider = Get<Collider>();
    currentGrid = grid;
    grid->isWall = false;
    grid->canAcceptBucket = false;
    SetBlocked(isRaised);
    LevelBase::instance->onMoveDone.Add(this, &Barrier::SwitchState);
}

void Barrier::SwitchState() { SetBlocked(!_currentState); }

void Barrier::SetBlocked(bool isRaised) {
    _currentState = isRaised;
    UpdateVisual();
    const bool letsTapsThrough = currentGrid && currentGrid->bucket();          // to the bucket that it stands on
    if (blockCollider) blockCollider->SetEnabled(isRaised && !letsTapsThrough);
    if (currentGrid) currentGrid->isBarrier = isRaised;
}

void Barrier::UpdateVisual() {
    if (partTween) partTween->Kill();
    if (movePart)
        partTween = &Tweens::LocalMoveY(movePart, _currentState ? 0 : LoweredHeight, 0.3f).SetEase(Ease::OutCubic);
}

void Barrier::ReleaseGridBlockImmediate() {
    if (blockCollider) blockCollider->SetEnabled(false);
    if (currentGrid) {
        currentGrid->isBarrier = false;
        currentGrid->canAcceptBucket = true;
        if (Bucket* bucket = currentGrid->bucket()) bucket->SetAroundBuckets();
    }
    if (LevelBase* level = LevelBase::InPlay()) {
        level->UpdateAllBucketsAroundCheck();
        level->ReevaluateAllBoxingBoxTriggers();
    }
}

void Barrier::OnDestroy() {
    if (!LevelBase::InPlay()) return;
    LevelBase::instance->onMoveDone.Remove(this, &Barrier::SwitchState);
    ReleaseGridBlockImmediate();
}

void LevelManager::SpawnBarriers(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.barriers.empty()) return;
    const std::string path = PrefabFolderPath() + "Barrier";
    const auto* prefab = LoadAsset<Template>(path);
    if (!prefab) return LogWarning("Barrier prefab not found at Resources/{0}", path);
    for (const BarrierData& data : levelData.barriers) {
        if (ElevatorBase::KeepsOut("barrier", levelData, {data.row, data.column})) continue;
        Object* placed = PlaceOnBoard(prefab, data.row, data.column, Format("Barrier_{0}_{1}", data.row, data.column));
        auto* barrier = placed->Get<Barrier>();
        if (!barrier) continue;
        if (Grid * grid; levelBase->TryGetGrid(data.row, data.column, grid)) barrier->Initialize(data.isToggled, grid);
        else LogError("Barrier is outside of grid!");
        levelBase->barriers.push_back(barrier);
    }
}
