// The booster that takes a blocked bucket off the board: with a jump, or with a claw.
#include "game/conveyor/boosters/BoosterManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/Log.h"
#include "engine/platform/Haptics.h"
#include "engine/platform/Preferences.h"
#include "engine/render/Camera.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BoosterBlock.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/FillABucketManager.h"
#include "game/conveyor/boosters/InputHold.h"
#include "game/conveyor/boosters/LooseUnit.h"
#include "game/conveyor/boosters/PickerBooster.h"
#include "game/conveyor/boosters/StashBooster.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/MetaLevel.h"
#include "game/level/MovingBucket.h"
#include "game/level/ResourcePaths.h"
#include <glm/geometric.hpp>

namespace {
constexpr float RevealReach = 1.75f;
constexpr float ClawHeight = 30, CameraStepBack = 50;          // the claw needs room before the camera

// A bucket that has left its cell, and what its landing needs to know.
struct Departure {
    // Refs and a copied name, because the landing reads them after a tween or several waits, when
    // the bucket may be gone.
    Ref<Bucket> bucket;
    Ref<Grid> cell;
    Ref<Tunnel> tunnel;                         // whose exit that is
    std::string name;                           // goes to the tunnel's next bucket
};

void ClosePanel() {
    if (GamePanel* hud = UIManager::Hud()) hud->CloseMoveBlockedBucketPanel();
}
}

// ---- which buckets it can take

bool BoosterManager::IsMoveCandidate(const Bucket* bucket) {
    // A bucket that can be tapped doesn't need this booster, so it is no candidate; ice, a lock or
    // a crate rules a blocked one out.
    return !bucket->isClickabe() && !bucket->ice.isIce && !bucket->lockObj.isLock && !bucket->crate.isCrate &&
           bucket->canMovedByBooster();
}

static bool CanBeChosen(const Bucket* bucket) {
    const TutorialManager* tutorial = TutorialManager::OfLevel();
    // Cell and bucket must point at each other, which leaves out a bucket already in a slot or off
    // its cell. A tutorial stage can narrow the choice further.
    return !bucket->area && bucket->grid && bucket->grid->bucket() == bucket && bucket->object->IsActive() &&
           BoosterManager::IsMoveCandidate(bucket) && (!tutorial || tutorial->IsBucketClickableInCurrentStage(bucket));
}

static void DressPlatform(const Bucket* bucket) {
    const MetaLevelColor* theme = MetaLevel::GroundInUse();
    // Without a ground theme or a platform nothing is changed, and the platform keeps the look it
    // has.
    if (!theme || !bucket->sandboxAlt) return;
    for (MeshRenderer* part : bucket->sandboxAlt->GetAllInChildren<MeshRenderer>(true))
        part->SetSharedMaterial(theme->Wallblock2, 1);
}

static void Light(Bucket* bucket, bool isLit) {
    // MarkTargets comes here each frame, so only a change of state may reach the particle and the
    // animator; otherwise they would be started over and over.
    if (isLit == bucket->isAnimationUp) return;
    if (bucket->clickableBoosterParticle) bucket->clickableBoosterParticle->SetActive(isLit);
    if (!isLit) return bucket->AnimatorDown();
    DressPlatform(bucket);
    bucket->AnimatorUp();
}

// Every bucket of the level in play is set to its present answer, so one that no longer qualifies
// goes down in the same pass that raises the new ones.
template <class IsLit> static void LightAll(IsLit isLit) {
    const LevelBase* level = LevelBase::InPlay();
    for (size_t i = 0; level && i < level->buckets.size(); i++)
        if (Bucket* bucket = level->buckets[i]) Light(bucket, isLit(bucket));
}

void BoosterManager::ActivateClickableBoosterParticles() { LightAll(&CanBeChosen); }
void BoosterManager::DeactivateClickableBoosterParticles() {
    LightAll([](const Bucket*) { return false; });
}

// ---- it leaves the board

static void CutRope(Bucket* bucket) {
    // Read before the loop, which clears the link at both ends; the partner must not go on
    // pointing at a bucket that has left.
    Bucket* partner = bucket->rope.connectedBucket;
    if (!partner) return;
    for (Bucket* end : {bucket, partner}) {
        if (end->rope.ropeRenderer) end->rope.ropeRenderer->SetActive(false);
        end->rope.connectedBucket = nullptr;
    }
}

// Whatever it carries acts as if it had been tapped. Bombs and zips of other buckets don't feel it.
static void Release(Bucket* bucket) {
    if (bucket->toggle.isToggle) bucket->toggle.Remove();
    CutRope(bucket);
    bucket->RevealHiddenBucket();               // before it paints its slot
    if (bucket->bomb.isBomb) bucket->bomb.DefuseBomb();
    if (bucket->key.isKey) bucket->key.FindAndUnlock();
    if (bucket->switchColor.isSwitchColor) bucket->switchColor.MovingToArea();
    if (bucket->availableBox.isAvailableBox) bucket->availableBox.MovingToArea();
    bucket->SetClickabe(true);
    bucket->SetOutline(true, false);
}

static void TakeSlot(Bucket* bucket, Area* slot) {
    slot->Expect(bucket);
    // Expect comes first because this reads currentBucket. A half box that joins a slot held by
    // another bucket isn't the current one, so it doesn't paint there.
    if (bucket->paint.isPaint && (!bucket->halfBox.isHalf || slot->currentBucket == bucket))
        bucket->paint.MovingToArea(slot, bucket);
}

// The slot, if there is one to go to, is taken before the board hears of the move: others may leave at once.
static Departure TakeOffBoard(Bucket* bucket, Area* slot) {
    LevelBase* level = LevelBase::instance;
    Light(bucket, false);
    Release(bucket);
    // Land clears the first two again once the bucket is in its slot; isBoosterUsed isn't cleared
    // there.
    bucket->isMoving = bucket->isMoveBlockedBucketUsed = bucket->isBoosterUsed = true;
    // A rocket passes no slot, as it fills the bucket where it stands.
    if (slot) TakeSlot(bucket, slot);
    level->isCountingDown = true;
    SoundManager::Play("BucketMove");
    Haptics::Play(Haptic::Medium);
    bucket->DecreaseCrateCount();
    if (!bucket->halfBox.isHalf && bucket->percentText) bucket->percentText->object->SetActive(true);
    if (bucket->smokeTrail) bucket->smokeTrail->SetActive(false);
    bucket->DisableObjectsBeforeMove();
    bucket->SetOutline(false, false);
    // An old tween would disturb the way to the slot, and the jump or the claw should start from
    // an upright bucket at full size.
    Tweens::Kill(bucket->object);
    bucket->object->SetRotation(Quaternion(1, 0, 0, 0));
    bucket->object->SetLocalScale(1);

    // Must be filled before the links are cut below: the cell is read from bucket->grid, which is
    // null a few lines on.
    Departure left{bucket, bucket->grid, nullptr, bucket->object->name};
    // The cell is emptied only if it still holds this bucket, so another one assigned to it isn't
    // thrown out.
    if (left.cell && left.cell->bucket() == bucket) left.cell->AssignBucket(nullptr);
    level->CheckAllCarriersAndRemoveBucket(bucket);
    bucket->grid = nullptr;
    // The bucket still stands in its old place, so its position gives the right neighbours.
    BoosterManager::RevealHiddenBucketsAround(bucket);
    if (bucket->sendBox.isSendBox) bucket->sendBox.MovingToArea();
    // Comes after the cell has been emptied, so that the blocks look at the surroundings without
    // this bucket.
    BoosterManager::RefreshAllBoosterBlocks();
    return left;
}

static void MoveNeighbours(Bucket* bucket) {
    LevelBase* level = LevelBase::instance;
    bucket->CheckAndTriggerNearbyBoxingBoxes();
    // The bucket is first taken out of directions and carriers, and only then are they checked for
    // movement; otherwise they would still reckon with it.
    level->CheckAllDirectionsAndRemoveBucket(bucket);
    level->CheckAllCarriersAndRemoveBucket(bucket);
    level->CheckAllCarriersForMovement();
    level->CheckAllDirectionsForMovement();
}

static void TellBoard(Bucket* bucket) {
    BusSystem::CallOnBucketStartedMoving(bucket);
    LevelBase::instance->BucketMoved();
    LevelBase::instance->UpdateAllBucketsAroundCheck();
    LevelBase::instance->CheckAndDisableToggleBuckets();
}

// For the claw, which calls this once it has gripped the bucket. The jump takes the same steps
// itself, with the call for the tunnel in between. TakeOffBoard must have run before.
void BoosterManager::CallBucketMoveEvents(Bucket* bucket) {
    if (!LevelBase::instance) return;
    RevealHiddenBucketsAround(bucket);
    MoveNeighbours(bucket);
    TellBoard(bucket);
}

void BoosterManager::CheckAllBuckets() {
    if (LevelBase::instance) LevelBase::instance->CheckAllBuckets();
}

void BoosterManager::RevealHiddenBucketsAround(const Bucket* center) {
    const LevelBase* level = LevelBase::instance;
    // Without a centre or a level nothing is revealed. The centre is at distance 0, so it is
    // revealed too if the level still lists it.
    for (size_t i = 0; center && level && i < level->buckets.size(); i++)
        if (Bucket* bucket = level->buckets[i];
            bucket && glm::distance(bucket->Position(), center->Position()) <= RevealReach)
            bucket->RevealHiddenBucket();
}

void BoosterManager::RefreshAllBoosterBlocks() {
    const std::vector<BoosterBlock*> blocks = FindAll<BoosterBlock>();
    if (blocks.empty()) return;
    LogInfo("BoosterManager: {0} adet BoosterBlock bulundu, çevreleri tekrar kontrol ediliyor...", blocks.size());
    for (BoosterBlock* block : blocks) block->DetectSurroundingObjects();
    LogInfo("BoosterManager: Tüm BoosterBlock'ların çevreleri güncellendi");
}

// ---- a tunnel fills the cell

void BoosterManager::DispenseTunnelBucket(Tunnel* tunnel, const std::string& vacatedName, Grid* cell) {
    // When the tunnel has no next bucket, the cell must end up empty, even if one is still
    // assigned to it.
    if (Bucket* next = tunnel->GetNextBucket()) tunnel->BringOut(next, cell, vacatedName);
    else if (cell->bucket()) cell->AssignBucket(nullptr);
}

void BoosterManager::CheckForTunnelDispense(const std::string& vacatedName, Grid* cell) {
    // A reserved cell is left to whoever reserved it, or two buckets could end up with the same
    // place. A null cell is allowed and ends here.
    if (!cell || cell->bucket() || cell->isBarrier || !cell->canAcceptBucket || BucketPathfinder::IsReserved(cell))
        return;
    if (Tunnel* tunnel = MovingBucket::FindTunnelExitAtPosition(cell->Position()))
        DispenseTunnelBucket(tunnel, vacatedName, cell);
}

static void Refill(const Departure& left) {
    // The tunnel's next bucket may already be assigned to the cell. CheckForTunnelDispense would
    // turn away from an occupied cell, so that bucket is brought out directly; in other cases the
    // general check looks for a tunnel.
    if (left.tunnel && left.cell->bucket() && left.cell->bucket() == left.tunnel->PeekBucket())
        BoosterManager::DispenseTunnelBucket(left.tunnel, left.name, left.cell);
    else BoosterManager::CheckForTunnelDispense(left.name, left.cell);
    LevelBase::instance->UpdateAllBucketsAroundCheck();
}

// ---- it lands

static void Land(Bucket* bucket) {
    // The move is counted, and the jump announced at the end, even if the bucket has vanished on
    // its way.
    if (PuzzleAnalytics::Instance) {
        PuzzleAnalytics::Instance->AddMovesUsed(1);
        PuzzleAnalytics::Instance->AddMovesLeft(-1);
    }
    if (BoosterManager::instance) BoosterManager::instance->OnCheckBucketArea.Raise();
    if (bucket) {
        bucket->object->SetParent(bucket->area->object);
        bucket->object->SetLocalPosition(Vector3(0));
        // The flags change before the checks below, which must see a bucket that stands in its
        // slot and no longer moves.
        bucket->isOnArea = true;
        bucket->isMoving = bucket->isMoveBlockedBucketUsed = false;
        if (bucket->onAreaParticle) bucket->onAreaParticle->SetActive(true);
        bucket->UpdateWorldPosition();
        BoosterManager::CheckAllBuckets();
        LevelBase::instance->UpdateAllBucketsAroundCheck();     // on its way it may have stood before others
        MovingBucket::SettleInSlot(bucket);
        // Last of the checks, so that a loss is judged only after the bucket has settled and the
        // board is up to date.
        LevelBase::instance->CheckFail();
    }
    BusSystem::CallOnBucketJump();
}

// ---- the two ways there

Object* BoosterManager::FindBucketArea(const Bucket* bucket) {
    // A waiting half that suits the bucket goes before a free slot: with slot 1 empty and a
    // fitting half in slot 2, slot 2 is the answer. Null means that the row is full.
    for (const Bucket* waiting : SlotBuckets())
        if (waiting->halfBox.IsSuitable(bucket)) return waiting->area->object;
    for (Object* slot : BucketAreas::instance->waitingAreas)
        if (!Need<Area>(slot).currentBucket) return slot;
    return nullptr;
}

// None: the bucket stays, and nothing is spent.
static Area* SlotFor(Bucket* bucket) {
    if (IsQaReplayOver()) return nullptr;
    const Object* slot = bucket ? Area::FindBucketArea(bucket) : nullptr;
    // A bucket that can't be chosen is refused silently and the panel stays open, so the player
    // can pick another.
    if (slot) return CanBeChosen(bucket) ? slot->Get<Area>() : nullptr;
    // With a full row the bucket shakes and the panel closes; without a bucket the panel just
    // closes.
    if (bucket) {
        bucket->PlayInvalidClickShakeFeedback();
        SoundManager::Play("FullArea");
    }
    ClosePanel();
    return nullptr;
}

void BoosterManager::SpendMove(ItemIAP item, Placement placement) {
    SoundManager::Play("Booster Use");
    // The move itself goes on in a replay or with an empty stock; only the spending and its report
    // are left out.
    if (GameManager::IsQaReplay() || GetBoosterCount(BoosterTypes::MoveBlockedBucket) < 1) return;
    SavesTogether saves;                        // what is used and its report
    Spend(BoosterTypes::MoveBlockedBucket);
    OnBoosterUsing.Raise(BoosterTypes::MoveBlockedBucket);
    ReportItem(item, -1, 0, placement);
}

void BoosterManager::MoveBlockedBucketToWaitingArea(Bucket* bucket) {
    Area* slot = SlotFor(bucket);
    if (!slot) return;
    ClosePanel();                               // first: while it is open, blocked buckets pass for free ones
    Departure left = TakeOffBoard(bucket, slot);
    MoveNeighbours(bucket);
    // Has to be set before the callback below copies left, or Refill wouldn't know the tunnel.
    left.tunnel = MovingBucket::CallTunnel(left.cell);
    TellBoard(bucket);
    // With the slot as parent, the local target of zero is the slot's own place, so the jump still
    // ends there if the row shifts meanwhile.
    bucket->object->SetParent(slot->object);
    bucket->Squeeze(0.3f);
    Tweens::LocalJump(bucket->object, Vector3(0), 1, 1, 0.3f).SetEase(Ease::Linear).OnComplete([left] {
        // The cell is refilled before the landing, because Land checks for a loss and should count
        // the tunnel's next bucket.
        Refill(left);
        Land(left.bucket);
    });
    SpendMove(ItemIAP::booster_2, Placement::used_booster_2);   // whatever its place in the bar
}

static Routine Carry(PickerBooster* picker, Departure left) {
    // Lives as long as the routine, through all its waits. IsLevelClosed sees it and refuses other
    // boosters until the claw is done.
    const InputHold hold;
    Object* const claw = picker->object;
    // Taken now, while the bucket surely exists; the claw finishes its way to the slot even if the
    // bucket goes.
    const Ref<Object> slot = left.bucket->area->object;
    // An orthographic picture keeps its size when the camera steps back along its view, so only
    // such a camera is moved. ForceApplyCameraSettings ends the change.
    if (const Camera* camera = LevelBase::instance->levelCamera; camera && camera->isOrthographic)
        camera->object->SetPosition(camera->Position() - camera->object->Forward() * CameraStepBack);

    // Each wait is as long as the tween before it; change the two together, or the next step
    // starts too early or late.
    Tweens::Move(claw, left.bucket->Position(), 0.5f);
    co_await Seconds(0.5f);
    picker->ClosePickerLeft();
    picker->ClosePickerRight();
    co_await Seconds(PickerBooster::GripSeconds);
    // Checked again after the waits; without a bucket the claw goes on empty.
    if (left.bucket) {
        left.bucket->object->SetParent(claw);
        BoosterManager::CallBucketMoveEvents(left.bucket);
    }
    // Only now does the claw hold the old bucket; an earlier refill would bring the next one out
    // into a place still taken.
    Refill(left);
    // Up, across and down, to pass over the other buckets: a claw at height 1 rises to 6, keeps 6
    // on its way to the slot and then sinks to the slot's height.
    Tweens::MoveY(claw, claw->Position().y + 5, 0.5f);
    co_await Seconds(0.5f);
    Tweens::Move(claw, {slot->Position().x, claw->Position().y, slot->Position().z}, 0.5f).SetEase(Ease::InOutQuad);
    co_await Seconds(0.5f);
    Tweens::Move(claw, slot->Position(), 0.5f).SetEase(Ease::InCubic);
    co_await Seconds(0.5f);
    picker->PlayParticle();
    picker->OpenPickerLeft();
    picker->OpenPickerRight();
    co_await Seconds(PickerBooster::GripSeconds);
    // Land moves the bucket from the claw to its slot. This must come before the claw is
    // destroyed, which would take its children along.
    Land(left.bucket);
    Tweens::MoveY(claw, ClawHeight, 1).SetEase(Ease::Linear);
    co_await Seconds(1);
    LevelBase::instance->ForceApplyCameraSettings();
    claw->Destroy();
}

// The cell is given up at once, as in every move; the bucket only stands there until the claw has it.
void BoosterManager::MoveBlockedBucketToWaitingAreaAnimation(Bucket* bucket) {
    const Template* prefab = LoadAsset<Template>(ResourcePaths::PICKER_BOOSTER);
    // The prefab is asked for first, so if it can't be loaded, the bucket doesn't shake, the panel
    // stays open and nothing leaves the board.
    Area* slot = prefab ? SlotFor(bucket) : nullptr;
    if (!slot) return;
    ClosePanel();
    Departure left = TakeOffBoard(bucket, slot);
    left.tunnel = MovingBucket::CallTunnel(left.cell);
    SoundManager::Play("PickerSound");
    Object* claw = prefab->Create(bucket->Position() + Vector3(0, ClawHeight, 0), Quaternion(1, 0, 0, 0));
    Carry(claw->Get<PickerBooster>(), left);
    // Spent as soon as the claw is on its way, without waiting for the landing. Item and placement
    // come from the catalogue here, unlike for the jump.
    SpendMove(Catalogue().GetBoosterIAP(BoosterTypes::MoveBlockedBucket),
        Catalogue().GetBoosterUsedPlacement(BoosterTypes::MoveBlockedBucket));
}

// ---- a rocket of the win streak fills a bucket where it stands

// What can't be filled to the rim must stay: off the board and outside the slots no ball would ever reach it.
static bool HasBallsForRocket(Bucket* bucket) {
    Bucket* filled = BucketToFill(bucket);
    // Loose balls and stashed units count together. A bucket at 69.6 is rounded to 70, so 30 units
    // are enough and 29 aren't.
    const int units = LooseUnit::OfBall * int(BallsToTakeFor(filled).size()) + StashBooster::UnitsFor(bucket);
    return RoundToInt(filled->fakePercent) + units >= 100;
}

void BoosterManager::FillBucketByRocket(Bucket* bucket) {
    if (!bucket) return ClosePanel();
    // All refusals come before TakeOffBoard, since nothing here could put the bucket back.
    if (!IsMoveCandidate(bucket) || !LevelBase::instance || !HasBallsForRocket(bucket)) return;
    Departure left = TakeOffBoard(bucket, nullptr);
    MoveNeighbours(bucket);
    left.tunnel = MovingBucket::CallTunnel(left.cell);
    BusSystem::CallOnBucketStartedMoving(bucket);
    // The cell is refilled after one second even if the game's time stands still. The link to the
    // level's object keeps the call from running once that level is gone.
    Tweens::DelayedCall(1, [left] { Refill(left); }).SetUnscaled().LinkTo(LevelBase::instance->object);
    FillABucketRocket(bucket);
}

void BoosterManager::FillABucketRocket(Bucket* bucket) {
    if (IsQaReplayOver() || !FillABucketManager::instance) return;
    // False leaves the player's stock of fills alone. The stash hands over its units after the
    // balls; HasBallsForRocket has counted on both.
    FillABucketManager::instance->FillABucket(bucket, false);
    StashBooster::HandTo(bucket);
}
