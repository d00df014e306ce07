#include "engine/ui/RestMoves.h"

#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"

#include <cmath>
#include <glm/gtc/quaternion.hpp>

TYPE_TABLE(AnimationTextScaleUpDown, Component, FIELD(scaleFactor), FIELD(duration));
TYPE_TABLE(ConstantZRotation, Component, FIELD(degreesPerSecond), FIELD(space), FIELD(useUnscaledTime));

void AnimationTextScaleUpDown::OnFrame() {
    passed += Time::UnscaledDelta();
    object->SetLocalScale(restScale * Lerp(1.0f, scaleFactor, 0.5f - 0.5f * std::cos(passed / duration * 2 * Pi)));
}

void ConstantZRotation::OnFrame() {
    const Quaternion turn = Euler(0, 0, degreesPerSecond * (useUnscaledTime ? Time::UnscaledDelta() : Time::Delta()));
    if (space == Space::Self) object->SetLocalRotation(glm::normalize(object->LocalRotation() * turn));
    else object->SetRotation(glm::normalize(turn * object->Rotation()));
}
