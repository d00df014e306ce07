/*
 * Each frame, turns a held finger's movement into input; release sets it back to zero.
 */
#include "game/in_no_scene/InputManager.h"
#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/input/PointerEvent.h"

// In no scene: kept for screens that want it.
TYPE_TABLE(InputManager, Component, FIELD(maxDistance));

PerRun<Ref<InputManager>> InputManager::instance;

void InputManager::OnWake() {
    if (!instance) instance = this;
}

void InputManager::OnPointerDown(const PointerEvent& event) {
    isHeld = true;
    startedPos = event.position;
}

void InputManager::OnPointerUp(const PointerEvent&) {
    isHeld = false;
    startedPos = delta = input = Vector2(0);
}

void InputManager::OnFrame() {
    if (!isHeld) return;
    const Vector2 position = Input::PointerPosition();
    // The exchange keeps this position for the next frame. With 100, a move of (50, -200) is cut
    // to (50, -100), so input is (0.5, -1).
    delta = glm::clamp(position - std::exchange(startedPos, position), -maxDistance, maxDistance);
    input = delta / maxDistance;
}
