#include "game/board/obstacles/BoosterBlock.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/Physics.h"
#include "engine/render/MeshMoves.h"
#include "engine/render/MeshRenderer.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/PinBase.h"
#include "game/level/Grid.h"
#include <algorithm>
#include <glm/geometric.hpp>

TYPE_TABLE(BoosterBlock, Component, FIELD(detectionRadius), FIELD(waitTime), FIELD(bricks));

static constexpr Vector3 directions[] = {{0, 0, 1}, {0, 0, -1}, {-1, 0, 0}, {1, 0, 0}};

template <class T> static bool AddOnce(std::vector<Ref<T>>& list, T* item) {
    if (std::any_of(list.begin(), list.end(), [=](const T* each) { return each == item; })) return false;
    list.push_back(item);
    return true;
}

// ---- its neighbours

bool BoosterBlock::LooksAt(Vector3 way) {
    bool isAnythingThere = false;
    for (const RayHit& hit : Physics::RaycastAll({Position(), way}, detectionRadius)) {
        Object* met = hit.collider->object;
        if (auto* bucket = met->Get<Bucket>(); bucket && !bucket->isMoving && !bucket->isOnArea)
            isAnythingThere |= AddOnce(detectedBuckets, bucket);
        if (met->tag == "Block" && met != object) isAnythingThere |= AddOnce(detectedBlocks, met);
        if (auto* block = met->Get<BoosterBlock>(); block && block != this)
            isAnythingThere |= AddOnce(detectedBoosterBlocks, block);
    }
    return isAnythingThere;
}

void BoosterBlock::DetectSurroundingObjects() {
    ClearLists();
    bool hasFreeSide = false;
    for (Vector3 way : directions)
        if (!LooksAt(way)) {
            LogInfo("BoosterBlock: ({0}, {1}, {2}) yönünde hiçbir obje bulunamadı, BoosterBlock yok edilecek", way.x,
                way.y, way.z);
            hasFreeSide = true;
        }
    if (!hasFreeSide) return;
    LogInfo("BoosterBlock: Boş yön tespit edildi veya hiçbir obje bulunamadı, BoosterBlock yok ediliyor");
    DestroyBoosterBlock();
}

void BoosterBlock::ClearLists() {
    detectedBuckets.clear();
    detectedBlocks.clear();
    detectedBoosterBlocks.clear();
}

template <class T> static T* NearestThatWay(const std::vector<Ref<T>>& list, Vector3 from, int directionIndex) {
    T* nearest = nullptr;
    float nearestDistance = INFINITY;
    for (T* item : list) {
        if (!item || directionIndex < 0 || directionIndex > 3) continue;
        Vector3 position;
        if constexpr (std::is_same_v<T, Object>) position = item->Position();
        else position = item->object->Position();
        const float distance = glm::distance(position, from);
        if (distance >= nearestDistance || glm::dot(position - from, directions[directionIndex]) < distance * 0.70710f)
            continue;
        nearest = item;
        nearestDistance = distance;
    }
    return nearest;
}
Bucket* BoosterBlock::GetBucketInDirection(int directionIndex) const {
    return NearestThatWay(detectedBuckets, Position(), directionIndex);
}
Object* BoosterBlock::GetBlockInDirection(int directionIndex) const {
    return NearestThatWay(detectedBlocks, Position(), directionIndex);
}
BoosterBlock* BoosterBlock::GetBoosterBlockInDirection(int directionIndex) const {
    return NearestThatWay(detectedBoosterBlocks, Position(), directionIndex);
}

// ---- the pin on it

void BoosterBlock::SetBlockedByPin(PinBase* pin) {
    associatedPin = pin;
    isBlockedByPin = true;
    LogInfo("BoosterBlock: Pin tarafından engellenmiş olarak işaretlendi. Pin: {0}", pin ? pin->object->name : "");
}

void BoosterBlock::RemovePinBlock() {
    associatedPin = nullptr;
    isBlockedByPin = false;
    LogInfo("BoosterBlock: Pin engeli kaldırıldı");
}

bool BoosterBlock::IsBlockedByPin() const { return isBlockedByPin && associatedPin; }

void BoosterBlock::BreakWhenTaken(Grid* grid) {
    grid->onBucketChanged.Remove(this, &BoosterBlock::OnGridBucketChanged);
    grid->onBucketChanged.Add(this, &BoosterBlock::OnGridBucketChanged);
}

void BoosterBlock::OnGridBucketChanged(Grid* grid, Bucket*) {
    if (grid->bucket()) DestroyBoosterBlock();
}

// ---- watching

void BoosterBlock::OnEnable() { CheckBoosterBlockDestruction(); }
void BoosterBlock::OnStart() { StartWorks(); }

Routine BoosterBlock::StartWorks() {
    if (auto* collider = Get<Collider>()) collider->SetEnabled(true);
    co_await EndOfFrame();
    DetectSurroundingObjects();
    if (detectedBuckets.empty() && detectedBlocks.empty() && detectedBoosterBlocks.empty()) {
        LogInfo("BoosterBlock: Etrafta hiç bucket, block veya BoosterBlock yok, obje kapatılıyor");
        Hide();
        co_return;
    }
    co_await Seconds(waitTime);
    if (!detectedBuckets.empty()) CheckBucketClicks();
    if (!detectedBoosterBlocks.empty()) CheckBoosterBlockDestruction();
    co_await EndOfFrame();
    if (detectedBuckets.empty() && detectedBoosterBlocks.empty()) Hide();
}

void BoosterBlock::Hide() {
    object->SetActive(false);
    ClearLists();
}

bool BoosterBlock::WasTakenOut(Seen& seen) const {
    const Bucket& bucket = *seen.bucket;
    const bool hasChanged = bucket.isClickabe() != seen.isClickabe &&
                            (bucket.isMoving || (!bucket.toggle.isToggle && !bucket.isClickabe()));
    const bool hasLanded = bucket.isClickabe() == seen.isClickabe && bucket.isOnArea && !seen.isOnArea;
    if (!hasChanged && !hasLanded) {
        seen = {seen.bucket, bucket.isClickabe(), bucket.isOnArea};
        return false;
    }
    const char* how = bucket.isBoosterUsed ? "booster ile" : "normal tıklama ile";
    const char* end = bucket.isBoosterUsed ? "silinmiyor" : "siliniyor";
    if (hasChanged)
        LogInfo("BoosterBlock: Bucket {0} {1} hareket ettirildi, BoosterBlock {2}. isClickabe: {3}, isMoving: {4}",
            bucket.object->name, how, end, bucket.isClickabe(), bucket.isMoving);
    else
        LogInfo("BoosterBlock: Bucket {0} {1} area'ya yerleştirildi, BoosterBlock {2}. isOnArea: {3}",
            bucket.object->name, how, end, bucket.isOnArea);
    return !bucket.isBoosterUsed;
}

Routine BoosterBlock::CheckBucketClicks() {
    std::vector<Seen> neighbours;
    for (Bucket* bucket : detectedBuckets)
        if (bucket) neighbours.push_back({bucket, bucket->isClickabe(), bucket->isOnArea});
    while (object->IsActive()) {
        for (Seen& seen : neighbours) {
            const bool isStillNear = seen.bucket && std::any_of(detectedBuckets.begin(), detectedBuckets.end(),
                                                        [&](const Bucket* each) { return each == seen.bucket; });
            if (!isStillNear || !WasTakenOut(seen)) continue;
            DestroyBoosterBlock();
            co_return;
        }
        co_await NextFrame();
    }
}

Routine BoosterBlock::CheckBoosterBlockDestruction() {
    while (true) {
        for (size_t i = detectedBoosterBlocks.size(); i-- > 0;) {
            const BoosterBlock* neighbour = detectedBoosterBlocks[i];
            if (neighbour && neighbour->object->IsActive()) continue;
            detectedBoosterBlocks.erase(detectedBoosterBlocks.begin() + ptrdiff_t(i));
            DestroyBoosterBlock();
            co_return;
        }
        co_await NextFrame();
    }
}

// ---- breaking

void BoosterBlock::DestroyBoosterBlock() {
    if (IsBlockedByPin() && associatedPin->object->IsActive())
        return LogInfo(
            "BoosterBlock: Pin tarafından engellenmiş, yok edilmiyor. Pin: {0}", associatedPin->object->name);
    if (!object->IsActiveSelf()) return;
    LogInfo("BoosterBlock: DestroyBoosterBlock çağrıldı, obje siliniyor");
    if (auto* collider = Get<Collider>()) collider->SetEnabled(false);
    FlyApart();
    object->SetActive(false);
    Tweens::DelayedCall(0.1f, [self = Ref<BoosterBlock>(this)] {
        if (!self) return;
        for (Bucket* bucket : self->detectedBuckets)
            if (bucket) bucket->SetAroundBuckets();
        self->ClearLists();
    });
}

// The bricks are seen a little longer than the block counts.
void BoosterBlock::FlyApart() {
    if (!bricks) return;
    Object* pieces = bricks->object;
    pieces->SetParent(object->Parent());
    MeshMoves::BlendShape(bricks, 0, 100, 0.25f).SetEase(Ease::OutQuad);
    Tweens::Scale(pieces, 0, 0.2f).SetDelay(0.2f).SetEase(Ease::InBack).OnComplete([pieces = Ref<Object>(pieces)] {
        pieces->Destroy();
    });
}
