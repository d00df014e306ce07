#include "game/board/buckets/Area.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Particles.h"
#include "engine/tween/Tween.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/Conveyor.h"
#include "game/flow/BusSystem.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/level/LevelBase.h"
#include "game/level/ParticleColorChanger.h"
#include <algorithm>

TYPE_TABLE(Area, Component, FIELD(areaMesh), FIELD(paintCountText), FIELD(puddle), FIELD(paintParticle),
    FIELD(paintRemoveParticle));

// ---- which bucket may come

bool Area::CanPlaceBucket(const Bucket* bucket, int& priority) const {
    priority = 0;
    if (currentBucket) {
        priority = 2;
        return currentBucket->halfBox.IsSuitable(bucket) || currentBucket->little.IsSuitable(bucket);
    }
    if (_paintCount > 0) {
        priority = 1;
        return bucket->ballType == paintedType;
    }
    return true;
}

void Area::Expect(Bucket* coming) {
    coming->area = this;
    if (Bucket* waiting = currentBucket) {
        if (waiting->halfBox.isHalf) waiting->halfBox.otherHalfBucket = coming;
        else if (waiting->little.isLittle) waiting->little.Reserve();
    }
    TrySetBucket(coming);
}

bool Area::TrySetBucket(Bucket* bucket) {
    int priority;
    if (currentBucket || !CanPlaceBucket(bucket, priority)) return false;
    ChangeBucket(bucket);
    return true;
}

void Area::ClearBucket() {
    if (currentBucket) ReplaceBucket(nullptr);
}

void Area::ReplaceBucket(Bucket* bucket) {
    if (!currentBucket) return;
    ChangeBucket(bucket);
    CheckBucketShake();
}

void Area::ChangeBucket(Bucket* bucket) {
    currentBucket = bucket;
    if (paintCountText) paintCountText->SetEnabled(!bucket);
    onBucketChanged.Raise(this);
}

template <class Visit> static void ForEachSlot(Visit visit) {
    if (!BucketAreas::instance) return;
    for (Object* slot : BucketAreas::instance->waitingAreas)
        if (Area* area = slot ? slot->Get<Area>() : nullptr) visit(slot, area);
}

Object* Area::FindBucketArea(const Bucket* searchBucket, const std::vector<Object*>& excepts) {
    Object* best = nullptr;
    int bestPriority = -1;
    ForEachSlot([&](Object* slot, Area* area) {
        int priority;
        if (std::find(excepts.begin(), excepts.end(), slot) != excepts.end() ||
            !area->CanPlaceBucket(searchBucket, priority) || priority <= bestPriority)
            return;
        best = slot;
        bestPriority = priority;
    });
    return best;
}

// ---- how much room is left

bool Area::IsVacantForNewBucketMove() {
    if (currentBucket) return currentBucket->isMoving && !currentBucket->isOnArea;
    if (_paintCount <= 0) return true;
    if (!LevelBase::instance) return false;
    for (const Bucket* bucket : LevelBase::instance->buckets)
        if (bucket && bucket->ballType == paintedType) return false;
    ClearPaintLock();
    return true;
}

int Area::CountVacantAreasForFailCheck() {
    int count = 0;
    ForEachSlot([&](Object*, Area* area) { count += area->IsVacantForNewBucketMove(); });
    return count;
}

// ---- paint

void Area::Paint(BallTypes ballType, int count, const Material* colorMat) {
    if (areaMesh) {
        const int slots = areaMesh->MaterialCount();
        if (defaultMaterials.empty())
            for (int slot = 0; slot < slots; slot++) defaultMaterials.push_back(areaMesh->SharedMaterial(slot));
        for (int slot = 0; slot < slots; slot++) areaMesh->SetSharedMaterial(colorMat, slot);
    }
    if (colorMat)
        for (Particles* particles : {paintParticle.Get(), paintRemoveParticle.Get()})
            if (auto* dye = particles ? particles->Get<ParticleColorChanger>() : nullptr)
                dye->ChangeColor(colorMat->color);
    if (puddle) puddle->SetSharedMaterial(colorMat);
    paintedType = ballType;
    SetPaintCount(count);
    BusSystem::OnDestroyBucket->Remove(this, &Area::OnDestroyBucket);
    BusSystem::OnDestroyBucket->Add(this, &Area::OnDestroyBucket);
}

void Area::SetPaintCount(int count) {
    const bool isPainted = count > 0;
    if (paintCountText) {
        paintCountText->SetText(std::to_string(count));
        if (paintCountText->object->IsActiveSelf() != isPainted) {
            paintCountText->object->SetActive(isPainted);
            Particles* effect = isPainted ? paintParticle : paintRemoveParticle;
            if (effect) effect->Restart();
            SpreadPuddle(isPainted);
        }
    }
    if (!isPainted) RestoreMaterials();
    _paintCount = count;
}

void Area::OnDestroyBucket() {
    if (_paintCount < 1) return;
    SetPaintCount(_paintCount - 1);
    if (_paintCount > 0) return;
    BusSystem::OnDestroyBucket->Remove(this, &Area::OnDestroyBucket);
    TellIfFree();
}

// Buckets of other colours may wait for it.
void Area::TellIfFree() {
    if (!currentBucket) BusSystem::CallAreaCleared(this);
}

void Area::ClearPaintLock() {
    _paintCount = 0;
    if (paintCountText) paintCountText->object->SetActive(false);
    SpreadPuddle(false);
    RestoreMaterials();
    BusSystem::OnDestroyBucket->Remove(this, &Area::OnDestroyBucket);
    Tweens::DelayedCall(0, [this] { TellIfFree(); }).LinkTo(object);       // slots are being counted
}

// From the middle outwards, and dries up the same way.
void Area::SpreadPuddle(bool isPainted) {
    if (!puddle || (!isPainted && !puddle->object->IsActiveSelf())) return;
    const Ref<Object> look = puddle->object;
    Tweens::Kill(look);
    if (isPainted) {
        look->SetActive(true);
        look->SetLocalScale({0, 1, 0});
        Tweens::Scale(look, 1, 0.3f);
    } else Tweens::Scale(look, {0, 1, 0}, 0.3f).OnComplete([look] { look->SetActive(false); });
}

void Area::RestoreMaterials() {
    if (!areaMesh) return;
    for (size_t slot = 0; slot < defaultMaterials.size(); slot++)
        areaMesh->SetSharedMaterial(defaultMaterials[slot], int(slot));
}

void Area::OnDestroy() { BusSystem::OnDestroyBucket->Remove(this, &Area::OnDestroyBucket); }

// ---- a bucket that can take what is on the belt trembles

bool Area::IsCollecting() const {
    return currentBucket && currentBucket->CanCollectBalls() && Conveyor::HasMatchingBalls(currentBucket);
}

void Area::CheckBucketShake() {
    if (!currentBucket || !InitializeManager::instance ||
        !InitializeManager::instance->remoteConveyor.changeSpeedOnBucket)
        return;
    const GamePanel* panel = UIManager::Hud();
    const bool waitsForBooster = panel && panel->isMoveBlockedBucketPanelOpen;
    currentBucket->SetShake(!waitsForBooster && IsCollecting());
}

void Area::CheckAllShakes() {
    ForEachSlot([](Object*, Area* area) { area->CheckBucketShake(); });
}
