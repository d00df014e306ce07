/*
 * Launches a bucket from its cell into a slot, flies it there and settles it. The public moves
 * check whether it may go and pass it to MoveBucketToArea, which changes the board at once and
 * starts the jump, at times after a delay. A Launch travels by value through the tween callbacks
 * to Arrive and Land, which finish what had to wait for the landing: the tunnel's next bucket, the
 * merging in the slot and the check for a loss. The flags isMoving and isOnArea keep a bucket from
 * being launched twice.
 */
#include "game/level/MovingBucket.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include <algorithm>
#include <glm/gtx/norm.hpp>

TYPE_TABLE(MovingBucket, Component);

// Copied into the callbacks, since the locals of the launching call are gone by the time the
// bucket lands.
struct MovingBucket::Launch {
    Ref<Bucket> bucket;
    Ref<Grid> cell;                             // that it left
    Ref<Tunnel> tunnel;                         // whose exit that is
    float jumpDelay = 0;
};

// ---- may it leave?

bool MovingBucket::MayLeave() const {
    const Ref bucket = Get<Bucket>();
    if (bucket->isOnArea || bucket->isMoving || bucket->frontBucket || bucket->lockObj.isLock) return false;
    const GamePanel* hud = GameManager::instance ? UIManager::Hud() : nullptr;
    // The open panel stands in for being clickable only; the obstacles tested above hold a bucket
    // back even then.
    return bucket->isClickabe() || (hud && hud->isMoveBlockedBucketPanelOpen);
}

bool MovingBucket::CanMoveBucket() const { return MayLeave() && Area::FindBucketArea(Get<Bucket>()); }

void MovingBucket::MoveBucket(bool shouldDecreaseBombCount) {
    // A bucket that may not leave is refused without a sign. The sound and the shake are for one
    // that could go but finds no slot.
    if (!MayLeave()) return;
    Bucket* bucket = Get<Bucket>();
    if (Object* slot = Area::FindBucketArea(bucket))
        return MoveBucketToArea(slot, shouldDecreaseBombCount, 0, Vector3(0), 0);
    bucket->SetOutline(true, false);
    SoundManager::Play("FullArea");
    Haptics::Play(Haptic::Light);
    // Without an empty slot the bucket shakes. If some are empty but none suits this bucket, it
    // shows the warning.
    if (Area::CountEmptyAreas() < 1) bucket->PlayInvalidClickShakeFeedback();
    else bucket->ShowInsufficientAreaWarning();
}

void MovingBucket::MoveBucketToSpecificArea(Object* targetArea, bool shouldDecreaseBombCount) {
    if (!MayLeave()) return;
    if (targetArea) return MoveBucketToArea(targetArea, shouldDecreaseBombCount, 0, Vector3(0), 0);
    const Ref bucket = Get<Bucket>();
    bucket->SetOutline(true, false);
    bucket->PlayInvalidClickShakeFeedback();
    SoundManager::Play("FullArea");
}

void MovingBucket::ForceMoveBucketToArea(
    Object* targetArea, float jumpDelay, Vector3 preJumpLift, float preJumpLiftDuration) {
    // Skips MayLeave, so a locked or covered bucket goes too, but not one that is in flight or has
    // landed. Bomb counts are left alone.
    const Ref bucket = Get<Bucket>();
    if (!bucket->isOnArea && !bucket->isMoving && targetArea)
        MoveBucketToArea(targetArea, false, jumpDelay, preJumpLift, preJumpLiftDuration);
}

// ---- the launch. Elements look at the board in the middle of it, so the order of these steps counts.

static void SetOffElements(Bucket* bucket) {
    // These run while the bucket is still in its cell and under its old parent.
    if (bucket->bomb.isBomb) bucket->bomb.DefuseBomb();
    if (bucket->key.isKey) bucket->key.FindAndUnlock();
    bucket->CheckAndRevealHiddenBuckets();
}

static void DropElements(Bucket* bucket) {
    // The flag is cleared even if there is no zip to shrink, so this happens once per bucket.
    if (std::exchange(bucket->toggle.isToggle, false))
        if (Object* zip = bucket->toggle.toggleRenderer) {
            zip->SetActive(true);
            Tweens::Scale(zip, 0, 0.3f).SetEase(Ease::InBack);
        }
    if (bucket->switchColor.isSwitchColor) bucket->switchColor.MovingToArea();
    if (bucket->availableBox.isAvailableBox) bucket->availableBox.MovingToArea();
    if (bucket->pinBox.isPinBox) bucket->pinBox.MovingToArea();
}

static void StandStill(Bucket* bucket) {
    bucket->SetOutline(false, false);
    if (bucket->smokeTrail) bucket->smokeTrail->SetActive(false);
    // The running tweens are killed before the reset, or they would overwrite the rotation and
    // scale set here.
    Tweens::Kill(bucket->object);
    bucket->object->SetRotation(Quaternion(1, 0, 0, 0));
    bucket->object->SetLocalScale(1);
}

void MovingBucket::MoveBucketToArea(
    Object* targetArea, bool shouldDecreaseBombCount, float jumpDelay, Vector3 preJumpLift, float preJumpLiftDuration) {
    Bucket* bucket = Get<Bucket>();
    LevelBase* level = LevelBase::instance;
    Area* slot = targetArea->Get<Area>();
    if (shouldDecreaseBombCount) level->DecreaseBombBuckets(bucket->bomb.isBomb ? bucket : nullptr);
    bucket->DisableObjectsBeforeMove();
    SetOffElements(bucket);

    // The cell is looked up now and kept, because Land may set the row to -1 and the cell could
    // then no longer be found from it.
    Launch launch{bucket, level->GridAt(bucket->row, bucket->column), nullptr, jumpDelay};
    // With the slot as parent, the jump to local zero ends at the slot's origin.
    bucket->object->SetParent(targetArea);
    slot->Expect(bucket);
    if (BoosterManager::instance) BoosterManager::instance->OnCheckBucketArea.Raise();
    DropElements(bucket);
    level->isCountingDown = true;
    bucket->DecreaseCrateCount();
    SoundManager::Play("BucketMove");
    Haptics::Play(Haptic::Medium);
    // From here until Land MayLeave says no, so a second tap during the flight does nothing.
    bucket->isMoving = true;
    // A delayed bucket keeps its text hidden until Jump.
    if (!bucket->halfBox.isHalf && jumpDelay <= 0 && bucket->percentText) bucket->percentText->object->SetActive(true);

    // Another may have come to its cell meanwhile.
    if (launch.cell && launch.cell->bucket() == bucket) launch.cell->AssignBucket(nullptr);
    bucket->CheckAndTriggerNearbyBoxingBoxes();
    bucket->CheckAndRemoveFromElevator();
    if (const Template* blocker = BlockerPrefab()) blocker->Create(bucket->Position(), Quaternion(1, 0, 0, 0));
    StandStill(bucket);

    // Carriers, loops and tunnels answer to the empty cell.
    level->CheckAllCarriersAndRemoveBucket(bucket);
    level->CheckAllCarriersForMovement();
    level->CheckAllDirectionsForMovement();
    // Needs the cell emptied above, as CallTunnel puts nothing into a taken one. Land uses the
    // tunnel kept here.
    launch.tunnel = CallTunnel(launch.cell);
    if (bucket->sendBox.isSendBox) bucket->sendBox.MovingToArea();
    // A half box paints only if the slot has it as its current bucket, not if it is about to join
    // another.
    if (bucket->paint.isPaint && (!bucket->halfBox.isHalf || slot->currentBucket == bucket))
        bucket->paint.MovingToArea(slot, bucket);

    // The lift is cut to the delay: 0.8 s of lift in a delay of 0.5 s becomes 0.5 s, so the
    // interval before it can't turn negative.
    if (jumpDelay <= 0) Jump(launch);
    else JumpLater(launch, preJumpLift, std::min(preJumpLiftDuration, jumpDelay));
    Bucket::ToggleAllSwitchBuckets();
}

const Template* MovingBucket::BlockerPrefab() {
    static const Template* const prefab = LoadAsset<Template>("Prefabs/NavmeshBlocker");
    return prefab;
}

// Buckets further back fly longer: row 0 takes 0.3 s, row 4 takes 0.5 s.
float MovingBucket::GetJumpDuration(int row) { return 0.3f + 0.05f * float(row); }

void MovingBucket::JumpLater(const Launch& launch, Vector3 lift, float liftSeconds) {
    Object* bucket = launch.bucket->object;
    // The length is squared, so a lift shorter than 0.001 counts as none.
    const bool isLifted = liftSeconds > 0 && glm::length2(lift) > 0.000001f;
    Sequence& wait = Tweens::NewSequence();
    // The lift fills the end of the delay: with a delay of 1 s and a lift of 0.3 s the bucket
    // waits 0.7 s, rises, and jumps at 1 s.
    wait.AppendInterval(launch.jumpDelay - (isLifted ? liftSeconds : 0));
    if (isLifted) wait.Append(Tweens::Move(bucket, bucket->Position() + lift, liftSeconds));
    wait.OnComplete([launch] { Jump(launch); }).LinkTo(bucket);
}

void MovingBucket::Jump(const Launch& launch) {
    Bucket* bucket = launch.bucket;
    if (launch.jumpDelay > 0 && !bucket->halfBox.isHalf && bucket->percentText)
        bucket->percentText->object->SetActive(true);
    bucket->Squeeze(GetJumpDuration(bucket->row));
    // The height grows with the row as well, 1 for row 0 and 2 for row 2. The squeeze above gets
    // the same duration, so both end together.
    Tweens::LocalJump(bucket->object, Vector3(0), 1 + 0.5f * float(bucket->row), 1, GetJumpDuration(bucket->row))
        .SetEase(Ease::Linear)
        .OnComplete([launch] { Arrive(launch); });
}

// ---- the landing

void MovingBucket::Arrive(const Launch& launch) {
    if (PuzzleAnalytics::Instance) {
        PuzzleAnalytics::Instance->AddMovesUsed(1);
        PuzzleAnalytics::Instance->AddMovesLeft(-1);
    }
    // The bucket may be gone by now. The move is counted and the jump announced all the same.
    if (launch.bucket) Land(launch);
    BusSystem::CallOnBucketJump();
}

void MovingBucket::Land(const Launch& launch) {
    Bucket* bucket = launch.bucket;
    bucket->isOnArea = true;
    bucket->isMoving = false;
    if (bucket->onAreaParticle) bucket->onAreaParticle->SetActive(true);
    bucket->UpdateWorldPosition();
    LevelBase* level = LevelBase::instance;
    // Done only after the jump, whose height and duration depend on the row.
    if (level && !level->elevators.empty() && bucket->row == 0) bucket->row = -1;
    bucket->CheckAndRemoveFromElevator();
    bucket->isMoveBlockedBucketUsed = false;
    if (!level) return;
    level->CheckAllBuckets();
    // Dispenses only if the cell still holds the bucket that CallTunnel put there. The test for a
    // bucket keeps an empty cell from matching an empty tunnel.
    if (launch.tunnel && launch.cell && launch.cell->bucket() && launch.cell->bucket() == launch.tunnel->PeekBucket())
        BoosterManager::DispenseTunnelBucket(launch.tunnel, bucket->object->name, launch.cell);
    level->UpdateAllBucketsAroundCheck();
    // Comes before CheckFail, so that a merged bucket is already off the level's list when the
    // loss is judged.
    SettleInSlot(bucket);
    level->CheckFail();
}

void MovingBucket::SettleInSlot(Bucket* arrived) {
    Bucket* standing = MergeInSlot(arrived);
    if (standing == arrived) {
        arrived->AnimateBlendShapes();
        arrived->_hasAnimatedBlendShapes = true;
    }
    // Brings a running tween to its end first, so that the punch starts from the final scale.
    Tweens::Complete(standing->object);
    Tweens::PunchScale(standing->object, {0, -0.2f, 0}, 0.2f, 1, 0).LinkTo(standing->object);
    standing->Wobble();
}

// A half or little box joins the one that waits in its slot. Gives the bucket that stands there now.
Bucket* MovingBucket::MergeInSlot(Bucket* arrived) {
    Bucket* waiting = arrived->area ? arrived->area->currentBucket : nullptr;
    if (!waiting || waiting == arrived || (!arrived->halfBox.isHalf && !arrived->little.isLittle)) return arrived;
    // Taken off the list before it is destroyed, so the level keeps no pointer to it.
    std::erase_if(LevelBase::instance->buckets, [arrived](Bucket* each) { return each == arrived; });
    arrived->object->Destroy();
    if (arrived->halfBox.isHalf) {
        waiting->halfBox.Merged();
        if (waiting->percentText) waiting->percentText->object->SetActive(true);
    } else waiting->little.Merge();
    return waiting;
}

// ---- the next bucket of a tunnel

Tunnel* MovingBucket::FindTunnelExitAtPosition(Vector3 vacatedPosition) {
    if (!LevelBase::instance) return nullptr;
    for (Tunnel* tunnel : LevelBase::instance->tunnels)
        if (tunnel && tunnel->HasBuckets() && tunnel->IsExit(vacatedPosition)) return tunnel;
    return nullptr;
}

Tunnel* MovingBucket::CallTunnel(Grid* vacated) {
    Tunnel* tunnel = vacated ? FindTunnelExitAtPosition(vacated->Position()) : nullptr;
    // The tunnel is returned even when the cell gets nothing; Land checks the cell again before it
    // dispenses.
    if (!tunnel || vacated->bucket() || !tunnel->CanSpawnBucket()) return tunnel;
    const bool isClaimed = BucketPathfinder::IsReserved(vacated);           // by a belt or a throw
    // The next bucket is only peeked at: it holds the cell during the flight and leaves the tunnel
    // at the landing.
    if (!isClaimed) vacated->AssignBucket(tunnel->PeekBucket());
    return tunnel;
}
