#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// The claw that carries a blocked bucket to its slot. BoosterManager makes one for each move and leads it.
class PickerBooster : public Component {
public:
    static constexpr float CLOSE_DEGREE = 0, OPEN_DEGREE = 15;
    static constexpr float GripSeconds = 0.3f;

    void OpenPickerLeft() { Turn(leftClaw, -OPEN_DEGREE); }
    void OpenPickerRight() { Turn(rightClaw, OPEN_DEGREE); }
    void ClosePickerLeft() { Turn(leftClaw, -CLOSE_DEGREE); }
    void ClosePickerRight() { Turn(rightClaw, CLOSE_DEGREE); }
    void PlayParticle();

    Ref<Object> leftClaw, rightClaw;            // set by the template
    Ref<Particles> pickerParticle;

private:
    static void Turn(Object* claw, float degrees);
};
