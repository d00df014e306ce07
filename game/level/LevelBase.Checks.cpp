// What LevelBase looks after on its whole board, after each move and each change.
#include "game/level/LevelBase.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/board/obstacles/Carrier.h"
#include "game/board/obstacles/ChainBase.h"
#include "game/board/obstacles/Direction.h"
#include "game/level/Grid.h"
#include <algorithm>

// The call may lengthen the list, so it is walked by number.
template <class T, class Call> static void ForEach(const std::vector<Ref<T>>& all, Call call) {
    for (size_t i = 0; i < all.size(); i++)
        if (T* each = all[i]) call(each);
}

// Neighbours first, then the chains, the same order as in SetUpBuckets. The pathfinder comes last
// and so works with the results of both.
void LevelBase::UpdateAllBucketsAroundCheck() {
    ForEach(buckets, [](Bucket* bucket) { bucket->SetAroundBuckets(); });
    DisableAllChainBuckets();
    if (BucketPathfinder::instance) BucketPathfinder::instance->UpdateAllBucketsPathfinding();
}

void LevelBase::DisableAllChainBuckets() {
    ForEach(chains, [](Object* chain) {
        if (auto* group = chain->Get<ChainBase>()) group->DisableChainBuckets();
    });
}

void LevelBase::CheckAllCarriersForMovement() {
    ForEach(carriers, [this](Carrier* carrier) {
        Grid* target;
        // A carrier sets off only with a bucket on its own cell and a free target on the board. A
        // target outside makes TryGetGrid fail.
        if (carrier->grid && carrier->grid->bucket() && TryGetGrid(carrier->CalculateTargetGridPosition(), target) &&
            !target->bucket())
            carrier->ActivateCarrier();
    });
}

// Waking happens whatever the bucket is, even null. After that the first carrier standing on the
// bucket's cell plays its animation and ends the search.
void LevelBase::CheckAllCarriersAndRemoveBucket(Bucket* bucket) {
    Carrier::WakeAll();
    for (Carrier* carrier : carriers)
        if (carrier && carrier->grid && bucket && carrier->grid == bucket->grid)
            return carrier->PlayMaterialAnimation();     // the cell itself is empty by now
}

void LevelBase::CheckAllDirectionsAndRemoveBucket(Bucket*) {}

void LevelBase::CheckAllDirectionsForMovement() {
    // One mark for each group id given out so far: GetAvailableDirectionGroupID counts up from
    // directionGroupID, so valid ids lie below it.
    std::vector<char> hasTurned(size_t(directionGroupID), false);
    ForEach(directions, [&](Direction* direction) {
        const int group = direction->GroupID();
        // The first direction met acts for its whole group: with groups 0, 1, 1 two calls are
        // made. Ids out of range are passed over.
        if (group < 0 || group >= int(hasTurned.size()) || hasTurned[size_t(group)]) return;
        hasTurned[size_t(group)] = true;
        direction->ActivateCarrier();
    });
}

void LevelBase::BucketMoved() {
    // Cleared before the event, so that listeners already find it false.
    isPlayerNext = false;
    onMoveDone.Raise();
}

void LevelBase::CheckAllBuckets() {
    // Missing buckets count as gone, and an empty list counts as clear.
    const bool isBoardClear =
        std::all_of(buckets.begin(), buckets.end(), [](Bucket* bucket) { return !bucket || bucket->isOnArea; });
    // The boost comes once for each level: the flag stops later calls, and OnEnable reads it to
    // bring the final speeds back.
    if (!isBoardClear || one) return;
    ApplyFinishSpeedBoost();
    one = true;
}

void LevelBase::CheckAndDisableToggleBuckets() { ReleaseLastTogglesLater(); }

// Toggles flip only when something moves: once nothing else can, they would stay shut for ever.
Routine LevelBase::ReleaseLastTogglesLater() {
    co_await EndOfFrame();
    ReleaseLastToggles();
}

// Opens the toggles only if no other bucket can be tapped. Two toggles beside one tappable bucket
// stay; beside a blocked one both open. Buckets in slots or on the move count as neither.
void LevelBase::ReleaseLastToggles() {
    if (InitializeManager::instance && InitializeManager::instance->removeBlocker.canRemoveSwitchBox) return;
    int toggles = 0, movable = 0;
    ForEach(buckets, [&](Bucket* bucket) {
        if (bucket->isOnArea || bucket->isMoving) return;
        if (bucket->toggle.isToggle) toggles++;
        else if (bucket->isClickabe() && bucket->object->IsActive()) movable++;
    });
    if (toggles == 0 || movable > 0) return;
    LogInfo("Kalan tüm bucket'lar toggle bucket - toggle bucket'ları kapatılıyor");
    // This pass takes toggles in slots or on the move as well, which the count left out. Clearing
    // isToggle also makes a second call end early.
    ForEach(buckets, [](Bucket* bucket) {
        if (!bucket->toggle.isToggle) return;
        LogInfo("Toggle bucket kapatılıyor: {0}", bucket->object->name);
        bucket->toggle.SetSwitchState(false);
        bucket->toggle.isToggle = false;
    });
    // Neighbours and paths were worked out while the toggles were shut, so they are worked out
    // again.
    UpdateAllBucketsAroundCheck();
}
