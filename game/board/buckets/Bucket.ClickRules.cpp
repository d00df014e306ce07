// Who may take a bucket from the board, and what a tap on it does.
#include "game/board/buckets/Bucket.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/Log.h"
#include "engine/base/RaisedFlag.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Area.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/WaitAreaAddButton.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/MovingBucket.h"
#include <algorithm>

// Decides whether a bucket may be taken and carries out the tap on it. Features that hold a bucket
// stand in blockedByFeatures; CheckIfBucketClickable weighs them together with the bucket's own
// states and its way out, and SetAroundBuckets stores the answer in isClickabeR, which the lid and
// the moves read. A tap enters at SetClicked, which filters it by open windows and the tutorial,
// offers it to a waiting booster panel and only then calls Leave. Leave starts the bucket alone or
// together with its rope partner, and tells the others only if it really moves.
static PerRun<bool> isPairLeaving;              // buckets with wings wait meanwhile: the second slot is spoken for

// ---- what holds it

void Bucket::SetClickabe(bool clickable) {
    // Checks nothing itself: the caller has already decided. The flag is stored first because
    // switchColor is told without the new value.
    isClickabeR = clickable;
    if (switchColor.isSwitchColor) switchColor.OnClickableUpdated();
    if (paint.isPaint) paint.UpdateHeight(clickable);
    if (availableBox.isAvailableBox) availableBox.OnClickableUpdated(clickable);
}

// Adding the same holder twice changes nothing. The event is raised only on the step from free to
// held: the first holder raises it, a second one joins silently.
void Bucket::BlockByFeature(IBucketBlocker* featureClass) {
    const bool wasFree = !isBlocedFromAFeature();
    if (IsHeldBy(featureClass)) return;
    blockedByFeatures.push_back(featureClass);
    if (wasFree) onBlockedByFeature.Raise(true);
}

// Destroyed holders are swept out along with the given one, so they can't keep the list from
// becoming empty. False is raised whenever the list ends up empty, even if nothing was in it
// before, so listeners must bear hearing it twice.
void Bucket::ReleaseByFeature(IBucketBlocker* featureClass) {
    std::erase_if(blockedByFeatures, [=](IBucketBlocker* holder) { return !holder || holder == featureClass; });
    if (blockedByFeatures.empty()) onBlockedByFeature.Raise(false);
}

bool Bucket::IsHeldBy(const IBucketBlocker* holder) const {
    return std::ranges::any_of(blockedByFeatures, [=](const IBucketBlocker* each) { return each == holder; });
}

void IBucketBlocker::OnTakenAway(Bucket* bucket) { bucket->ReleaseByFeature(this); }

void Bucket::TellHoldersOfNewCell() {
    // Walks over a copy, because the default OnTakenAway erases from the list through
    // ReleaseByFeature, which would break a loop over the list itself.
    for (IBucketBlocker* holder : std::vector(blockedByFeatures))           // they leave the list
        if (holder) holder->OnTakenAway(this);
}

// A holder that was destroyed without letting go holds nothing.
bool Bucket::isBlocedFromAFeature() const {
    return std::any_of(
        blockedByFeatures.begin(), blockedByFeatures.end(), [](IBucketBlocker* holder) { return holder != nullptr; });
}

// Each holder decides for itself: one whose BlockMoveABucket is false stops taps but lets the
// booster take the bucket. Without holders the answer is true.
bool Bucket::canMovedByBooster() const {
    return std::none_of(blockedByFeatures.begin(), blockedByFeatures.end(),
        [](IBucketBlocker* holder) { return holder && holder->BlockMoveABucket(); });
}

// A rope counts for both of its ends, since each end has the other as connectedBucket.
bool Bucket::BlockedFromShuffle() const {
    return hidden.isHidden || ice.isIce || bomb.isBomb || lockObj.isLock || key.isKey || toggle.isToggle ||
           rope.connectedBucket || crate.isCrate || paint.isPaint || little.isLittle || sendBox.isSendBox;
}

// Adds the features that a shuffle puts up with, so a bucket can have a feature and still be
// shuffled.
bool Bucket::HasAnyFeature() const {
    return BlockedFromShuffle() || switchColor.isSwitchColor || halfBox.isHalf || multiBox.isMultiBox ||
           availableBox.isAvailableBox || pinBox.isPinBox;
}

// ---- whether it may be tapped

// These states and the chain set the flag themselves.
bool Bucket::KeepsOwnClickable() const {
    // A toggle counts only while it is active; an inactive one is judged like a plain bucket.
    return ice.isIce || isMoving || isOnArea || hidden.isHidden || lockObj.isLock ||
           (toggle.isToggle && toggle.isToggleActive) || IsInChain(this);
}

// Compares the stored flag with a fresh answer and changes neither. Buckets that keep their own
// flag are never out of date.
bool Bucket::IsClickableOutOfDate() const { return !KeepsOwnClickable() && isClickabeR != CheckIfBucketClickable(); }

// Both answers are worked out before either flag is written, so setting one bucket can't sway the
// answer for its partner. SetOutline has to come after SetClickabe, because it opens the lid only
// if isClickabeR is already true.
void Bucket::SetAroundBuckets() {
    if (KeepsOwnClickable()) return;
    Bucket* partner = rope.connectedBucket;
    const bool clickable = CheckIfBucketClickable();
    const bool isPartnerClickable = partner && partner->CheckIfBucketClickable();
    SetClickabe(clickable);
    if (partner) partner->SetClickabe(isPartnerClickable);
    SetOutline(clickable, false);
    if (partner) partner->SetOutline(isPartnerClickable, false);
}

// Works out the answer from the present state without storing it. The states that rule a tap out
// come first; the search for a way is left to the end.
bool Bucket::CheckIfBucketClickable() const {
    if (IsOnLift(this)) return false;
    const TutorialManager* tutorial = TutorialManager::OfLevel();
    if (tutorial && !tutorial->IsBucketClickableInCurrentStage(this)) return false;
    if (IsBehindCurtain(this)) return false;
    if (ice.isIce || crate.isCrate || isMoving || hidden.isHidden || lockObj.isLock || isBlocedFromAFeature())
        return false;
    if (rope.connectedBucket && rope.connectedBucket->lockObj.isLock) return false;     // neither leaves alone
    // With a pathfinder, a way to row zero decides; without one, a free side is enough. An
    // inactive toggle needs the free side in both cases, and the way as well if there is a
    // pathfinder.
    const BucketPathfinder* pathfinder = BucketPathfinder::instance.Get();
    if (toggle.isToggle)
        return !toggle.isToggleActive && HasFreeSpaceAround() && (!pathfinder || pathfinder->CanReachRowZero(this));
    return pathfinder ? pathfinder->CanReachRowZero(this) : HasFreeSpaceAround();
}

bool Bucket::HasFreeSpaceAround() const {
    // Looks along the bucket's own axes, so a turned bucket is probed along its own sides. One
    // open side is enough: a ray that hits nothing, or one that meets a bucket already in a slot.
    for (Vector3 way : {object->Forward(), -object->Forward(), object->Right(), -object->Right()}) {
        RayHit hit;
        if (!Physics::Raycast({object->Position(), way}, RAY_DISTANCE, &hit)) return true;
        if (hit.collider->Get<WaitAreaAddButton>()) return true;        // it lies among the slots
        // Anything tagged as Block closes the side without being searched for a Bucket, and so
        // does a collider that has none.
        const Bucket* neighbour = hit.collider->object->tag == "Block" ? nullptr : hit.collider->Get<Bucket>();
        if (neighbour && neighbour->isOnArea) return true;
    }
    return false;
}

// ---- a tap

void Bucket::SetClicked() {
    LevelBase* level = LevelBase::instance.Get();
    if (level && level->isSettingsOpen) return;
    if (UIManager::instance && UIManager::IsShopShown()) return;
    // While this is up, the SetOutline call below leaves the lid alone, since its closing branch
    // asks for _isClicked to be false.
    const RaisedFlag handled(_isClicked);
    // A tutorial that was already shown no longer restricts anything; otherwise only the buckets
    // of the current stage pass.
    if (const TutorialManager* tutorial = TutorialManager::OfLevel()) {
        if (TutorialManager::IsShown(tutorial->saveCount)) {
            LogInfo("Bucket [{0},{1}]: Tutorial already passed before, allowing all bucket clicks", row, column);
        } else if (!tutorial->IsBucketClickableInCurrentStage(this)) {
            return LogInfo("Bucket [{0},{1}] is not clickable in current tutorial stage - CLICK BLOCKED", row, column);
        }
    }
    const GamePanel* hud = UIManager::Hud();
    const bool boosterWaits = hud && (hud->isMoveBlockedBucketPanelOpen || hud->isFillABucketPanelOpen);
    // A hidden bucket takes no ordinary tap, but it can be the target of a booster.
    if (hidden.isHidden && !boosterWaits) return;
    if (level)
        for (const Bucket* bucket : level->buckets)
            if (bucket && bucket->bomb.isBomb && bucket->bomb.bombCount <= 0) return;  // the level is being lost
    if (HandleBoosterPanels()) return;

    CompleteTutorialStageOnBucketClick();
    SetOutline(false, false);  // the lid stays open for the tapped bucket
    Leave();
}

// isMoving is asked twice: first to refuse a bucket already on its way, then to learn whether the
// launch worked. If no slot was found, nobody is told of a move.
void Bucket::Leave() {
    if (isMoving || *isPairLeaving) return;     // a second tap is no second move
    // Kept here because a successful pair launch clears rope.connectedBucket before the partner's
    // event is raised below.
    const Ref<Bucket> partner = rope.connectedBucket;
    if (partner) HandleConnectedBucketMovement();
    else if (auto* mover = Get<MovingBucket>()) mover->MoveBucket();
    if (!isMoving) return;
    BusSystem::CallOnBucketStartedMoving(this);
    if (partner && partner != this && partner->isMoving) BusSystem::CallOnBucketStartedMoving(partner);
    // Called once per tap, also when two buckets leave. The paths are worked out after the launch,
    // as the move can open ways for others.
    if (LevelBase::instance) LevelBase::instance->BucketMoved();
    if (BucketPathfinder::instance) BucketPathfinder::instance->UpdateAllBucketsPathfinding();
}

void Bucket::CompleteTutorialStageOnBucketClick() {
    if (auto* tutorial = TutorialManager::OfLevel()) tutorial->CompleteStageOnBucketClick();
}

// An open booster panel waits for its target: the tap belongs to it.
bool Bucket::HandleBoosterPanels() {
    // Without a manager or a hud the tap stays an ordinary one. If both panels are open, the
    // moving one gets the tap.
    const GamePanel* hud = GameManager::instance ? UIManager::Hud() : nullptr;
    if (hud && hud->isMoveBlockedBucketPanelOpen) return HandleMoveBlockedBucketPanel();
    return hud && hud->isFillABucketPanelOpen && HandleFillABucketPanel();
}

// Returns true on every path, so a tap under this panel never turns into an ordinary move. A
// bucket in a slot, on its way or without a cell is ignored and the panel stays open.
bool Bucket::HandleMoveBlockedBucketPanel() {
    if (isOnArea || isMoving || !grid) return true;
    if (isClickabeR) UIManager::Hud()->CloseMoveBlockedBucketPanel();  // no blocked bucket, so no target
    else if (!BoosterManager::instance) return true;
    else if (BoosterManager::Catalogue().useNewMove)
        BoosterManager::instance->MoveBlockedBucketToWaitingAreaAnimation(this);
    else BoosterManager::instance->MoveBlockedBucketToWaitingArea(this);
    CompleteTutorialStageOnBucketClick();
    return true;
}

// Only a bucket in a slot that is no half can be filled; a tap on another one closes the panel.
// The tutorial stage is completed in both cases.
bool Bucket::HandleFillABucketPanel() {
    if (!isOnArea || halfBox.isHalf) UIManager::Hud()->CloseFillABucketPanel();
    else if (BoosterManager::instance) BoosterManager::instance->FillABucket(this, true);
    CompleteTutorialStageOnBucketClick();
    return true;
}

// ---- two buckets on one rope leave together

bool Bucket::CanMoveToArea() const {
    // Only asks, launches nothing. This bucket's own flag must be set here, even if its partner
    // could be tapped.
    if (!isClickabeR) return false;
    if (rope.connectedBucket) return CanMoveConnectedBucket();
    const auto* mover = Get<MovingBucket>();
    return mover && mover->CanMoveBucket();
}

namespace {
// Left is the one with the smaller x.
struct RopePair {
    Bucket *left, *right;
};
// Null means that no slot was found; both may point to the same slot.
struct PairSlots {
    Object *left = nullptr, *right = nullptr;
};

// The bucket must have a partner. With equal x, the bucket that was asked counts as the right one.
RopePair PairOf(const Bucket* bucket) {
    auto* self = const_cast<Bucket*>(bucket);
    Bucket* partner = bucket->rope.connectedBucket;
    const bool isLeft = self->object->Position().x < partner->object->Position().x;
    return isLeft ? RopePair{self, partner} : RopePair{partner, self};
}

// A slot for each, or the same one where the right one joins the left one in it.
PairSlots FindSlots(RopePair pair) {
    // The left one chooses first; if it finds nothing, the right one isn't looked up at all. The
    // second search is handed the left slot, so that two buckets that don't merge get different
    // ones.
    PairSlots slots;
    slots.left = Area::FindBucketArea(pair.left);
    if (!slots.left) return slots;
    const bool merges = !Need<Area>(slots.left).currentBucket &&      // else the left one joins the one that waits
                        (pair.left->halfBox.IsSuitable(pair.right) || pair.left->little.IsSuitable(pair.right));
    slots.right = merges ? slots.left : Area::FindBucketArea(pair.right, {slots.left});
    return slots;
}

}

// One tappable end is enough to take both along, but a lock on either end holds both.
bool Bucket::CanMoveConnectedBucket() const {
    const Bucket* partner = rope.connectedBucket;
    if ((!isClickabeR && !partner->isClickabeR) || lockObj.isLock || partner->lockObj.isLock) return false;
    const PairSlots slots = FindSlots(PairOf(this));
    return slots.left && slots.right;
}

// If neither end can be tapped, nothing happens; if only the slots are lacking, both ends show it.
void Bucket::HandleConnectedBucketMovement() {
    Bucket* partner = rope.connectedBucket;
    if (!isClickabeR && !partner->isClickabeR) return;
    if (CanMoveConnectedBucket()) return MoveConnectedBucketsToAreas();
    ShowInsufficientAreaWarning();
    partner->ShowInsufficientAreaWarning();
}

void Bucket::MoveConnectedBucketsToAreas() {
    const RopePair pair = PairOf(this);
    // Looked up again before anything changes. The caller has just found both slots, so neither is
    // null here.
    const PairSlots slots = FindSlots(pair);
    ToggleAllSwitchBuckets();
    pair.left->RevealHiddenBucket();            // before their rope goes
    pair.right->RevealHiddenBucket();
    const auto launch = [](Bucket* bucket, Object* slot, bool countsForBombs) {
        bucket->SetClickabe(true);              // only now: each launch has the whole board looked at again
        if (auto* mover = bucket->Get<MovingBucket>()) mover->MoveBucketToSpecificArea(slot, countsForBombs);
    };
    {
        // Keeps Leave from starting another bucket while the two launches run.
        const RaisedFlag leaving(*isPairLeaving);
        if (pair.right->bomb.isBomb) pair.right->bomb.DefuseBomb();         // this move takes it away, too
        // Only the left launch is marked as counting for bombs, so the pair is one move for them
        // and not two.
        launch(pair.left, slots.left, true);
        launch(pair.right, slots.right, false);
    }
    // Comes last, because it cuts the link that tells the two buckets they belong together.
    DisconnectRopeBuckets();
}

void Bucket::DisconnectRopeBuckets() {
    Bucket* partner = rope.connectedBucket;
    for (Bucket* bucket : {this, partner}) {
        const Ref<Object> display = bucket->rope.ropeRenderer;
        if (!display) continue;
        // Taken off the bucket so that it falls on the spot while the bucket moves away. It rises
        // for 0.25 s, then drops and shrinks, and is hidden after 0.25 + 0.3 + 0.3 = 0.85 s.
        display->SetParent(nullptr);
        Tweens::Rotate(display, {display->LocalEuler().x - 45, 0, 0}, 0.5f).SetEase(Ease::OutBack);
        const Vector3 place = display->Position();
        Tweens::Move(display, place + Vector3(0, 1, 0), 0.25f).SetEase(Ease::OutBack).OnComplete([display, place] {
            Tweens::Move(display, {place.x, 0, place.z}, 0.5f).SetEase(Ease::OutBounce);
            Tweens::Scale(display, 0, 0.3f).SetDelay(0.3f).SetEase(Ease::InBack).OnComplete([display] {
                display->SetActive(false);
            });
        });
    }
    // Both links are cleared at once, without waiting for the animation, so neither bucket is left
    // with a one-sided partner.
    rope.connectedBucket = partner->rope.connectedBucket = nullptr;
}

void Bucket::ShowInsufficientAreaWarning() {
    // SetClicked switched the outline off on the way here; this puts it back if the bucket can
    // still be tapped.
    SetOutline(isClickabeR, false);
    PlayInvalidClickShakeFeedback();
    AnimateOutlineWarning();
}

// ---- every move flips all toggles

void Bucket::ToggleAllSwitchBuckets() {
    LevelBase* level = LevelBase::instance.Get();
    if (!level) return;
    // An index and a fresh size in each round keep the loop valid even if the list should change
    // under it. The check below runs once all toggles have flipped.
    for (size_t i = 0; i < level->buckets.size(); i++)
        if (Bucket* bucket = level->buckets[i]; bucket && bucket->toggle.isToggle) bucket->toggle.ToggleState();
    level->CheckAndDisableToggleBuckets();
}
