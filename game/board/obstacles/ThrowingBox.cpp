/*
 * Holds the buckets of a closed box and throws them onto the board. SpawnBuckets fills a queue,
 * and the derived boxes choose cells, put them into reservedGrids and call LaunchBallToPosition
 * for them. A reservation ends when its bucket lands or can't be thrown, or when the box closes or
 * shrinks. After such changes the rest of the board is told to look again, because other movers
 * hold back from reserved cells.
 */
#include "game/board/obstacles/ThrowingBox.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BoxArea.h"
#include "game/board/obstacles/BoxingBox.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/flow/GameDatas.h"
#include "game/flow/ScriptableManager.h"
#include "game/flow/SoundManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include <algorithm>

TYPE_TABLE(ThrowingBox, Component, FIELD(boxRenderer), FIELD(ballCountText));

static constexpr float InsideScale = 0.75f;     // small enough for the box to hide them

static void SetTouchable(Bucket* bucket, bool isTouchable) {
    if (auto* collider = bucket->Get<Collider>()) collider->SetEnabled(isTouchable);
}

// ---- the buckets inside

void ThrowingBox::SpawnBuckets() {
    const LevelManager* manager = LevelManager::instance.Get();
    const Template* prefab = manager ? manager->BucketPrefab() : nullptr;
    // Without a prefab or a level the queue stays empty.
    if (!prefab || !LevelBase::instance) return;
    for (BallTypes color : nestedBalls) {
        Object* placed = prefab->Create(LevelBase::instance->bucketParent);
        placed->SetPosition(Position());
        placed->SetLocalScale(nestedBucketQueue.empty() ? InsideScale : 0);         // only the next one can be seen
        const Ref bucket = placed->Get<Bucket>();
        bucket->ballType = color;
        // Blocked and untouchable until Land undoes both, so a bucket inside can't be tapped
        // through the box.
        bucket->BlockByFeature(this);
        SetTouchable(bucket, false);
        nestedBucketQueue.push_back(bucket);
    }
    UpdateBallCountText();
}

void ThrowingBox::UpdateBallCountText() {
    if (ballCountText) ballCountText->SetText(std::to_string(nestedBucketQueue.size()));
}

// ---- a throw

bool ThrowingBox::IsInReserveGrid(const Grid* cell) const {
    // Its own cell counts as reserved too, for as long as the box stands there.
    return cell == grid ||
           std::any_of(reservedGrids.begin(), reservedGrids.end(), [cell](const Grid* each) { return each == cell; });
}

bool ThrowingBox::CanTakeBucket(const Grid* cell) { return cell && cell->IsEmpty() && cell->TakesBuckets(); }

void ThrowingBox::LaunchBallToPosition(Grid* target, float jumpDuration) {
    // Checked before the queue is touched: the bucket stays inside for a later throw, and only the
    // reservation is given up.
    if (!CanTakeBucket(target)) return ReleaseGrid(target);         // something has closed it since it was chosen
    const Ref<Bucket> bucket = nestedBucketQueue.front();
    nestedBucketQueue.pop_front();
    // The following bucket had scale 0 and now becomes the visible one.
    if (!nestedBucketQueue.empty() && nestedBucketQueue.front())
        nestedBucketQueue.front()->object->SetLocalScale(InsideScale);
    UpdateBallCountText();
    // The entry is gone from queue and count even if its bucket no longer exists. The cell must
    // not stay reserved for it.
    if (!bucket) return ReleaseGrid(target);
    flying++;
    bucket->object->SetParent(nullptr);
    SoundManager::Play("BucketMove");
    bucket->Squeeze(jumpDuration);
    if (boxRenderer) {
        // Brings a running punch to its end first. Otherwise the scale read below would be one
        // from the middle of it, and the box would slowly change its size.
        Tweens::Complete(boxRenderer);
        Tweens::PunchScale(boxRenderer, boxRenderer->LocalScale() * 0.03f, 0.15f, 1, 0);
    }
    Tweens::Scale(bucket->object, 1, jumpDuration);
    Tweens::Jump(bucket->object, StandingPlace(target), 2, 1, jumpDuration)
        .OnComplete([self = Ref<ThrowingBox>(this), bucket, cell = Ref<Grid>(target)] {
            // Box, bucket or cell may have gone during the flight, so the landing needs all three.
            if (self && bucket && cell) self->Land(bucket, cell);
        });
}

void ThrowingBox::ReleaseGrid(const Grid* cell) {
    std::erase_if(reservedGrids, [cell](const Grid* each) { return each == cell; });
}

void ThrowingBox::Close() {
    isTriggered = false;
    // The cells are given back before CheckFail, so that it judges the board with them open.
    ReleaseAllReservedGrids();
    if (LevelBase::instance) LevelBase::instance->CheckFail();
}

// What stood still before the reserved cells goes on.
void ThrowingBox::ReleaseAllReservedGrids() {
    // Cleared before the others look, or they would still find the cells taken.
    reservedGrids.clear();
    LookAtBoardAgain();
    if (LevelBase::instance) LevelBase::instance->CheckAllCarriersForMovement();
}

void ThrowingBox::Land(Bucket* bucket, Grid* target) {
    flying--;
    // The reservation turns into an occupied cell without anyone looking at the board in between.
    ReleaseGrid(target);
    target->SetBucket(bucket);
    SetTouchable(bucket, true);
    bucket->ReleaseByFeature(this);
    bucket->Wobble();
    LevelBase* level = LevelBase::instance;
    if (!level) return;
    LookAtBoardAgain();
    level->CheckAllCarriersForMovement();       // one below it pushes it on
}

// ---- the end

void ThrowingBox::Shrink() {
    ReleaseAllReservedGrids();
    CheckAndRevealNearbyHiddenBuckets();
    if (auto* collider = Get<Collider>()) collider->SetEnabled(false);
    if (ballCountText) ballCountText->object->SetActive(false);
    // Shrinks the whole object if there is no separate renderer. Disappear follows when that is
    // done, so the cell stays a wall for another 0.3 seconds.
    Tweens::Scale(boxRenderer ? boxRenderer.Get() : object, 0, 0.3f)
        .SetEase(Ease::InBack)
        .OnComplete([self = Ref<ThrowingBox>(this)] { self->Disappear(); });
}

void ThrowingBox::CheckAndRevealNearbyHiddenBuckets() const {
    const GameDatas& settings = ScriptableManager::Settings();
    // One length for all four ways: the wider spacing plus half a unit. With spacings of 1 and 1.2
    // the ray is 1.7 long.
    const float reach = std::max(settings.bucketRowSpacing, settings.bucketColumnSpacing) + 0.5f;
    for (Vector3 way : {Vector3(0, 0, 1), Vector3(0, 0, -1), Vector3(1, 0, 0), Vector3(-1, 0, 0)}) {
        RayHit hit;
        // Looks only at what the ray hits first. If that has no bucket, nothing is revealed on
        // this side.
        Bucket* bucket = Physics::Raycast({Position(), way}, reach, &hit) ? hit.collider->Get<Bucket>() : nullptr;
        if (bucket && bucket->hidden.isHidden) bucket->RevealHiddenBucket();
    }
}

void ThrowingBox::Disappear() {
    FXPoolManager::PlayFX("particles/BoxingBoxParticle", Position() + Vector3(0, 0.5f, 0));
    object->SetActive(false);
    if (grid) grid->isWall = false;
    LevelBase* level = LevelBase::instance;
    if (!level) return;
    // Serves both lists, as both kinds of box derive from this class. In the list that doesn't
    // hold this box nothing is erased.
    const auto isThis = [this](const ThrowingBox* each) { return each == this; };
    std::erase_if(level->boxAreas, isThis);
    std::erase_if(level->boxingBoxes, isThis);
    // The cell has to be open and the box out of the lists by now, as the others decide by these.
    LookAtBoardAgain();
    level->CheckFail();
}
