/*
 * Carries a row of balls along a spline and drops them into a box. Animation starts the followers
 * and gives the listed balls their belt; fixed steps then move the holders, and the trigger at the
 * end makes a ball leave its holder and jump to a point that the belt hands out. The end of the
 * last holder starts the delay, the fade and then onCompleteBox. The lists must be filled
 * beforehand, as by CreatePoints and FullBallsToList. The flags aren't set back, so a belt plays
 * one show.
 */
#include "game/in_no_scene/MainConveyorArms.h"
#include "app/menu/MainMenu.h"
#include "app/menu/ScrollSnapRect.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/Physics.h"
#include "engine/platform/Haptics.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Time.h"
#include "engine/spline/Spline.h"
#include "engine/tween/Animator.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include "game/flow/lives/LifeSystem.h"
#include <algorithm>

// In no scene: the shipped menu plays MainMenuFakeBallAnimation.
TYPE_TABLE(MainConveyorArms, Component, FIELD(doFade), FIELD(boxAnimator), FIELD(conveyorSpline), FIELD(pointTransform),
    FIELD(boxPhysics), FIELD(pointsParent), FIELD(cover), FIELD(playButton), FIELD(mainBalls), FIELD(boxPoints),
    FIELD(boxPointsUp), FIELD(points), FIELD(ballsParent), FIELD(ballSpeed), FIELD(durationJump), FIELD(power),
    FIELD(boxSpeed), FIELD(delayFade), FIELD(onCompleteBox), METHOD(Animation));
// In no scene: part of MainConveyorArms.
TYPE_TABLE(MainBallsFollower, Component, FIELD(belt), FIELD(currentPoint), FIELD(index));
// In no scene: part of MainConveyorArms.
TYPE_TABLE(MainBall, Component, FIELD(IsOne));
// In no scene: part of MainConveyorArms.
TYPE_TABLE(MainCollider, Component);

// Index 8 of 80 points starts at 0.1 of the belt; at a speed of 0.5 it arrives 1.8 seconds later.
// A ball on the last point doesn't move, and so tells of no end by itself.
void MainBallsFollower::StartMove(float ballSpeed) {
    if (!belt || belt->points.empty()) return;
    followSpeed = std::max(ballSpeed, 0.0001f);
    if (currentPoint) object->SetPosition(currentPoint->Position());
    currentPosition = Clamp01(float(index) / float(belt->points.size()));
    IsMove = index + 1 < int(belt->points.size());
}

void MainBallsFollower::OnFixedStep() {
    if (!IsMove || !belt || !belt->conveyorSpline) return;
    currentPosition = std::min(currentPosition + followSpeed * Time::FixedStep, 1.0f);
    object->SetPose(
        belt->conveyorSpline->PositionAt(currentPosition), belt->conveyorSpline->RotationAt(currentPosition));
    IsMove = currentPosition < 1;
    if (!IsMove) MoveCompleted();
}

void MainBall::Land() {
    // The belt is tested first, so a touch before Animation has set it doesn't use up the one
    // landing.
    if (!mainConveyorArms || std::exchange(collided, true)) return;
    const MainConveyorArms& belt = *mainConveyorArms;
    const Object* point = mainConveyorArms->GetEmptyPoint();
    if (!point) return;
    // Has to come before the two tweens below, which are on the same object.
    Tweens::Kill(object);
    object->SetParent(belt.boxPhysics);
    if (auto* collider = Get<Collider>()) collider->isTrigger = false;
    Tweens::Scale(object, object->LocalScale() * 0.29f, belt.durationJump);
    Tweens::Jump(object, point->Position(), belt.power, 1, belt.durationJump).OnComplete([this] { Settle(); });
    if (!IsOne) return;
    SoundManager::Play("Collect", 0.9f);
    Haptics::Play(Haptic::Light);
}

void MainBall::Settle() {
    if (IsOne && mainConveyorArms) mainConveyorArms->AnimationBox();
    if (auto* body = Get<Body>()) {
        // Speed is cleared before gravity sets in, so the ball falls from rest. One without a body
        // stays at its point.
        body->velocity = Vector3(0);
        body->usesGravity = true;
    }
}

// The jump's callback holds this ball, so its tweens end with it.
void MainBall::OnDisable() { Tweens::Kill(object); }

void MainCollider::OnTriggerEnter(Collider* other) {
    if (auto* ball = other->Get<MainBall>()) ball->Land();
    if (auto* follower = other->Get<MainBallsFollower>()) {
        // IsMove is still set here; switching the follower off is what stops its steps.
        follower->SetEnabled(false);
        follower->MoveCompleted();
    }
}

void MainConveyorArms::Animation() {
    // Comes before the flag is set, so that a try without lives doesn't spend the only show.
    if (LifeSystem::Instance && !LifeSystem::Instance->HasLives()) {
        if (MainMenu::instance) MainMenu::instance->OpenGetMoreLivesPanel();
        return;
    }
    if (std::exchange(isUnderWay, true)) return;
    if (ScrollSnapRect::instance) ScrollSnapRect::instance->DisableUIForPhysics();
    if (cover) cover->SetActive(true);
    if (playButton) playButton->SetActive(false);
    MainBallsFollower* last = nullptr;
    for (const Object* holder : ballsParent) {
        auto* follower = holder ? holder->Get<MainBallsFollower>() : nullptr;
        if (!follower) continue;
        follower->SetEnabled(true);
        follower->StartMove(ballSpeed);
        last = follower;
    }
    // The last holder stands farthest back, so its arrival ends the row.
    if (last) last->OnMoveComplete.Add(this, &MainConveyorArms::OnLastBallMoveComplete);
    for (MainBall* ball : mainBalls) {
        if (!ball) continue;
        ball->mainConveyorArms = this;
        ball->SetEnabled(true);
    }
}

Object* MainConveyorArms::GetEmptyPoint() {
    const auto free = std::ranges::find_if(boxPoints, [](Object* point) { return point && point->ChildCount() == 0; });
    if (free != boxPoints.end()) {
        Object* point = *free;
        // A landed ball hangs under boxPhysics, not under its point, so ChildCount wouldn't show
        // the point as taken. It is struck off the list instead.
        boxPoints.erase(free);
        return point;
    }
    if (boxPointsUp.empty()) return nullptr;
    // These are reused in turn: with two of them, the surplus balls get 0, 1, 0 and so on.
    return boxPointsUp[size_t(std::exchange(indexUp, (indexUp + 1) % int(boxPointsUp.size())))];
}

void MainConveyorArms::AnimationBox() {
    if (!boxAnimator) return;
    boxAnimator->speed = boxSpeed;
    boxAnimator->SetTrigger("IsAnim");
}

// The trigger and the belt's end may both tell of it.
void MainConveyorArms::OnLastBallMoveComplete() {
    if (std::exchange(hasEnded, true)) return;
    // With the defaults, onCompleteBox comes after 2 seconds, or after 2.5 with a fade.
    CallLater(delayFade, [this] {
        if (!doFade) return onCompleteBox();
        UiMoves::Fade(doFade, 1, 0.5f).SetUnscaled().LinkTo(object).OnComplete([this] { onCompleteBox(); });
    });
}

// Can be called again: the old points are destroyed first. Needs the spline, and a follower on
// each holder.
void MainConveyorArms::CreatePoints() {
    constexpr int count = 80;
    for (Object* point : std::exchange(points, {}))
        if (point) point->Destroy();
    for (int i = 0; i < count; i++) {
        Object* point = pointTransform ? pointTransform->Create(pointsParent) : Object::Create("", pointsParent);
        // Divided by 79, so that the last point lies exactly at the belt's end.
        const float t = float(i) / (count - 1);
        point->name = "Point_" + std::to_string(i);
        point->SetPose(conveyorSpline->PositionAt(t), conveyorSpline->RotationAt(t));
        points.push_back(point);
    }
    for (size_t i = 0; i < ballsParent.size(); i++) {
        const Ref follower = ballsParent[i]->Get<MainBallsFollower>();
        follower->belt = this;
        // Two points apart, the first in front: four balls get 8, 6, 4 and 2. From 40 balls on,
        // the front is held at 79.
        follower->index = std::min(2 * int(ballsParent.size() - i), count - 1);
        follower->currentPoint = points[size_t(follower->index)];
        follower->object->SetPose(follower->currentPoint->Position(), follower->currentPoint->Rotation());
    }
}

// Animation gives the belt to the balls of this list, and Land does nothing without one. A ball
// found under two nested holders is listed once.
void MainConveyorArms::FullBallsToList() {
    mainBalls.clear();
    for (const Object* holder : ballsParent)
        for (MainBall* ball : holder->GetAllInChildren<MainBall>(true))
            if (std::ranges::none_of(mainBalls, [&](MainBall* known) { return known == ball; }))
                mainBalls.push_back(ball);
}
