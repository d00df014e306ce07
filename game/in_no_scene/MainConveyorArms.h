// In no scene: what is seen after Play is app/menu/MainMenuFakeBallAnimation.h.
// Another way into the level, for a menu that has a small belt beside its box: the balls run along and drop in. A
// scene chooses it by letting its Play button call MainConveyorArms::Animation.
#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"

class Animator;
class MainConveyorArms;

// Carries balls along the belt.
class MainBallsFollower : public Component {
public:
    void StartMove(float ballSpeed);            // in parts of the belt a second
    void MoveCompleted() { OnMoveComplete(); }

    Ref<MainConveyorArms> belt;
    Ref<Object> currentPoint;                   // where it starts
    int index = 0;                              // of that point
    bool IsMove = false;
    Event<> OnMoveComplete;

protected:
    void OnFixedStep() override;

private:
    float followSpeed = 5, currentPosition = 0;
};

// A ball of that belt.
class MainBall : public Component {
public:
    void Land();                                // jumps into the box; once

    Ref<MainConveyorArms> mainConveyorArms;
    bool IsOne = false;                         // the one that is heard, and that the box reacts to

protected:
    void OnDisable() override;

private:
    void Settle();

    bool collided = false;
};

// The trigger at the belt's end.
class MainCollider : public Component {
protected:
    void OnTriggerEnter(Collider* other) override;
};

// The belt and its box.
class MainConveyorArms : public Component {
public:
    void Animation();
    Object* GetEmptyPoint();                    // for the next ball: in the box, and when that is full on top of it
    void AnimationBox();
    void OnLastBallMoveComplete();

    // For whoever builds the scene.
    void CreatePoints();
    void FullBallsToList();

    Ref<CanvasGroup> doFade;
    Ref<Animator> boxAnimator;
    Ref<Spline> conveyorSpline;
    const Template* pointTransform = nullptr;   // none: points are bare objects
    Ref<Object> boxPhysics, pointsParent, cover, playButton;
    std::vector<Ref<MainBall>> mainBalls;
    std::vector<Ref<Object>> boxPoints, boxPointsUp, points;
    std::vector<Ref<Object>> ballsParent;       // each with a MainBallsFollower; the first is in front
    float ballSpeed = 0, durationJump = 0.5f, power = 1.5f, boxSpeed = 2, delayFade = 2;
    Event<> onCompleteBox;

private:
    int indexUp = 0;
    bool isUnderWay = false, hasEnded = false;
};
