#include "engine/ui/RestMoves.h"

#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"

#include <cmath>
#include <glm/gtc/quaternion.hpp>

TYPE_TABLE(Breathing, Component, FIELD(size), FIELD(seconds));
TYPE_TABLE(Turning, Component, FIELD(degrees));

void Breathing::OnFrame() {
    passed += Time::UnscaledDelta();
    object->SetLocalScale(1 + (size - 1) * (0.5f - 0.5f * std::cos(passed / seconds * Pi)));
}

void Turning::OnFrame() {
    object->SetLocalRotation(
        glm::angleAxis(-degrees * Pi / 180 * Time::UnscaledDelta(), Vector3(0, 0, 1)) * object->LocalRotation());
}
