#include "engine/ui/RestMoves.h"

#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "engine/ui/CanvasGroup.h"

#include <algorithm>
#include <cmath>
#include <glm/gtc/quaternion.hpp>
#include <utility>

TYPE_TABLE(AnimationTextScaleUpDown, Component, FIELD(scaleFactor), FIELD(duration));
TYPE_TABLE(HoppingRow, Component, FIELD(height), FIELD(hop), FIELD(lag), FIELD(round));
TYPE_TABLE(IdleMotion, Component, FIELD(height), FIELD(drift), FIELD(tilt), FIELD(squash), FIELD(seconds), FIELD(hops));
TYPE_TABLE(ConstantZRotation, Component, FIELD(degreesPerSecond), FIELD(space), FIELD(useUnscaledTime));

void AnimationTextScaleUpDown::OnFrame() {
    passed = std::fmod(passed + Time::UnscaledDelta(), duration);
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

void IdleMotion::OnEnable() {
    rest = shown = Current();
    isLaidOut = false;
}

void IdleMotion::Follow() {
    const Pose now = Current();                 // but for what a layout rounds
    for (int axis = 0; axis < 3; axis++)
        if (std::abs(now.position[axis] - shown.position[axis]) > 0.01f) rest.position[axis] = now.position[axis];
    if (glm::distance(now.scale, shown.scale) > 0.0001f) rest.scale = now.scale;
    if (std::abs(glm::dot(now.rotation, shown.rotation)) < 0.999999f) rest.rotation = now.rotation;
}

void IdleMotion::OnFrame() {
    if (!std::exchange(isLaidOut, true)) return;
    Follow();
    constexpr float golden = 0.618f;            // no two neighbours are near each other in their round
    const int place = object->SiblingIndex() + (object->Parent() ? object->Parent()->SiblingIndex() : 0);
    const auto t = float(std::fmod(Time::UnscaledNow() / seconds + golden * float(place), 1.0));
    const float nod = std::sin((t - 0.15f) * 2 * Pi);
    float up = std::sin(t * 2 * Pi), flat = 0;
    if (hops) {
        constexpr float start = 0.2f, landing = 0.6f, end = 0.85f;
        const auto bump = [t](float from, float to) {
            return t > from && t < to ? std::sin((t - from) / (to - from) * Pi) : 0.0f;
        };
        const float way = std::clamp((t - start) / (landing - start), 0.0f, 1.0f);
        up = 4 * way * (1 - way);
        flat = squash * (bump(0, start) - 0.5f * bump(start, landing) + 0.8f * bump(landing, end));
    }
    Show({rest.position + Vector3(drift * nod, height * up, 0), rest.scale * Vector3(1 + 0.6f * flat, 1 - flat, 1),
        glm::normalize(rest.rotation * Euler(0, 0, tilt * nod))});
}

void IdleMotion::OnDisable() {
    Follow();
    Show(rest);
}

void IdleMotion::Show(const Pose& pose) {
    object->SetLocalPosition(pose.position);
    object->SetLocalScale(pose.scale);
    object->SetLocalRotation(pose.rotation);
    shown = Current();
}

void ConstantZRotation::OnFrame() {
    const Quaternion turn = Euler(0, 0, degreesPerSecond * (useUnscaledTime ? Time::UnscaledDelta() : Time::Delta()));
    if (space == Space::Self) object->SetLocalRotation(glm::normalize(object->LocalRotation() * turn));
    else object->SetRotation(glm::normalize(turn * object->Rotation()));
}
