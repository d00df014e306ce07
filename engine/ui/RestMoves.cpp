#include "engine/ui/RestMoves.h"

#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "engine/ui/CanvasGroup.h"

#include <algorithm>
#include <cmath>
#include <glm/gtc/quaternion.hpp>

TYPE_TABLE(AnimationTextScaleUpDown, Component, FIELD(scaleFactor), FIELD(duration));
TYPE_TABLE(HoppingRow, Component, FIELD(height), FIELD(hop), FIELD(lag), FIELD(round));
TYPE_TABLE(ConstantZRotation, Component, FIELD(degreesPerSecond), FIELD(space), FIELD(useUnscaledTime));

void AnimationTextScaleUpDown::OnFrame() {
    passed += Time::UnscaledDelta();
    object->SetLocalScale(restScale * Lerp(1.0f, scaleFactor, 0.5f - 0.5f * std::cos(passed / duration * 2 * Pi)));
}

void HoppingRow::OnFrame() {
    const auto* cover = object->GetInParents<CanvasGroup>();
    const float size = cover ? std::clamp((cover->alpha - 0.6f) / 0.3f, 0.0f, 1.0f) : 1;
    for (int i = 0; i < object->ChildCount(); i++) {
        const double sinceStart = std::fmod(Time::UnscaledNow() + round - lag * float(i), round);
        const float way = std::min(float(sinceStart) / hop, 1.0f);
        const float speed = std::abs(1 - 2 * way);
        const float stretch = 0.14f * speed * std::min(1.0f, 5 * (1 - speed));      // round at rest and at the top
        Object* child = object->Child(i);
        child->SetLocalPosition({child->LocalPosition().x, height * 4 * way * (1 - way), 0});
        child->SetLocalScale(Vector3{1 - stretch * 0.6f, 1 + stretch, 1} * size);
    }
}

void ConstantZRotation::OnFrame() {
    const Quaternion turn = Euler(0, 0, degreesPerSecond * (useUnscaledTime ? Time::UnscaledDelta() : Time::Delta()));
    if (space == Space::Self) object->SetLocalRotation(glm::normalize(object->LocalRotation() * turn));
    else object->SetRotation(glm::normalize(turn * object->Rotation()));
}
