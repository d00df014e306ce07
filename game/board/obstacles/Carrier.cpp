#include "game/board/obstacles/Carrier.h"
#include "engine/async/Routine.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshMoves.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/level/FXPoolManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include <algorithm>
#include <glm/geometric.hpp>

TYPE_TABLE(Carrier, Component, FIELD(carrierBody), FIELD(materialIndex), FIELD(finalOffset), FIELD(arrows));

PerRun<Event<Carrier*>> Carrier::OnBucketMoved;
static PerRun<int> occasion;                    // number of the launch or tap that woke all carriers

static constexpr float PushTime = 0.2f;

// ---- placement

void LevelManager::SpawnCarriers(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.carriers.empty()) return;
    const auto* prefab = LoadAsset<Template>(PrefabFolderPath() + "Carrier");
    if (!prefab) return LogWarning("Carrier prefab not found at Resources/Prefabs/Carrier");
    for (const CarrierData& data : levelData.carriers) {
        if (!data.isActive) continue;
        const auto& belts = levelBase->carriers;
        if (std::any_of(belts.begin(), belts.end(),
                [&](const Carrier* other) { return other->row == data.row && other->column == data.column; })) {
            // They would pull at one bucket.
            LogWarning("Two carriers on cell {0} {1}: the second one is left out", data.row, data.column);
            continue;
        }
        Object* placed = PlaceOnBoard(prefab, data.row, data.column, Format("Carrier_{0}_{1}", data.row, data.column));
        auto* carrier = placed->Get<Carrier>();
        if (!carrier) continue;
        carrier->Initialize(data.direction, -1, -1);
        if (Grid * cell; levelBase->TryGetGrid(data.row, data.column, cell) && cell->bucket()) {
            carrier->grid = cell;
            StandOnBelt(cell->bucket());
        }
        levelBase->carriers.push_back(carrier);
    }
    AssignNextCarriers(levelBase);
}

void LevelManager::AssignNextCarriers(LevelBase* levelBase) {
    for (Carrier* carrier : levelBase->carriers) {
        const Vector2Int target = carrier->CalculateTargetGridPosition();
        if (!levelBase->GridAt(target.x, target.y)) continue;
        for (Carrier* other : levelBase->carriers) {
            if (other == carrier || other->GetCurrentGridPosition() != target) continue;
            carrier->nextCarrier = other;
            LogInfo("{0} baktığı yönde {1} carrier'ını buldu ve atadı", carrier->object->name, other->object->name);
            break;
        }
    }
}

void Carrier::Initialize(CarrierDirection newDirection, int newRow, int newColumn) {
    direction = newDirection;
    if (object->ChildCount() > 0) {
        carrierVisual = object->Child(0);
        RotateCarrierVisual();
        ScaleCarrierVisual();
    }
    const Vector2Int cell = newRow < 0 || newColumn < 0 ? GetCurrentGridPosition() : Vector2Int(newRow, newColumn);
    row = cell.x;
    column = cell.y;
    OnBucketMoved->Add(this, &Carrier::OnOtherCarrierBucketMoved);
}

void Carrier::OnDestroy() { OnBucketMoved->Remove(this, &Carrier::OnOtherCarrierBucketMoved); }

void Carrier::RotateCarrierVisual() {
    carrierVisual->SetLocalEuler({0, ForWay(direction, {0.0f, 270.0f, 90.0f, 0.0f, 180.0f}), 0});
}

void Carrier::ScaleCarrierVisual() {
    constexpr float Stretch = 1.67f;
    Vector3 scale = carrierVisual->LocalScale();
    if (direction == CarrierDirection::Forward || direction == CarrierDirection::Back) scale.x = Stretch;
    if (direction == CarrierDirection::Right || direction == CarrierDirection::Left) scale.z = Stretch;
    carrierVisual->SetLocalScale(scale);
}

// ---- where it is

Vector2Int Carrier::GetCurrentGridPosition() const { return NearestCell(Position()); }
Vector2Int Carrier::CalculateTargetGridPosition() const { return GetCurrentGridPosition() + StepOf(direction); }

Carrier* Carrier::FindCarrierAtPosition(Vector3 worldPosition) {
    if (!LevelBase::instance) return nullptr;
    for (Carrier* carrier : LevelBase::instance->carriers)
        if (carrier && glm::distance(carrier->Position(), worldPosition) < 0.5f) return carrier;
    return nullptr;
}

// ---- a push

bool Carrier::HasBucketToPush() const {
    const Bucket* bucket = grid ? grid->bucket() : nullptr;
    return bucket && !IsTired() && !IsInTunnel(bucket) && !IsHeldInPlace(bucket);
}

// A belt that leads somewhere passes each bucket on once.
bool Carrier::IsTired() const { return wokenBy == *occasion && pushes > int(LevelBase::instance->carriers.size()); }
void Carrier::WakeAll() { ++*occasion; }

bool Carrier::IsAtWork() const {
    Grid* target;
    return isMoving || (HasBucketToPush() && LevelBase::instance->TryGetGrid(CalculateTargetGridPosition(), target) &&
                           !IsClosedToMovers(target) && !target->bucket());
}

void Carrier::ActivateCarrier() {
    if (isMoving || !HasBucketToPush()) return;
    Grid* target;
    if (LevelBase::instance->TryGetGrid(CalculateTargetGridPosition(), target)) {
        if (IsClosedToMovers(target) || target->bucket()) return;
        if (BucketPathfinder::IsReserved(target, this)) return void(PushLater());
    }
    isMoving = true;
    pushes = wokenBy == *occasion ? pushes + 1 : 1;
    wokenBy = *occasion;
    Push();
}

// Nobody calls again when what was on its way has landed elsewhere.
Routine Carrier::PushLater() {
    if (waitsForTarget) co_return;
    waitsForTarget = true;
    co_await Until([this] {
        Grid* target;
        return !LevelBase::instance || !LevelBase::instance->TryGetGrid(CalculateTargetGridPosition(), target) ||
               !BucketPathfinder::IsReserved(target, this);
    });
    waitsForTarget = false;
    ActivateCarrier();
    if (!isMoving && LevelBase::instance) LevelBase::instance->CheckFail();
}

Routine Carrier::Push() {
    Grid* target;
    if (LevelBase::instance->TryGetGrid(CalculateTargetGridPosition(), target) && !target->bucket()) {
        const Ref<Bucket> bucket = grid->bucket();
        pushTarget = target;
        PlayMaterialAnimation();
        CarryTo(bucket, target->Position() + (nextCarrier ? BUCKET_OFFSET : Vector3(0)), PushTime);
        co_await EndOfFrame();
        if (bucket && grid->bucket() == bucket) MoveBucketToTarget(bucket, pushTarget);
        pushTarget = nullptr;
        FXPoolManager::PlayFX("particles/carrier_particle", Position(), Quaternion(1, 0, 0, 0), nullptr, 2);
        co_await EndOfFrame();
        if (!grid->bucket()) {
            for (Bucket* neighbour : Bucket::GetAdjacentBuckets(grid))
                if (neighbour->hidden.isHidden) neighbour->RevealHiddenBucket();
            Bucket::CheckAndTriggerNearbyBoxingBoxes(Position());
        }
        LookAtBoardAgain();
    }
    isMoving = false;
    co_await Seconds(0.2f);
    if (LevelBase::instance) LevelBase::instance->UpdateAllBucketsAroundCheck();  // toggles saw the bucket on its way
    if (nextCarrier) nextCarrier->ActivateCarrier();
    if (LevelBase::instance) LevelBase::instance->CheckFail();
}

void Carrier::MoveBucketToTarget(Bucket* bucket, Grid* target) {
    grid->AssignBucket(nullptr);
    if (!bucket->area) target->SetBucket(bucket);  // whoever hears of the empty cell may have sent it off
    Tunnel::CheckForTunnelDispenseFromCarrier(grid, false);
    if (!grid->bucket()) OnBucketMoved->Raise(this);
}

// The one behind follows at once.
void Carrier::OnOtherCarrierBucketMoved(Carrier* moved) {
    if (moved == nextCarrier && grid && grid->bucket() && !isMoving) ActivateCarrier();
}

void Carrier::PlayMaterialAnimation() {
    if (!carrierBody || materialIndex >= carrierBody->MaterialCount()) return;
    const Ref<MeshRenderer> belt = carrierBody;
    MeshMoves::Offset(belt, finalOffset, PushTime, materialIndex).OnComplete([belt, slot = materialIndex] {
        belt->OwnMaterial(slot).offset = {0, 0};
    });
    if (!arrows) return;
    Tweens::Kill(arrows, true);
    Tweens::LocalMoveX(arrows, arrows->LocalPosition().x - finalOffset.x, PushTime)
        .OnComplete([row = arrows, x = arrows->LocalPosition().x] {
            row->SetLocalPosition({x, row->LocalPosition().y, row->LocalPosition().z});
        });
}
