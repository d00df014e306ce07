/*
 * Fills free points of the main belt from a side arm's queue. When the main belt reports ready,
 * the places of the queue are recorded; from then on, a main point that passes this gate with an
 * empty first holder can take the balls of the queue's head. The points behind then step one place
 * forward, and the emptied head leaves both the arm's list and its container. A short step window,
 * shared by the arms, is opened by these steps and counted down each frame.
 */
#include "game/conveyor/ConveyorArmsChecker.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "engine/tween/Tween.h"
#include "game/conveyor/ArmsFollower.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/ConveyorArms.h"
#include "game/flow/BusSystem.h"
#include "game/level/LevelBase.h"
#include <algorithm>
#include <cmath>

TYPE_TABLE(ConveyorArmsChecker, Component, FIELD(conveyorArms), FIELD(conveyorSpeed));

static constexpr float TransferSeconds = 0.3f, StepSeconds = 0.03f;
static constexpr float HopOverRail = 1.3f;      // in the small scale of a holder

namespace {
// Both arms count the one timer down.
struct StepWindow {
    bool isOpen = false;
    float secondsLeft = 0;
};
}
static PerRun<StepWindow> stepWindow;

// This is a reference to the shared flag. Code that sets it while no seconds are left must also
// clear it, since OnFrame returns early then.
bool& ConveyorArmsChecker::isMovingFollowers() { return stepWindow->isOpen; }

void ConveyorArmsChecker::OnStart() { BusSystem::OnMainConveyorReady->Add(this, &ConveyorArmsChecker::SetReady); }

void ConveyorArmsChecker::OnDisable() {
    BeltGate::OnDisable();
    BusSystem::OnMainConveyorReady->Remove(this, &ConveyorArmsChecker::SetReady);
}

void ConveyorArmsChecker::SetReady() {
    IsReady = true;
    if (!conveyorArms) return;
    // Place i is where point i stands now, so the places must be recorded before the queue first
    // steps.
    conveyorArms->PrepareConveyorPointsForSpeedApply();  // the main belt may be ready before the arm knows its points
    for (const Object* point : conveyorArms->conveyorPoints) {
        cashPosition.push_back(point->Position());
        cashRotation.push_back(EulerAngles(point->Rotation()));
    }
}

void ConveyorArmsChecker::OnFrame() {
    if (stepWindow->secondsLeft <= 0) return;
    // With two arms running, each frame is subtracted twice, so a window of 0.3 seconds closes
    // after about 0.15.
    stepWindow->secondsLeft -= Time::Delta();
    if (stepWindow->secondsLeft <= 0) *stepWindow = {};
}

// Any child of the holder counts as a ball; a null point or a missing holder counts as empty.
static bool HasBallIn(const Object* point, int holder) {
    return point && point->ChildCount() > holder && point->Child(holder)->ChildCount() > 0;
}

static bool HasAnyBall(const Object* point) {
    for (int holder = 0; holder < Conveyor::HolderCount; holder++)
        if (HasBallIn(point, holder)) return true;
    return false;
}

// Takes the head out of the queue; its container must not count it any more.
static void RemoveHead(Object* head) {
    head->SetParent(nullptr);
    head->Destroy();
}

void ConveyorArmsChecker::OnPointPassed(Object* mainPoint) {
    if (!IsReady || !conveyorArms || HasBallIn(mainPoint, 0)) return;
    const Object* queue = conveyorArms->conveyorPointsParent;
    auto& points = conveyorArms->conveyorPoints;
    if (!queue || queue->ChildCount() == 0 || points.empty() || !points[0] || points[0]->ChildCount() == 0) return;
    if (HasBallIn(points[0], 0)) return Transfer(mainPoint);
    // A head with an empty first holder is dropped without a transfer: this main point passes
    // unfilled, and the next head serves a later one.
    RemoveHead(points[0]);
    points.erase(points.begin());
}

void ConveyorArmsChecker::Transfer(Object* mainPoint) {
    Object* queue = conveyorArms->conveyorPointsParent;
    auto& points = conveyorArms->conveyorPoints;
    MoveBalls(queue->Child(0), mainPoint);
    StepForward();
    if (!HasAnyBall(points[0])) {
        // The emptied head must still be at index 0 here, because false makes the reveal begin at
        // index 1, the next head. Removing it first would skip a point.
        conveyorArms->CheckAndRevealFirstHiddenArmsFollower(false);
        if (Object* head = queue->Child(0); !HasBallIn(head, 0)) {
            std::erase(points, head);
            RemoveHead(head);
        }
    }
    conveyorArms->MoveAnimationConveyor(conveyorSpeed);
}

void ConveyorArmsChecker::MoveBalls(Object* head, Object* mainPoint) {
    for (int k = 0; k < std::min(head->ChildCount(), mainPoint->ChildCount()); k++) {
        if (!HasBallIn(head, k)) continue;
        Object* moved = head->Child(k)->Child(0);
        moved->SetParent(mainPoint->Child(k));
        // The w part is the cosine of half the angle, so below 0.7 means a turn of more than about
        // 91 degrees. A ball at 170 degrees about the y axis gets 180 more and has only 10 left to
        // turn.
        const bool isTurnedHalfRound = std::abs(moved->LocalRotation().w) < 0.7f;  // the row looks the same so
        if (isTurnedHalfRound) moved->SetLocalRotation(moved->LocalRotation() * Euler(0, 180, 0));
        if (auto* ball = moved->Get<Ball>()) {
            if (LevelBase::instance) ball->AddConveyor(LevelBase::instance->conveyor);
            BusSystem::CallOnBallsMoveToMain();
        }
        Tweens::LocalRotate(moved, Vector3(0), TransferSeconds).SetEase(Ease::OutQuad);
        Tweens::LocalJump(moved, Vector3(0), HopOverRail, 1, TransferSeconds).OnComplete([] {
            // The check waits until the ball has landed, and asks for the level again because it
            // may have gone during the hop.
            if (LevelBase::instance) LevelBase::instance->CheckFail();
        });
    }
}

void ConveyorArmsChecker::StepForward() {
    const std::vector<Object*>& queue = conveyorArms->conveyorPointsParent->Children();
    // Child 0 is the head just emptied, so child 1 takes place 0, child 2 place 1 and so on. The
    // second bound keeps i - 1 within the recorded places.
    for (size_t i = 1; i < queue.size() && i <= cashPosition.size(); i++) {
        auto* follower = queue[i]->Get<ArmsFollower>();
        if (!follower) continue;
        *stepWindow = {.isOpen = true, .secondsLeft = TransferSeconds};
        follower->MoveAndRotate(cashPosition[i - 1], cashRotation[i - 1], StepSeconds);
    }
}
