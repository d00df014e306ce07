#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// One place in the queue of a side arm; stands still until the queue steps forward.
class ArmsFollower : public Component {
public:
    BallTypes ballType = BallTypes::Red;
    bool isHidden = false;
    bool isActive = true, isMoving = true;
    float speed = 1;
    float currentPosition = 0;                  // 0 to 1 on the path
    Ref<Spline> splineComputer;
    Ref<CustomSplineFollower> customFollower;   // found or added when it wakes

    void SetSpline(Spline* newSpline);
    void SetSpeed(float newSpeed);
    void SetPosition(float position);
    void StopMovement() { SetMoving(false); }
    void StartMovement() { SetMoving(true); }
    void PauseMovement();                       // stays active
    void ResumeMovement();                      // unless it was stopped
    void ToggleMovement() { isMoving ? PauseMovement() : ResumeMovement(); }
    void ToggleActive() { SetMoving(!isActive); }
    void ResetToStart() { SetPosition(0); }
    void MoveToEnd() { SetPosition(1); }
    void MoveToPosition(float targetPosition, float duration);
    void StartLoopMovement(float loopDuration); // along the whole path, again and again
    void StopLoopMovement();
    void SetHidden(bool hidden) { isHidden = hidden; }
    bool IsHidden() const { return isHidden; }
    void SetBallType(BallTypes type) { ballType = type; }
    BallTypes GetBallType() const { return ballType; }
    void RevealBall() { isHidden = false; }
    void MoveAndRotate(Vector3 position, Vector3 eulerAngles, float duration);

protected:
    void OnWake() override;
    void OnStart() override;
    void OnDestroy() override;

private:
    void SetMoving(bool moving);
    Tween& Glide(float from, float to, float duration);
    void StopSteps();

    Ref<Tween> tweenMove, tweenRotate;
};
