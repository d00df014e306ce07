#pragma once
#include "game/conveyor/Conveyor.h"

// A side arm: a standing queue of balls that fills free points of the main belt as they pass.
class ConveyorArms : public Conveyor {
public:
    Ref<ConveyorArmsChecker> armsChecker;
    float followerStartValue = 0.01f;           // where on its path the queue begins
    float moveDirection = 1;

    void ShiftBallsForward();
    void CheckAndRevealFirstHiddenArmsFollower(bool fromFillABucket);
    void DisableHiddenBallOutlines();
    void MoveAnimationConveyor(float speed);
    bool IsAnyBallMoving() const;

protected:
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override {}
    void SetupCustomSplineFollowers() override;
    std::vector<TypeCreator> GetLevelTypeCreators() const override { return {}; }
    void SpawnBallsFromTypeCreators(const std::vector<TypeCreator>&) override {}      // the level root does it
};
