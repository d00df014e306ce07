#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// In no scene: fingers are read by engine/input/Input.h, taps on the board by game/conveyor/input.
// Turns a finger that is held on its object into a steering value for each frame. The first one is the instance.
class InputManager : public Component {
public:
    static PerRun<Ref<InputManager>> instance;

    float maxDistance = 100;                    // pixels in one frame that count as all the way
    Vector2 startedPos{0};                      // of the finger, a frame ago
    Vector2 delta{0};                           // pixels since then
    Vector2 input{0};                           // the same, from −1 to 1

protected:
    void OnWake() override;
    void OnPointerDown(const PointerEvent& event) override;
    void OnPointerUp(const PointerEvent& event) override;
    void OnFrame() override;

private:
    bool isHeld = false;
};
