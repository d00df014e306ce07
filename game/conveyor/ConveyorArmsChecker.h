#pragma once
#include "engine/base/PerRun.h"
#include "game/conveyor/BeltGate.h"

// Stands where a side arm meets the main belt and hands the arm's first ball to a free point that passes.
class ConveyorArmsChecker : public BeltGate {
public:
    Ref<ConveyorArms> conveyorArms;
    float conveyorSpeed = 1;                    // how far the arm's pattern steps
    bool IsReady = false;                       // the main belt is
    std::vector<Vector3> cashPosition, cashRotation;            // places of the queue

    static bool& isMovingFollowers();           // an arm has just handed over; both arms share it
    void SetReady();
    void OnPointPassed(Object* mainPoint) override;

protected:
    friend struct TypeTableOf<ConveyorArmsChecker>;
    void OnStart() override;
    void OnFrame() override;
    void OnDisable() override;

private:
    void Transfer(Object* mainPoint);
    void MoveBalls(Object* head, Object* mainPoint);
    void StepForward();
};
