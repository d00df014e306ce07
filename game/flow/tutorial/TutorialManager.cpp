/*
 * Leads the player through the tutorial stages of a level. Begin shows the current stage unless
 * the tutorial is marked as passed. Bucket taps and booster uses then arrive at the CompleteStage
 * methods, which go through NextStage to the following stage or to Finish, where the mark is saved
 * and the panel closed. An index at the end of the list means that the tutorial is over:
 * CurrentStage then gives null, which the other methods test for. Text and hand are placed anew
 * each late frame, while a routine of its own skips stages that can't be followed.
 */
#include "game/flow/tutorial/TutorialManager.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/platform/Display.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/render/Camera.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/ConveyorArms.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/FillABucketManager.h"
#include "game/conveyor/boosters/InputHold.h"
#include "game/conveyor/boosters/WaitAreaAddButton.h"
#include "game/conveyor/input/RaycastController.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterButton.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/tutorial/TutorialPanel.h"
#include "game/level/LevelBase.h"
#include <algorithm>
#include <cmath>

using Stage = VroskTemplate::TutorialStage;

static constexpr Vector3 Upright{0, 0, -30};     // the glove leans by itself

static TutorialPanel* Overlay() { return UIManager::instance ? UIManager::instance->tutorialPanel.Get() : nullptr; }
static std::string PassedKey(int level) { return "Passed" + std::to_string(level); }
static bool IsAddSlotOnBoard() {
    return InitializeManager::instance && InitializeManager::instance->remoteNewAddSlot.isGroupB;
}

TutorialManager* TutorialManager::OfLevel() {
    return LevelBase::instance ? LevelBase::instance->Get<TutorialManager>() : nullptr;
}

bool TutorialManager::IsShown(int level) { return Preferences::HasKey(PassedKey(level)); }
void TutorialManager::SetShown(int level) {
    // The presence of the key is the mark, as IsShown asks for nothing else; the 0 has no meaning.
    Preferences::SetInt(PassedKey(level), 0);
    SaveOrLog();
}

bool TutorialManager::IsToBePassed() const { return !stages.empty() && !IsShown(saveCount); }

const Stage* TutorialManager::CurrentStage() const {
    return currentStageIndex < int(stages.size()) ? &stages[size_t(currentStageIndex)] : nullptr;
}

bool TutorialManager::IsBucketClickableInCurrentStage(const Bucket* bucket) const {
    const Stage* stage = CurrentStage();
    // Without a stage, or once the tutorial has been passed, every bucket is free. A running stage
    // that lists no cells blocks them all.
    if (!stage || IsShown(saveCount)) return true;
    const auto& cells = stage->clickableBuckets;
    // Cells are held as (row, column), so x is the row.
    return std::find(cells.begin(), cells.end(), Vector2Int(bucket->row, bucket->column)) != cells.end();
}

// ---- from stage to stage

Routine TutorialManager::Begin() {
    co_await EndOfFrame();
    while (InputHold::IsHeld()) co_await NextFrame();
    LogInfo("TutorialManager Start. Save count: {0}, Stages count: {1}", saveCount, stages.size());
    if (IsShown(saveCount)) LogInfo("Tutorial already passed, not showing");
    else {
        LogInfo("Tutorial not passed before, showing current stage");
        ShowCurrentStage();
        // Not awaited: it runs as long as there is a stage, and the handler below has to be added
        // at the start.
        LeaveOutWhatNobodyCanFollow();
    }
    if (TutorialPanel* panel = Overlay()) panel->object->AddComponent<TutorialPanelDisableHandler>()->Initialize(this);
}

Vector2 TutorialManager::PlaceOfText() const {
    const float height = RectTransform::Of(Overlay()->card)->ParentRect()->Size().y;
    // Puts the text at the middle of a bar along the bottom edge, counted from the parent's
    // centre: a bar of 200 in a height of 1000 gives -400.
    if (const BoosterPanel* bar = UIManager::BoosterBar(); bar && takesPlaceOfBoosters)
        return {0, (RectTransform::Of(bar->object)->Size().y - height) / 2};
    // On a tall display the belt lies lower: a text above it moves up, into the room below the coins.
    return Vector2(textPos) + Vector2(0, textPos.y > 0 ? 0.36f * std::max(height - Canvas::Height, 0.0f) : 0);
}

void TutorialManager::ShowCurrentStage() {
    TutorialPanel* panel = Overlay();
    // Only an empty list closes the panel here. A list that has been gone through was closed by
    // Finish.
    if (panel && stages.empty()) panel->Active(false);
    if (!panel || !CurrentStage()) return;
    Stage& stage = stages[size_t(currentStageIndex)];
    panel->Active(true);
    panel->Say(stage.instruction, PlaceOfText());
    UpdateHandPosition();
    // Started once and kept, so later stages go on with the same pulse instead of adding another.
    if (!tween) tween = &TutorialPanel::Pulse(panel->handVisual->object, panel->circleVisual->object);
    if (UIManager::BoosterBar()) UIManager::BoosterBar()->DisableAllButtons();      // also that of the stage before
    // Taken out of the stage before it runs, so showing the stage again doesn't repeat it. The
    // local copy also keeps it alive if the call changes the stage.
    if (const Callback<void()> onStart = std::exchange(stage.onStageStart, nullptr)) onStart();
}

void TutorialManager::CompleteStageOnBucketClick() {
    LogInfo(
        "CompleteStageOnBucketClick called. Current stage: {0}, Total stages: {1}", currentStageIndex, stages.size());
    if (!CurrentStage()) return LogInfo("No more stages to complete");
    // A stage ends in one of two ways, and this flag picks which. The other kind of action is
    // logged and changes nothing.
    if (CurrentStage()->completeOnBoosterUse)
        return LogInfo("Stage {0} requires booster use, not bucket click", currentStageIndex);
    LogInfo("Completing stage {0} with bucket click", currentStageIndex);
    NextStage();
}

void TutorialManager::CompleteStageOnBoosterUse() {
    LogInfo(
        "CompleteStageOnBoosterUse called. Current stage: {0}, Total stages: {1}", currentStageIndex, stages.size());
    if (!CurrentStage()) return LogInfo("No more stages to complete");
    if (!CurrentStage()->completeOnBoosterUse)
        return LogInfo("Stage {0} requires bucket click, not booster use", currentStageIndex);
    LogInfo("Completing stage {0} with booster use", currentStageIndex);
    NextStage();
}

void TutorialManager::CompleteStage() {
    // Ends the last stage only: of three stages, index 2 goes on to Finish, while 0 and 1 stay as
    // they are.
    if (int(stages.size()) == currentStageIndex + 1) NextStage();
}

void TutorialManager::NextStage() {
    LogInfo("NextStage called. Current stage: {0}, Total stages: {1}", currentStageIndex, stages.size());
    // A call after the end stops here, so the index doesn't run past the size and Finish isn't
    // repeated.
    if (!CurrentStage()) return;
    currentStageIndex++;
    LogInfo("Advanced to stage {0}", currentStageIndex);
    // If the panel has been closed in the meantime, the tutorial finishes here even with stages
    // left.
    if (CurrentStage() && UIManager::IsTutorialShown()) ShowCurrentStage();
    else Finish();
    LookAtBoardAtEndOfFrame();
}

// Not sooner: the bucket whose tap ended the stage has yet to leave.
Routine TutorialManager::LookAtBoardAtEndOfFrame() {
    co_await EndOfFrame();
    LevelBase* level = Get<LevelBase>();
    // Comes before CheckFail, so that the board is judged as it stands after the update.
    level->UpdateAllBucketsAroundCheck();
    level->CheckFail();
}

// Such a stage would never end, and the level neither.
Routine TutorialManager::LeaveOutWhatNobodyCanFollow() {
    while (CurrentStage()) {
        // Noted before the waits: if the player moves on meanwhile, the new stage gets a full wait
        // of its own before it is judged.
        const int stage = currentStageIndex;
        co_await Seconds(0.1f);                 // the board is set up by then
        co_await EndOfFrame();
        // A changing board or a held input only puts the verdict off, as the next turn asks again.
        // The index is compared first because CanBeFollowed needs a current stage.
        if (stage == currentStageIndex && !CanBeFollowed() && !Need<LevelBase>(this).IsChanging() &&
            !InputHold::IsHeld())
            NextStage();
    }
}

// The last stage of the second level ends with a press beside the board.
bool TutorialManager::TeachesToHold() const {
    return GameManager::instance->level == 2 && currentStageIndex + 1 == int(stages.size());
}

// A box that the stage names may have gone, or be held or behind others; a booster may have no button.
bool TutorialManager::CanBeFollowed() const {
    const Stage& stage = *CurrentStage();
    const GamePanel* hud = UIManager::Hud();
    const bool fills = hud && hud->isFillABucketPanelOpen;
    // Such a stage needs no bucket or button, so the searches below would wrongly find it
    // impossible.
    if (TeachesToHold()) return true;
    // A booster stage has two halves: until the fill panel is open it needs a button that works,
    // and from then on a bucket to fill.
    if (stage.completeOnBoosterUse && !fills) {
        if (PointsAtAddSlotButton()) return cachedWaitAreaAddButton->object->IsActive();
        // The stage may point at a part inside the button, so the button itself is looked up among
        // the parents.
        const auto* button = stage.button ? stage.button->GetInParents<BoosterButton>() : nullptr;
        return button && button->object->IsActive() && button->IsInteractable();
    }
    // With the fill panel open only buckets on the area count, otherwise only those off it. One
    // bucket that passes all the tests is enough.
    return std::ranges::any_of(Need<LevelBase>(this).buckets, [&](Bucket* bucket) {
        return bucket && bucket->object->IsActive() && bucket->isOnArea == fills &&
               IsBucketClickableInCurrentStage(bucket) && RaycastController::TakesTap(bucket) &&
               (!stage.completeOnBoosterUse || FillABucketManager::HasAvailableBallsForFill(bucket));
    });
}

void TutorialManager::Finish() {
    LogInfo("Tutorial completed, closing panel");
    // Needed when the tutorial ends early: with stages left, CurrentStage would go on giving one,
    // and the skipping routine would never end.
    currentStageIndex = int(stages.size());
    // A replay leaves no mark, so it doesn't use up the player's tutorial.
    if (!GameManager::IsQaReplay()) SetShown(saveCount);
    if (TutorialPanel* panel = Overlay()) {
        Tweens::Kill(panel->handVisual->object);
        Tweens::Kill(panel->circleVisual->object);
        panel->Active(false);
    }
    DisableAllHiddenBallOutlines();
}

void TutorialManager::DisableAllHiddenBallOutlines() {
    LogInfo("Disabling all hidden ball outlines");
    for (ConveyorArms* arm : Need<LevelBase>(this).conveyorArms)
        if (arm) arm->DisableHiddenBallOutlines();
    if (BucketPathfinder::instance && !stages.empty()) BucketPathfinder::instance->UpdateAllBucketsPathfinding();
}

// ---- the hand, and the text

void TutorialManager::OnLateFrame() {
    const TutorialPanel* panel = Overlay();
    if (!UIManager::IsTutorialShown() || !panel) return;
    // Repeated each frame because the display's size or the booster bar can change while a stage
    // is up.
    RectTransform::Of(panel->card)->SetAnchoredPosition(PlaceOfText());
    UpdateHandPosition();
}

WaitAreaAddButton* TutorialManager::AddSlotButton() {
    // The search is repeated until a button is found, and then the result is kept.
    if (!cachedWaitAreaAddButton && IsAddSlotOnBoard()) cachedWaitAreaAddButton = FindFirst<WaitAreaAddButton>(true);
    return cachedWaitAreaAddButton;
}

bool TutorialManager::PointsAtAddSlotButton() const {
    const Stage* stage = CurrentStage();
    // A stage with a cell points at that cell, whatever its text says. This reads only the cached
    // button, so AddSlotButton must have run before.
    if (!stage || stage->cell || !cachedWaitAreaAddButton) return false;
    const std::string words = ToLower(stage->instruction);
    // The text decides, in lower case: "Tap for an EXTRA place" matches. A booster stage can also
    // match through the booster's own tutorial.
    return words.find("slot") != words.npos || words.find("extra") != words.npos ||
           (stage->completeOnBoosterUse && BoosterManager::instance->IsBoosterExtraSlotTutorial());
}

static Vector2 TopOnDisplay(Vector3 place) {
    // Raised by half a unit in the world before it is projected, so the shift on the display
    // depends on the camera.
    return Vector2(Camera::Main()->WorldToScreen(place + Vector3(0, 0.5f, 0)));
}

// Needs a current stage and a main camera; neither is checked here.
Vector2 TutorialManager::TapOnDisplay() { return TargetOnDisplay(*CurrentStage()); }

Vector2 TutorialManager::TargetOnDisplay(const Stage& stage) {
    // Comes first because it fills the cache that PointsAtAddSlotButton reads in the next line.
    const WaitAreaAddButton* addButton = AddSlotButton();
    // The first match wins: the slot button, then the stage's button, then its cell, and last its
    // fixed point.
    if (PointsAtAddSlotButton()) return Vector2(Camera::Main()->WorldToScreen(addButton->Position()));
    if (stage.button) return Need<RectTransform>(stage.button).OnDisplay();
    if (stage.cell) return TopOnDisplay(stage.cell->Position());

    Vector3 point = stage.targetPos;
    if (addButton && addButton->object->IsActive()) {           // the slots have made room for it
        const Vector3 away = point - BucketAreas::instance->waitingAreas[0]->Position();
        // Only a point in the row of the waiting areas moves, whatever its x. With the first area
        // at (0, 1, 3), a target at (2, 1.2, 3) is 0.2 off in y and 0 in z, so its x becomes 1.5.
        if (std::abs(away.y) < 0.5f && std::abs(away.z) < 0.5f) point.x -= 0.5f;
    }
    Vector2 target(Camera::Main()->WorldToScreen(point));
    // These shifts are added after the projection, to a point on the display, unlike the half unit
    // above, which is in the world.
    if (IsAddSlotOnBoard() && stage.completeOnBoosterUse && UIManager::BoosterBar()) {  // and so have the bar's buttons
        if (BoosterManager::instance->IsBoosterMoveBlockedBucketTutorial())
            target.x += UIManager::BoosterBar()->MoveBlockedBucketXShift();
        else if (BoosterManager::instance->IsBoosterFillABucketTutorial())
            target.x += UIManager::BoosterBar()->FillABucketXShift();
    }
    return target;
}

// From the middle of the ring to the fingertip, in pixels of the interface: what a button says stays in view.
Vector2 TutorialManager::HandOffset(const Stage& stage) const {
    // The height over the width tells a tall display from a wide one: 2400 by 1080 gives 2.22 and
    // an x of 50, 2048 by 1536 gives 1.33 and 75.
    if (PointsAtAddSlotButton()) return {Display::Size().y / Display::Size().x > 1.65f ? 50 : 75, -90};
    if (stage.button) return {20, 50};
    const bool isFillTutorial = BoosterManager::instance && BoosterManager::instance->IsBoosterFillABucketTutorial();
    return {isFillTutorial && !stage.completeOnBoosterUse ? -10 : 0, 0};
}

void TutorialManager::UpdateHandPosition() {
    const Stage* stage = CurrentStage();
    TutorialPanel* panel = Overlay();
    // This check covers the projections below, which use the main camera without asking.
    if (!stage || !panel || !Camera::Main()) return;
    // Has to come before the next line, since it is TargetOnDisplay that looks for the slot
    // button.
    const Vector2 target = panel->hand->ParentRect()->ToLocal(TargetOnDisplay(*stage));
    const bool isOnButton = stage->button && !PointsAtAddSlotButton();
    panel->RingOn(isOnButton ? stage->button.Get() : nullptr);
    // Ring and hand can part here: at a cell the ring takes the stage's ringOffset, while the hand
    // stays with the target.
    if (!isOnButton)
        panel->circleVisual->SetAnchoredPosition(
            stage->cell ? panel->hand->ParentRect()->ToLocal(TopOnDisplay(stage->cell->Position() + stage->ringOffset))
                        : target);
    panel->hand->SetAnchoredPosition(target + HandOffset(*stage));
    panel->hand->object->SetLocalEuler(PointsAtAddSlotButton() ? Upright : stage->handRotation);
}
