#include "game/board/buckets/SendBox.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/buckets/SendBoxDispatcher.h"
#include "game/board/buckets/SendBoxVisual.h"
#include "game/board/obstacles/ArrowBox.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/Carrier.h"
#include "game/board/obstacles/ChainRing.h"
#include "game/board/obstacles/Compass.h"
#include "game/board/obstacles/Curtain.h"
#include "game/board/obstacles/Direction.h"
#include "game/board/obstacles/ElevatorBase.h"
#include "game/board/obstacles/PinBase.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include <algorithm>

RECORD_TABLE(
    SendBox, FIELD(visualPrefab), FIELD(markerPrefab), FIELD(springPrefab), FIELD(springYOffset), FIELD(springYaw));

void SendBox::Initialize(Bucket* newBucket) {
    if (!isSendBox) return;
    SendBoxDispatcher::RegisterPrefabs(markerPrefab, springPrefab, springYOffset, springYaw);
    bucket = newBucket;
    if (direction == PinDirection::None) direction = PinDirection::Forward;
    if (const std::string conflict = GetHostConflict(); !conflict.empty()) {
        LogWarning("[SendBox] Kova [{0},{1}] Send Box olamaz: {2}. Feature devre dışı bırakıldı.", bucket->row,
            bucket->column, conflict);
        isSendBox = false;
        return;
    }
    CoverNeighbours();
    SpawnVisual();
}

// ---- where a bucket stands and what holds it

static const LevelBase& Board() { return **LevelBase::instance; }

static bool IsUnderCurtain(const Bucket* bucket) {
    return AnyOn<Curtain>(
        Board().curtains, [bucket](const Curtain* curtain) { return Contains(curtain->curtainBuckets, bucket); });
}

static bool IsOnPin(const Bucket* bucket) {
    return AnyOn<PinBase>(Board().pins, [bucket](const PinBase* pin) {
        const auto& parts = pin->pinPartGrids;
        if (std::any_of(
                parts.begin(), parts.end(), [bucket](const Grid* cell) { return cell && cell == bucket->grid; }))
            return true;
        if (pin->oppositeBucket == bucket || Contains(pin->blockedBuckets, bucket)) return true;
        Grid* head;
        if (!Board().TryGetGrid(pin->Position(), head)) return false;
        const Vector2Int own(bucket->row, bucket->column), place(head->row, head->column);
        return own == place || (pin->pinDirection != PinDirection::None && own == place - StepOf(pin->pinDirection));
    });
}

static bool IsOnCarrier(const Bucket* bucket) {
    return std::any_of(Board().carriers.begin(), Board().carriers.end(), [bucket](const Carrier* carrier) {
        return carrier && carrier->GetCurrentGridPosition() == Vector2Int(bucket->row, bucket->column);
    });
}

static bool IsOnDirection(const Bucket* bucket) {
    return std::any_of(Board().directions.begin(), Board().directions.end(),
        [bucket](const Direction* loop) { return loop && loop->currentGrid && loop->currentGrid->bucket() == bucket; });
}

static bool IsChainLinkEnd(const Bucket* bucket) {
    return std::any_of(Board().chainBoxLinks.begin(), Board().chainBoxLinks.end(),
        [bucket](const ChainLink* link) { return link && link->LinkedBucket() == bucket; });
}

// The first holder, by its type's name, that isn't one of these kinds; empty without one.
template <class... Allowed> static std::string GetBlockingFeatureName(const Bucket* bucket) {
    for (IBucketBlocker* holder : bucket->BlockedByFeatures()) {
        if (!holder || (dynamic_cast<Allowed*>(holder) || ...)) continue;
        const TypeInfo* type = FindType(typeid(*holder));
        return type ? std::string(type->name) : "Blocker";
    }
    return {};
}

// ---- what can't be a send box, and what can't lie under a lid

std::string SendBox::GetHostConflict() const {
    const Grid* cell = bucket->grid;
    const std::pair<bool, const char*> conflicts[] = {
        {bucket->Get<Tunnel>(), "Tunnel"},
        {bucket->toggle.isToggle, "Switch"},
        {bucket->key.isKey, "Key"},
        {bucket->lockObj.isLock && !bucket->lockObj.isMultipleLock, "Lock"},
        {bucket->paint.isPaint, "Paint"},
        {bucket->rope.connectedBucket, "Connected"},
        {bucket->crate.isCrate, "Crate"},
        {bucket->availableBox.isAvailableBox, "AvailableBox"},
        {bucket->pinBox.isPinBox, "PinBox"},
        {cell && cell->isBoxingBoxGrid, "BoxingBox"},
        {cell && cell->isLightBlocked, "Light"},
        {cell && cell->isCageBlocked, "Cage"},
        {IsOnPin(bucket), "Pin"},
        {IsUnderCurtain(bucket), "Curtain"},
        {IsInChain(bucket), "Chain"},
        {IsOnCarrier(bucket), "Carrier"},
        {IsOnDirection(bucket), "Direction"},
    };
    for (const auto& [holds, reason] : conflicts)
        if (holds) return reason;
    return GetBlockingFeatureName<ArrowBox, ElevatorBase, ChainRing, Compass>(bucket);
}

static std::string WhyNotCovered(const Bucket* neighbour) {
    const Grid* cell = neighbour->grid;
    const std::pair<bool, const char*> conflicts[] = {
        {neighbour->Get<Tunnel>(), "Tunnel"},
        {neighbour->lockObj.isLock, neighbour->lockObj.isMultipleLock ? "MultipleLock" : "Lock"},
        {neighbour->key.isKey, "Key"},
        {neighbour->toggle.isToggle, "Switch"},
        {neighbour->rope.connectedBucket, "Connected"},
        {neighbour->crate.isCrate, "Crate"},
        {IsUnderCurtain(neighbour), "Curtain"},
        {neighbour->sendBox.isSendBox, "SendBox"},
        {IsOnPin(neighbour), "Pin"},
        {neighbour->pinBox.isPinBox, "PinBox"},
        {cell && cell->isBoxingBoxGrid, "BoxingBox"},
        {cell && (cell->isBarrier || cell->isLightBlocked || cell->isCageBlocked), "Barrier/Light/Cage"},
        {IsInChain(neighbour), "Chain"},
        {IsOnCarrier(neighbour), "Carrier"},
        {IsOnDirection(neighbour), "Direction"},
        {IsChainLinkEnd(neighbour), "ChainLink"},
    };
    for (const auto& [holds, reason] : conflicts)
        if (holds) return reason;
    return GetBlockingFeatureName<ArrowBox, ElevatorBase>(neighbour);
}

// ---- the lid

void SendBox::CoverNeighbours() {
    const Vector2Int own(bucket->row, bucket->column), step = StepOf(direction);
    for (int k = 1; k <= COVER_LENGTH; k++) {
        Grid* cell;
        if (!Board().TryGetGrid(own + step * k, cell) || !cell->bucket()) continue;
        Bucket* neighbour = cell->bucket();
        if (const std::string reason = WhyNotCovered(neighbour); !reason.empty()) {
            LogWarning("[SendBox] Kova [{0},{1}] kapağı [{2},{3}] hücresini kapatamaz: {4}", own.x, own.y, cell->row,
                cell->column, reason);
            continue;
        }
        coveredBuckets.push_back(neighbour);
        neighbour->BlockByFeature(this);
    }
}

// It ends where the board does, instead of hanging over the wall.
int SendBox::LidLength() const {
    const Vector2Int own(bucket->row, bucket->column), step = StepOf(direction);
    int length = COVER_LENGTH;
    for (Grid* cell; length > 1 && (!Board().TryGetGrid(own + step * length, cell) || cell->isWall);) length--;
    return length;
}

void SendBox::SpawnVisual() {
    if (!visualPrefab) return;
    Object* look = Need(visualPrefab).Create(bucket->object);
    visual = look->Get<SendBoxVisual>();
    if (!visual) visual = look->AddComponent<SendBoxVisual>();
    const LevelManager* manager = LevelManager::instance.Get();
    const bool isAcross = direction == PinDirection::Right || direction == PinDirection::Left;
    const float spacing = !manager ? 2 : isAcross ? manager->GridSpacing().y : manager->GridSpacing().x;
    visual->Setup(direction, spacing, LidLength(), id);
}

// ---- the bucket leaves: the lid goes a little later

void SendBox::MovingToArea() {
    if (!isSendBox) return;
    isSendBox = false;
    isOpening = visual != nullptr;
    SendBoxDispatcher::Trigger(bucket, id, visual ? visual->PressDelay() : 0);
    if (!visual) return ReleaseCovered();
    visual->Launch([self = Ref<SendBox>(this)] {
        if (self) self->ReleaseCovered();
    });
}

void SendBox::ReleaseCovered() {
    isOpening = false;
    const bool wasClosed = !coveredBuckets.empty();
    Uncover();
    LevelBase* level = LevelBase::InPlay();
    if (!wasClosed || !level) return;
    LookAtBoardAgain();
    level->CheckFail();                         // it was put off meanwhile
}

void SendBox::Uncover() {
    for (Bucket* covered : coveredBuckets)
        if (covered) covered->ReleaseByFeature(this);
    coveredBuckets.clear();
}
