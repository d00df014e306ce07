#pragma once
#include "game/conveyor/Conveyor.h"

// A side arm: a standing queue of balls that fills free points of the main belt as they pass.
class ConveyorArms : public Conveyor {
public:
    Ref<ConveyorArmsChecker> armsChecker;
    float followerStartValue = 0.01f;           // where on its path the queue begins
    float moveDirection = 1;                    // of its pattern, as the queue steps forward

    void ShiftBallsForward();                   // closes the gaps that a booster left
    void CheckAndRevealFirstHiddenArmsFollower(bool fromFillABucket);
    void DisableHiddenBallOutlines();
    void MoveAnimationConveyor(float speed);
    bool IsAnyBallMoving() const;

protected:
    friend struct TypeTableOf<ConveyorArms>;
    int ExecutionOrder() const override { return 1; }           // the main belt wakes first
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override { Component::OnFrame(); }           // its pattern only steps
    void SetupCustomSplineFollowers() override;
    std::vector<TypeCreator> GetLevelTypeCreators() const override { return {}; }
    void SpawnBallsFromTypeCreators(const std::vector<TypeCreator>&) override {}      // the level root does it

private:
    Routine SetUpAfterFrame();
    Routine OutlineHiddenBallsInTutorial();
    Routine PulseOutline(Ref<Outline> outline);
    Routine RevealHeadAfterStart();
    Routine CloseGaps();
    void RevealPoint(Object* point, BallTypes colour);

    Ref<Tween> conveyorTween;
};
