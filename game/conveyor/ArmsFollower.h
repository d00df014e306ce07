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
    void RevealBall() { isHidden = false; }
    void MoveAndRotate(Vector3 position, Vector3 eulerAngles, float duration);

protected:
    void OnWake() override;
    void OnStart() override;
    void OnDestroy() override;

private:
    void SetMoving(bool moving);
    void StopSteps();

    Ref<Tween> tweenMove, tweenRotate;
};
