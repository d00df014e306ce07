/*
 * Keeps a row of buckets inside a tunnel and brings them out one by one onto the cell in front of
 * its mouth. Buckets come out either when a cell has been left, through
 * CheckForTunnelDispenseFromCarrier, or when ServeOpenExits finds an open exit that nobody has
 * reported. Both take the next bucket with GetNextBucket and hand it to BringOut, which fills the
 * cell at once and lets the bucket fly there. CanSpawnBucket has to hold before that, as
 * GetNextBucket returns null otherwise.
 */
#include "game/board/obstacles/Tunnel.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/Physics.h"
#include "engine/render/MeshMoves.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/board/obstacles/Carrier.h"
#include "game/flow/GameDatas.h"
#include "game/flow/ScriptableManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "game/level/MetaLevel.h"
#include "game/level/WallPartManager.h"
#include <algorithm>
#include <cmath>

TYPE_TABLE(Tunnel, Component, FIELD(tunnelHole), FIELD(particleSpawnPoint), FIELD(bucketCountText));

// ---- placement

void Tunnel::Initialize(const std::vector<BallTypes>& colors, TunnelDirection newDirection) {
    direction = newDirection;
    if (object->ChildCount() > 0) {
        // Read before the buckets are created, since they become children of the same object.
        tunnelVisual = object->Child(0);
        RotateTunnelVisual();
    }
    const Template* prefab = LevelManager::instance ? LevelManager::instance->BucketPrefab() : nullptr;
    for (BallTypes color : colors) {
        if (!prefab) break;
        const Ref bucket = prefab->Create(object)->Get<Bucket>();
        // Stays switched off until BringOut, so it can neither be seen nor hit while it waits.
        bucket->object->SetActive(false);
        bucket->ballType = color;
        nestedBucketQueue.push_back(bucket);
    }
    UpdateBucketCountText();
}

void Tunnel::RotateTunnelVisual() {
    tunnelVisual->SetLocalEuler({0, ForWay(direction, {0.0f, 180.0f, 0.0f, -90.0f, 90.0f}), 0});
}

void Tunnel::OnStart() {
    // The hole shows the colour of the next bucket. With no theme or an empty tunnel it keeps the
    // colour it has.
    if (const Material* color = NextColor(); color && tunnelHole) tunnelHole->OwnMaterial().SetColors(*color);
    UpdateBucketCountText();
    const Vector2Int cell = GetTunnelGridPosition();
    // The tunnel stands on this cell itself, so the piece of wall there has to go.
    if (LevelBase::instance) WallPartManager::HideWallAt(LevelBase::instance->GridAt(cell.x, cell.y));
}

// ---- what is inside

Bucket* Tunnel::PeekBucket() const { return HasBuckets() ? nestedBucketQueue.front().Get() : nullptr; }

const Material* Tunnel::NextColor() const {
    const MetaLevel* theme = MetaLevel::InUse();
    return theme && PeekBucket() ? theme->BucketMaterial(PeekBucket()->ballType) : nullptr;
}

void Tunnel::UpdateBucketCountText() {
    if (!bucketCountText) return;
    bucketCountText->SetText(std::to_string(nestedBucketQueue.size()));
    bucketCountText->color = HasBuckets() ? Color(1, 1, 1, 1) : Color(0.5f, 0.5f, 0.5f, 0.5f);
}

// ---- its exit

Vector2Int Tunnel::GetTunnelGridPosition() const { return NearestCell(Position()); }

Grid* Tunnel::Exit() const {
    // Worked out from the present position and direction each time, so there is no stored cell
    // that could become outdated.
    const Vector2Int cell = GetTunnelGridPosition() + StepOf(direction);
    return LevelBase::instance ? LevelBase::instance->GridAt(cell.x, cell.y) : nullptr;
}

Carrier* Tunnel::FindCarrierInDirection() const {
    if (!LevelBase::instance) return nullptr;
    const Vector2Int exit = GetTunnelGridPosition() + StepOf(direction);
    for (Carrier* carrier : LevelBase::instance->carriers)
        if (carrier && carrier->GetCurrentGridPosition() == exit) return carrier;
    return nullptr;
}

bool Tunnel::CanSpawnBucket() const {
    if (const Grid* exit = Exit(); exit && exit->boxesAbove > 0) return false;
    const Carrier* carrier = FindCarrierInDirection();
    const Bucket* standing = carrier && carrier->grid ? carrier->grid->bucket() : nullptr;
    // A bucket riding on a carrier at the exit blocks the tunnel, unless it is the very one that
    // would come out next.
    return !standing || standing == PeekBucket();
}

bool Tunnel::IsExit(Vector3 vacatedPosition) const {
    const GameDatas& settings = ScriptableManager::Settings();
    const Vector3 away = vacatedPosition - Position();
    const auto isBeside = [](float along, float across, float spacing) {
        // Allows a fifth of the spacing along the way and less than 0.1 to the side, since
        // positions are not exact. With a spacing of 1, an offset of 0.9 along and 0.05 across is
        // a neighbour, and 1.3 along is not.
        return std::abs(across) < 0.1f && std::abs(along) >= 0.8f * spacing && std::abs(along) <= 1.2f * spacing;
    };
    // Being a neighbour isn't enough: the cell must lie on the side the tunnel faces. A cell at +z
    // fits only a tunnel that points forward.
    if (isBeside(away.z, away.x, settings.bucketRowSpacing))
        return direction == (away.z > 0 ? TunnelDirection::Forward : TunnelDirection::Back);
    if (isBeside(away.x, away.z, settings.bucketColumnSpacing))
        return direction == (away.x > 0 ? TunnelDirection::Right : TunnelDirection::Left);
    return false;
}

// ---- a bucket comes out

Bucket* Tunnel::GetNextBucket() {
    if (!HasBuckets() || !CanSpawnBucket()) return nullptr;
    Bucket* next = nestedBucketQueue.front();
    // Taken out before the hole is coloured, so that NextColor already speaks of the bucket after
    // this one.
    nestedBucketQueue.erase(nestedBucketQueue.begin());
    if (tunnelHole) {
        Object* hole = tunnelHole->object;
        // Ends a running push first, or rest would be read in the middle of it and the hole would
        // creep forward with every bucket.
        Tweens::Complete(hole);
        const float rest = hole->LocalPosition().z;
        // Two loops there and back, so after 0.2 seconds the hole is at rest again.
        Tweens::LocalMoveZ(hole, rest + 0.2f, 0.1f).SetLoops(2, Loop::Yoyo);
        // Grey when the last bucket has left, or when there is no material for the next one.
        if (const Material* color = NextColor()) tunnelHole->OwnMaterial().SetColors(*color);
        else MeshMoves::Recolor(tunnelHole, Color(0.2f, 0.2f, 0.2f, 1), 0.5f);
    }
    if (particleSpawnPoint)
        FXPoolManager::PlayFX(
            "particles/tunnel_particle", particleSpawnPoint->Position(), Quaternion(1, 0, 0, 0), nullptr, 2);
    UpdateBucketCountText();
    return next;
}

void Tunnel::CheckForTunnelDispenseFromCarrier(Grid* cell, bool tellsLog) {
    LevelBase* level = LevelBase::instance.Get();
    // Only an empty cell is served, so the bucket brought out can't push another one off its
    // place.
    if (!level || cell->bucket()) return;
    for (Tunnel* tunnel : level->tunnels) {
        if (!tunnel) {
            if (tellsLog) LogWarning("Tunnel is null");
            continue;
        }
        if (!tunnel->HasBuckets()) {
            if (tellsLog) LogInfo("Tunnel doesn't have any buckets");
            continue;
        }
        // Tunnels that don't face this cell are passed over without a message.
        if (!tunnel->IsExit(cell->Position())) continue;
        if (!tunnel->CanSpawnBucket()) {
            if (tellsLog) LogWarning("Tunnel can't spawn bucket");
            continue;
        }
        if (tellsLog) LogInfo("Tunnel dispensed bucket");
        // The first tunnel that fits ends the search, so one empty cell gets one bucket. BringOut
        // needs a real bucket; the two checks above are the same ones that make GetNextBucket
        // return null.
        return tunnel->BringOut(tunnel->GetNextBucket(), cell);
    }
}

void Tunnel::BringOut(Bucket* nextBucket, Grid* cell, std::string name) {
    LevelBase* level = LevelBase::instance;
    const Ref<Bucket> next = nextBucket;
    // The cell is taken from the start of the flight, so nothing else can be sent there in the
    // meantime.
    cell->SetBucket(next);

    // A stand-in keeps the cell for it, for everything that looks with rays.
    const Ref<Object> placeholder = level->GetPlaceholderBucket(cell->Position());
    if (placeholder) {
        placeholder->SetActive(true);
        if (auto* standIn = placeholder->Get<Bucket>()) {
            standIn->ballType = next->ballType;
            standIn->SetClickabe(false);
            level->UpdateAllBucketsAroundCheck();
        }
    }
    next->object->SetParent(level->bucketParent);
    next->object->SetPosition(Position());
    next->object->name = std::move(name);
    next->object->SetActive(true);
    const Ref<Collider> collider = next->Get<Collider>();
    if (collider) collider->SetEnabled(false);
    for (MeshRenderer* lid : next->bucketAvailabilityRenderers)
        if (lid) lid->SetWeight(0, 100);

    next->object->SetLocalScale(0.6f);          // fits through the mouth
    // Full size after 0.05 + 0.25 = 0.3 seconds, before the flight of 0.4 seconds is over.
    Tweens::Scale(next->object, 1, 0.25f).SetDelay(0.05f);

    // Whatever ends the flight, also a push further on: the bucket is there.
    Tweens::Move(next->object, StandingPlace(cell), 0.4f).SetEase(Ease::OutBack).OnKill([next, placeholder, collider] {
        LevelBase* level = LevelBase::InPlay();
        if (placeholder) placeholder->SetActive(false);
        if (collider) collider->SetEnabled(true);
        if (!next || !level) return;
        // The bucket may be listed already and must not be entered twice.
        if (std::find(level->buckets.begin(), level->buckets.end(), next) == level->buckets.end())
            level->buckets.push_back(next);
        next->SetAroundBuckets();
        level->UpdateAllBucketsAroundCheck();
    });
}

// No bucket left the exit, so nobody asked: a glove, a light or a pin has gone from there, or what was thrown fell
// elsewhere.
bool Tunnel::ServeOpenExits() {
    // Used below without a check, so this may be called only while there is a level.
    const LevelBase* level = LevelBase::instance.Get();
    bool serves = false;
    for (Tunnel* tunnel : level->tunnels) {
        Grid* exit = tunnel ? tunnel->Exit() : nullptr;
        // The exit must be empty, open to movers and not reserved by one that is on its way.
        // Otherwise two buckets would meet on the same cell.
        if (!exit || exit->bucket() || IsClosedToMovers(exit) || BucketPathfinder::IsReserved(exit) ||
            !tunnel->HasBuckets() || !tunnel->CanSpawnBucket())
            continue;
        tunnel->Serve(exit);
        // True as soon as one tunnel has brought something out; the others still get their turn.
        serves = true;
    }
    return serves;
}

Routine Tunnel::Serve(Grid* exit) {
    BringOut(GetNextBucket(), exit);
    // Longer than the flight of 0.4 seconds, so CheckFail looks after the bucket has arrived. The
    // level may have gone during the wait and is asked for again.
    co_await Seconds(0.5f);
    if (LevelBase::instance) LevelBase::instance->CheckFail();
}
