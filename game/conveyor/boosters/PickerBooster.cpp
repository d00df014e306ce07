#include "game/conveyor/boosters/PickerBooster.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/tween/Tween.h"

TYPE_TABLE(PickerBooster, Component, FIELD(leftClaw), FIELD(rightClaw), FIELD(pickerParticle));

void PickerBooster::Turn(Object* claw, float degrees) {
    Tweens::LocalRotate(claw, {0, 0, degrees}, GripSeconds).SetEase(Ease::Linear);
}

void PickerBooster::PlayParticle() { pickerParticle->Restart(); }
