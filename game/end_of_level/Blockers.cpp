#include "game/end_of_level/Blockers.h"
#include "app/startup/InitializeManager.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ArrowBox.h"
#include "game/board/obstacles/Barrier.h"
#include "game/board/obstacles/BoxArea.h"
#include "game/board/obstacles/BoxingBox.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/Cage.h"
#include "game/board/obstacles/Carrier.h"
#include "game/board/obstacles/ChainRing.h"
#include "game/board/obstacles/Compass.h"
#include "game/board/obstacles/LightBlocker.h"
#include "game/board/obstacles/ObstacleBlocker.h"
#include "game/board/obstacles/RainbowMove.h"
#include "game/level/Grid.h"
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

// ---- whether it would help to take them away

// Held by nothing that stays.
static bool WouldBeFree(const Bucket* bucket) {
    const auto& holders = bucket->BlockedByFeatures();
    return !bucket->area && bucket->grid && !bucket->ice.isIce && !bucket->crate.isCrate && !bucket->lockObj.isLock &&
           !bucket->hidden.isHidden && !IsOnLift(bucket) && !IsBehindCurtain(bucket) && !IsInChain(bucket) &&
           std::ranges::all_of(holders, [](const IBucketBlocker* holder) {
               return !holder || dynamic_cast<const LightBlocker*>(holder) || dynamic_cast<const Compass*>(holder) ||
                      dynamic_cast<const ArrowBox*>(holder) || dynamic_cast<const Cage*>(holder) ||
                      dynamic_cast<const ChainRing*>(holder);
           });
}

// Of a carrier or a box with buckets inside, onto a cell that would open.
static bool WouldBringAny(const LevelBase& level, const Grid* cell) {
    if (cell->IsEmpty() && cell->TakesBuckets()) return false;
    const auto reaches = [](const auto& all, auto test) {
        return std::ranges::any_of(all, [&](const auto& each) { return each && test(*each); });
    };
    return !level.boxingBoxes.empty() ||
           reaches(level.boxAreas, [cell](const BoxArea& box) { return box.IsInCheckArea(cell); }) ||
           reaches(level.carriers, [cell](const Carrier& each) {
               return each.grid && each.grid->bucket() &&
                      each.CalculateTargetGridPosition() == Vector2Int(cell->row, cell->column);
           });
}

bool Blockers::WouldFreeAny() {
    const LevelBase& level = **LevelBase::instance;
    for (int row = 0; row < level.RowCount(); row++)
        for (int column = 0; column < level.ColumnCount(); column++)
            if (const Grid* cell = level.GridAt(row, column);
                !cell->bucket() && !cell->isWall && !cell->isTunnel && WouldBringAny(level, cell))
                return true;
    std::vector<const Grid*> reached;           // from the front, over cells that would be open
    const auto reach = [&](int row, int column) {
        const Grid* cell = level.GridAt(row, column);
        if (!cell || std::ranges::find(reached, cell) != reached.end()) return false;
        if (cell->bucket()) return WouldBeFree(cell->bucket());
        if (!cell->isWall && !cell->isTunnel) reached.push_back(cell);
        return false;
    };
    for (int column = 0; column < level.ColumnCount(); column++)
        if (reach(0, column)) return true;
    for (size_t i = 0; i < reached.size(); i++) {
        const int row = reached[i]->row, column = reached[i]->column;
        if (reach(row - 1, column) || reach(row + 1, column) || reach(row, column - 1) || reach(row, column + 1))
            return true;
    }
    return false;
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
