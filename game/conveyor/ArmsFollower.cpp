#include "game/conveyor/ArmsFollower.h"
#include "engine/base/TypeTable.h"
#include "engine/spline/Spline.h"
#include "engine/tween/Tween.h"
#include "game/conveyor/CustomSplineFollower.h"
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>

TYPE_TABLE(ArmsFollower, Component, FIELD(ballType), FIELD(isHidden), FIELD(speed));

void ArmsFollower::OnWake() {
    customFollower = Get<CustomSplineFollower>();
    if (!customFollower) customFollower = object->AddComponent<CustomSplineFollower>();
}

void ArmsFollower::OnStart() {
    if (!customFollower || !splineComputer) return;
    customFollower->followSpeed = speed;
    customFollower->SetSpline(splineComputer);
    customFollower->SetPosition(currentPosition);
}

void ArmsFollower::OnDestroy() { StopSteps(); }

void ArmsFollower::SetSpline(Spline* newSpline) {
    splineComputer = newSpline;
    if (customFollower) customFollower->SetSpline(newSpline);
}

void ArmsFollower::SetSpeed(float newSpeed) {
    speed = newSpeed;
    if (customFollower) customFollower->followSpeed = newSpeed;
}

void ArmsFollower::SetPosition(float position) {
    currentPosition = position;
    if (customFollower) customFollower->SetPosition(position);
}

void ArmsFollower::SetMoving(bool moving) {
    isMoving = isActive = moving;
    if (customFollower) customFollower->SetEnabled(moving);
}

void ArmsFollower::PauseMovement() {
    isMoving = false;
    if (customFollower) customFollower->SetEnabled(false);
}

void ArmsFollower::ResumeMovement() {
    if (isActive) SetMoving(true);
}

Tween& ArmsFollower::Glide(float from, float to, float duration) {
    return Tweens::Value(from, to, duration, [this](float position) { SetPosition(position); }).SetTarget(this);
}
void ArmsFollower::MoveToPosition(float targetPosition, float duration) {
    Glide(currentPosition, targetPosition, duration).SetEase(Ease::InOutSine);
}
void ArmsFollower::StartLoopMovement(float loopDuration) {
    Glide(0, 1, loopDuration).SetEase(Ease::Linear).SetLoops(-1);
}
void ArmsFollower::StopLoopMovement() { Tweens::Kill(this); }

void ArmsFollower::StopSteps() {
    if (tweenMove) tweenMove->Kill();
    if (tweenRotate) tweenRotate->Kill();
}

void ArmsFollower::MoveAndRotate(Vector3 position, Vector3 eulerAngles, float duration) {
    StopSteps();
    // The far end of a long queue waits in one place, out of sight; most arms are straight.
    const Vector3 way = position - object->Position();
    if (glm::dot(way, way) > 1e-8f) tweenMove = &Tweens::Move(object, position, duration).SetEase(Ease::OutQuad);
    if (std::abs(glm::dot(Euler(eulerAngles), object->Rotation())) < 0.999999f)
        tweenRotate = &Tweens::Rotate(object, eulerAngles, duration).SetEase(Ease::OutQuad);
}
