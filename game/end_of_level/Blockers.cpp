#include "game/end_of_level/Blockers.h"
#include "app/startup/InitializeManager.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ArrowBox.h"
#include "game/board/obstacles/Barrier.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/Cage.h"
#include "game/board/obstacles/ChainRing.h"
#include "game/board/obstacles/Compass.h"
#include "game/board/obstacles/LightBlocker.h"
#include "game/board/obstacles/ObstacleBlocker.h"
#include "game/board/obstacles/RainbowMove.h"
#include "game/level/LevelBase.h"
#include <algorithm>

namespace {
bool MayRemoveSwitchBoxes() {
    return InitializeManager::instance && InitializeManager::instance->removeBlocker.canRemoveSwitchBox;
}
bool IsSwitchBox(const Bucket* bucket) { return bucket && !bucket->isOnArea && bucket->toggle.isToggle; }

template <class T> bool HasAny(const std::vector<Ref<T>>& list) {
    return std::ranges::any_of(list, [](const Ref<T>& element) { return bool(element); });
}

// Letting go makes the board look at its lists, so the list is emptied first.
template <class T> void Remove(std::vector<Ref<T>>& list, void (T::*release)() = nullptr) {
    for (const Ref<T>& element : std::exchange(list, {})) {
        if (element && release) (element.Get()->*release)();
        if (element) element->object->Destroy();
    }
}
}

Blockers Blockers::OnBoard() {
    const LevelBase* level = LevelBase::instance;
    if (!level) return {};
    return {.barrier = HasAny(level->barriers),
        .compass = HasAny(level->compasses),
        .switchBox = MayRemoveSwitchBoxes() && std::ranges::any_of(level->buckets,
                                                   [](const Bucket* one) { return IsSwitchBox(one) && one->grid; }),
        .rainbow = HasAny(level->rainbowMoves),
        .cage = HasAny(level->cages),
        .lockedObstacle = std::ranges::any_of(
            level->obstacles, [](const ObstacleBlocker* one) { return one && one->IsLockActive(); }),
        .other = HasAny(level->lightBlockers) || HasAny(level->arrowBoxes) || HasAny(level->obstacles) ||
                 HasAny(level->chainBoxRings) || HasAny(level->chainBoxLinks)};
}

bool Blockers::MayHoldAny() {
    return std::ranges::any_of(LevelBase::instance->buckets, [](const Bucket* one) {
        return one && !one->area && !one->ice.isIce && !one->crate.isCrate && !one->lockObj.isLock &&
               !IsUnderBox(one) && !IsBehindCurtain(one) && !IsInChain(one);
    });
}

const char* Blockers::Caption() const {
    if (barrier + compass + switchBox + rainbow + cage + lockedObstacle > 1) return "Continue and remove them";
    if (barrier) return "Continue and remove the barrier";
    if (compass) return "Continue and remove the compass";
    if (switchBox) return "Continue and Remove The Switch Box";
    if (rainbow) return "Continue and Remove the Rainbow";
    return cage ? "Continue and remove the cage" : "Continue and remove them";
}

void Blockers::RemoveAll() {
    LevelBase* level = LevelBase::instance;
    if (!level) return;
    Remove(level->barriers, &Barrier::ReleaseGridBlockImmediate);
    Remove(level->lightBlockers, &LightBlocker::ForceReleaseAndDestroy);
    Remove(level->compasses, &Compass::ReleaseGridBlockImmediate);
    Remove(level->arrowBoxes, &ArrowBox::ForceReleaseAndDestroy);
    if (MayRemoveSwitchBoxes())
        for (Bucket* bucket : level->buckets)
            if (IsSwitchBox(bucket)) bucket->toggle.Remove();
    Remove(level->rainbowMoves, &RainbowMove::ReleaseGridBlockImmediate);
    RemoveAllCagesFromLevel();
    Remove(level->obstacles, &ObstacleBlocker::ReleaseGridBlockImmediate);
    Remove(level->chainBoxRings, &ChainRing::ReleaseBlockImmediate);
    Remove(level->chainBoxLinks);
    ChainLinkAddon::DestroyAllUnderBuckets(level->buckets);
    level->UpdateAllBucketsAroundCheck();
    level->CallLater(0, [level] { level->UpdateAllBucketsAroundCheck(); });  // their colliders are gone by then
}

void Blockers::RemoveAllCagesFromLevel() {
    if (LevelBase::instance) Remove(LevelBase::instance->cages, &Cage::ReleaseBucket);
}
