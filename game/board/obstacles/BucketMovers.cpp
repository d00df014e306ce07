/*
 * Answers what the elements that move buckets have to know: which cell is near, what holds a
 * bucket back, and whether the board is still changing. The tests for holders go through a
 * bucket's BlockedByFeatures and pick out one kind by its type; the tests for the whole board go
 * through the lists of LevelBase::instance. CarryTo does the actual moving and keeps ropes
 * attached, and LookAtBoardAgain refreshes what depends on where buckets stand.
 */
#include "game/board/obstacles/BucketMovers.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BoosterBlock.h"
#include "game/board/obstacles/BoxArea.h"
#include "game/board/obstacles/BoxingBox.h"
#include "game/board/obstacles/Carrier.h"
#include "game/board/obstacles/ChainBase.h"
#include "game/board/obstacles/CoveringBox.h"
#include "game/board/obstacles/Curtain.h"
#include "game/board/obstacles/Direction.h"
#include "game/board/obstacles/ElevatorBase.h"
#include "game/board/obstacles/LightBlocker.h"
#include "game/board/obstacles/PinBase.h"
#include "game/board/obstacles/RainbowMove.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include <algorithm>
#include <glm/gtx/norm.hpp>

// The first of equally near ones, row by row.
Vector2Int NearestCell(Vector3 worldPosition) {
    const LevelBase* level = LevelBase::instance.Get();
    Vector2Int nearest(0, 0);
    // Squared distances are compared, which gives the same order without taking roots.
    float reach = INFINITY;
    for (int row = 0; level && row < level->RowCount(); row++)
        for (int column = 0; column < level->ColumnCount(); column++) {
            const Grid* cell = level->GridAt(row, column);
            const float distance = cell ? glm::distance2(cell->Position(), worldPosition) : INFINITY;
            // A missing cell has an infinite distance and is skipped even while reach is still
            // infinite. Being equal isn't enough, so the earlier cell wins a tie.
            if (distance >= reach) continue;
            reach = distance;
            nearest = {row, column};
        }
    return nearest;
}

Vector3 StandingPlace(const Grid* cell) {
    return cell->Position() + (Carrier::FindCarrierAtPosition(cell->Position()) ? Carrier::BUCKET_OFFSET : Vector3(0));
}

void StandOnBelt(Bucket* bucket) {
    const Vector3 place = bucket->Position();
    // The height is set and not added, so a second call doesn't lift the bucket any further.
    bucket->object->SetPosition({place.x, Carrier::BUCKET_OFFSET.y, place.z});
    bucket->rope.FollowBuckets();
}

void CarryTo(Bucket* bucket, Vector3 place, float seconds) {
    // Puts the bucket at the end of its earlier move, so that two tweens don't steer it at once.
    Tweens::Complete(bucket->object);
    Tween& way = Tweens::Move(bucket->object, place, seconds);
    // Without a rope nothing has to follow, so the callbacks are left out.
    if (!bucket->rope.connectedBucket) return;
    way.OnUpdate([bucket = Ref<Bucket>(bucket)] { bucket->rope.FollowBuckets(); });
    // The rope follows once more from the final place. The lids follow only here, not on the way.
    way.OnComplete([bucket = Ref<Bucket>(bucket)] {
        bucket->rope.FollowBuckets();
        bucket->rope.FollowLids();
    });
}

bool IsInTunnel(const Bucket* bucket) { return bucket->object->Parent() && bucket->object->Parent()->Get<Tunnel>(); }

bool Contains(const std::vector<Ref<Bucket>>& buckets, const Bucket* bucket) {
    return std::any_of(buckets.begin(), buckets.end(), [bucket](const Bucket* each) { return each == bucket; });
}

template <class Holder, class Test> static bool IsHeldByAny(const Bucket* bucket, Test test) {
    // The cast gives null for holders of another kind, and these are skipped. The test thus runs
    // only on a Holder.
    return std::ranges::any_of(bucket->BlockedByFeatures(), [test](const IBucketBlocker* each) {
        const auto* holder = dynamic_cast<const Holder*>(each);
        return holder && test(*holder);
    });
}
template <class Holder> static bool IsHeldByAny(const Bucket* bucket) {
    return IsHeldByAny<Holder>(bucket, [](const Holder&) { return true; });
}

bool IsOnLift(const Bucket* bucket) { return IsHeldByAny<ElevatorBase>(bucket); }
bool IsBehindCurtain(const Bucket* bucket) {
    // Asks isActive, while IsHeldInPlace asks count > 0. A curtain that has counted down to 0 but
    // is still active therefore hides its buckets, yet no longer holds them in place.
    return IsHeldByAny<Curtain>(bucket, [](const Curtain& curtain) { return curtain.isActive; });
}
bool IsInChain(const Bucket* bucket) { return IsHeldByAny<ChainBase>(bucket); }
bool IsUnderBox(const Bucket* bucket) { return IsHeldByAny<CoveringBox>(bucket); }

// Joins the single tests into one answer for movers. Without a level it says false, even for a
// bucket that has a holder.
bool IsHeldInPlace(const Bucket* bucket) {
    const LevelBase* level = LevelBase::instance.Get();
    if (!level) return false;
    if (IsOnLift(bucket) || IsUnderBox(bucket)) return true;
    // A booster block is searched for through its own detectedBuckets, and it counts only while a
    // pin blocks it.
    for (const BoosterBlock* block : level->boosterBlocks)
        if (block && block->isBlockedByPin && Contains(block->detectedBuckets, bucket)) return true;
    return IsHeldByAny<Curtain>(bucket, [](const Curtain& curtain) { return curtain.count > 0; }) || IsInChain(bucket);
}

bool IsClosedToMovers(const Grid* cell) {
    // The flag on the cell is not enough: once the elevator's object is gone or inactive, the lift
    // no longer closes the cell. The order of the tests keeps a null elevator from being used.
    const bool isOverLift = cell->isElevatorGrid && cell->elevator && cell->elevator->object->IsActive();
    return cell->isWall || cell->isTunnel || isOverLift || cell->isBarrier || !cell->TakesBuckets();
}

bool AreMoversAtWork() {
    const LevelBase* level = LevelBase::instance.Get();
    if (!level) return false;
    // Skips empty references, so the tests below can use their element unchecked.
    const auto any = [](const auto& all, auto isAtWork) {
        return std::any_of(all.begin(), all.end(), [&](const auto& each) { return each && isAtWork(each.Get()); });
    };
    // Stops at the first element at work. Pins and elevators are listed as plain objects, so AnyOn
    // has to fetch their component first.
    return any(level->carriers, [](const Carrier* each) { return each->IsAtWork(); }) ||
           any(level->directions, [](const Direction* each) { return each->isMoving; }) ||
           any(level->rainbowMoves, [](const RainbowMove* each) { return each->IsMoving(); }) ||
           any(level->lightBlockers,
               [](const LightBlocker* each) { return each->Phase == LightBlocker::LightBlockPhase::ResolvingGreen; }) ||
           AnyOn<PinBase>(level->pins, [](const PinBase* each) { return each->IsSlidingOut(); }) ||
           any(level->boxAreas, [](const BoxArea* each) { return each->IsTriggered(); }) ||
           any(level->boxingBoxes, [](const BoxingBox* each) { return each->IsTriggered(); }) ||
           any(level->buckets,
               [&](const Bucket* each) {
                   // Buckets are asked too, because a holder about to let go will change the board
                   // although nothing is moving yet.
                   return any(each->BlockedByFeatures(),
                       [](const IBucketBlocker* holder) { return holder->IsAboutToRelease(); });
               }) ||
           AnyOn<ElevatorBase>(level->elevators, [](const ElevatorBase* each) { return each->IsRising(); });
}

// To be called after buckets have changed places. Neighbours are brought up to date first, then
// the lights, and the available boxes check their areas last, on the refreshed board.
void LookAtBoardAgain() {
    LevelBase* level = LevelBase::instance.Get();
    if (!level) return;
    level->UpdateAllBucketsAroundCheck();
    LightBlocker::NotifyBlockingRedWatchesMayHaveChanged();
    // The size is read anew each time, since CheckArea may send buckets off and change the list
    // under the loop.
    for (size_t i = 0; i < level->buckets.size(); i++)
        if (Bucket* bucket = level->buckets[i]; bucket && bucket->availableBox.isAvailableBox)
            bucket->availableBox.CheckArea();
}
