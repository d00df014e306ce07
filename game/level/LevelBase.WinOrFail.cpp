// When LevelBase finds its level won or lost. LevelManager carries it out.
#include "game/level/LevelBase.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/async/Task.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/buckets/SendBoxDispatcher.h"
#include "game/board/obstacles/Barrier.h"
#include "game/board/obstacles/BoxArea.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/ChainBase.h"
#include "game/board/obstacles/Compass.h"
#include "game/board/obstacles/Curtain.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/ConveyorArms.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/StashBooster.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/level/FailType.h"
#include "game/level/Grid.h"
#include "game/level/LevelManager.h"
#include <algorithm>

// ---- won?

void LevelBase::CheckWin() { CheckWinLater().Forget(); }

Task<void> LevelBase::CheckWinLater() {
    const Ref<LevelManager> manager = LevelManager::instance.Get();
    const bool wasReplay = GameManager::IsQaReplay();
    co_await Seconds(0.2f);
    if (instance != this || !manager || LevelManager::instance != manager || wasReplay != GameManager::IsQaReplay())
        co_return;
    if (GameManager::instance && GameManager::instance->IsQaReplayFinished()) co_return;
    // Those in a tunnel count once they are out: a badly made one may end at a wall, and the level must still be won.
    const bool isAnyLeft = std::any_of(
        buckets.begin(), buckets.end(), [](Bucket* bucket) { return bucket && bucket->object->IsActive(); });
    if (!isAnyLeft) manager->Success();
}

// ---- lost?

bool LevelBase::HasBlockingBucketMovementInProgress() {
    const LevelBase* level = instance.Get();
    return level && std::any_of(level->buckets.begin(), level->buckets.end(),
                        [](Bucket* bucket) { return bucket && bucket->isMoving; });
}

void LevelBase::GetConveyorBallSlotState(bool& anyBallAvailable, bool& hasEmptySpace) const {
    anyBallAvailable = hasEmptySpace = false;
    if (!Conveyor::instance) return;
    for (Object* point : Conveyor::instance->conveyorPoints) {
        if (!point || point->ChildCount() == 0) continue;
        (point->Child(0)->ChildCount() > 0 ? anyBallAvailable : hasEmptySpace) = true;
        if (anyBallAvailable && hasEmptySpace) return;
    }
}

template <class Test> static bool AnySlotBucket(Test test) {
    if (!BucketAreas::instance) return false;
    for (Object* slot : BucketAreas::instance->waitingAreas)
        if (Area* area = slot ? slot->Get<Area>() : nullptr; area && area->currentBucket && test(area)) return true;
    return false;
}
static bool HasBallsForSlots() {
    return AnySlotBucket([](Area* area) { return Conveyor::HasMatchingBalls(area->currentBucket); });
}

// Its last balls are on their way: its slot will soon be free, or take another colour.
static bool IsAboutToClear(const Bucket* bucket) {
    const Bucket* inner = bucket->multiBox.InnerBucket();
    return bucket->isOnArea && !bucket->ice.isIce && !bucket->crate.isCrate &&
           Approximately((inner ? inner : bucket)->fakePercent, 100);
}

// A key on its way, a curtain that rolls up: they free buckets soon, and ask again when they have.
static bool IsAnythingOpening(const LevelBase& level) {
    return std::any_of(level.buckets.begin(), level.buckets.end(),
               [](const Bucket* bucket) { return bucket && bucket->lockObj.isOpening; }) ||
           AnyOn<ChainBase>(level.chains, [](const ChainBase* chain) { return chain->isOpening; }) ||
           AnyOn<Curtain>(level.curtains, [](const Curtain* curtain) { return curtain->isOpening; });
}

bool LevelBase::IsChanging() const {
    return HasBlockingBucketMovementInProgress() || AreMoversAtWork() || IsAnythingOpening(*this);
}

// Its balls are there, but what it still waits for may never come: the other little box, or the last knock on its
// crate.
static bool IsAnyFullButHeld() {
    return AnySlotBucket([](Area* area) {
        return Approximately(area->currentBucket->fakePercent, area->currentBucket->MaxFillPercent()) &&
               !IsAboutToClear(area->currentBucket) && !area->currentBucket->halfBox.isHalf;
    });
}

// Neither full nor about to go: it waits for balls.
static bool IsAnyUnfilled(const LevelBase& level) {
    return std::any_of(level.buckets.begin(), level.buckets.end(), [](const Bucket* bucket) {
        return bucket && bucket->object->IsActive() && !bucket->isInDestruction() &&
               bucket->fakePercent < bucket->MaxFillPercent();
    });
}

// Chests wait for a move. Where none can be made, they throw onto what was emptied since the last one.
static bool OpenAnyChest(const LevelBase& level) {
    return std::any_of(level.boxAreas.begin(), level.boxAreas.end(), [](BoxArea* chest) {
        if (chest) chest->Trigger();
        return chest && chest->IsTriggered();
    });
}

// The target of a send box that found no slot before. It may also have the one that the player has bought, but can't
// use.
static bool SendWaitingTarget(LevelBase& level) {
    level.isPlayerNext = false;
    SendBoxDispatcher::SendPending();
    return LevelBase::HasBlockingBucketMovementInProgress();
}

static bool CanBeTapped(const Bucket* bucket) {
    return bucket && !bucket->isOnArea && bucket->grid && bucket->isClickabe();
}

// A bucket can go to a slot, or is about to free its own.
static bool IsAnyGoing(const LevelBase& level) {
    return std::any_of(level.buckets.begin(), level.buckets.end(), [](const Bucket* bucket) {
        return bucket && (IsAboutToClear(bucket) || (CanBeTapped(bucket) && bucket->CanMoveToArea()));
    });
}

static void ChangeAsWithMove(LevelBase& level) {
    for (Compass* compass : level.compasses)
        if (compass) compass->SwitchState();
    for (Barrier* barrier : level.barriers)
        if (barrier) barrier->SwitchState();
    for (size_t i = 0; i < level.buckets.size(); i++)  // one with wings may leave at once, and bring more
        if (Bucket* bucket = level.buckets[i]; bucket && bucket->toggle.isToggle)
            bucket->toggle.SetSwitchState(!bucket->toggle.isToggleActive);
    level.UpdateAllBucketsAroundCheck();
}

// Rockets took moves from the player that a needle, a zip or a barrier may need to come round. These go on by
// themselves until a bucket is free; after four steps all are as they were.
static bool MakeUpForMissedMoves(LevelBase& level) {
    for (int moves = 0; level.missesMoves && moves < 4; moves++) {
        ChangeAsWithMove(level);
        if (IsAnyGoing(level) || LevelBase::HasBlockingBucketMovementInProgress()) return true;
    }
    return false;
}

void LevelBase::CheckFail() {
    if (!Conveyor::instance || UIManager::IsTutorialShown() || HasBlockingBucketMovementInProgress()) return;
    if (InitializeManager::instance && InitializeManager::instance->remoteConveyor.changeSpeedOnBucket) {
        Area::CheckAllShakes();
        SetDoubleConveyorSpeed(AnySlotBucket([](const Area* area) { return area->IsCollecting(); }));
    }
    if (buckets.empty() || !BucketAreas::instance || IsAnythingOpening(*this) || BoosterManager::IsAtWork()) return;
    if (AreMoversAtWork()) return CheckAllCarriersForMovement();  // they ask again when they are done

    if (Tunnel::ServeOpenExits()) return;

    // The count cleans slots whose paint nobody needs: before the search for a way.
    const int vacant = Area::CountVacantAreasForFailCheck();
    if (IsAnyGoing(*this)) return;
    bool isAnyBallOnBelt, hasBeltRoom;
    GetConveyorBallSlotState(isAnyBallOnBelt, hasBeltRoom);
    const bool armsHaveBalls =  // and give them; a damaged belt never gets ready for any
        Conveyor::instance->IsReady && ((conveyorarmsLeft && conveyorarmsLeft->HasAnyBall()) ||
                                           (conveyorarmsRight && conveyorarmsRight->HasAnyBall()));
    const bool willBeltFill = hasBeltRoom && armsHaveBalls && vacant != int(BucketAreas::instance->waitingAreas.size());
    if (willBeltFill || HasBallsForSlots()) return;
    const bool isAnyBallLeft = isAnyBallOnBelt || StashBooster::UnitsHeld() > 0;
    if (!LevelManager::instance) return;
    if (!isAnyBallLeft && !IsAnyFullButHeld()) {  // most often the level is as good as won
        if (!armsHaveBalls && IsAnyUnfilled(*this)) LevelManager::instance->Fail(FailType::NoBalls);
        return;
    }
    if (OpenAnyChest(*this) || SendWaitingTarget(*this)) return;
    ReleaseLastToggles();  // something may have closed the last way after the last move
    if (IsAnyGoing(*this) || MakeUpForMissedMoves(*this)) return;
    LevelManager::instance->Fail(WhatIsMissing());
}

// Space can also be short with one slot left, when only roped pairs could go.
FailType LevelBase::WhatIsMissing() const {
    const bool isAnyTappable = std::any_of(buckets.begin(), buckets.end(), &CanBeTapped);
    return isAnyTappable ? FailType::NoSpace : FailType::NoClickable;
}

bool LevelBase::CheckSecondAreaFail() {
    if (!BucketAreas::instance || UIManager::IsTutorialShown() || IsChanging() || BoosterManager::IsAtWork())
        return false;
    return !IsAnyGoing(*this) && !HasBallsForSlots();
}
