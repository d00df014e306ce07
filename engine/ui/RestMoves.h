#pragma once
#include "engine/scene/Component.h"

// What moves on a screen at rest. Few things do.

// Grows a little and shrinks again, as the Play button does. Goes on while the game stands still.
class AnimationTextScaleUpDown : public Component {
public:
    float scaleFactor = 1.2f;                   // at its largest
    float duration = 0.5f;                      // seconds there and back

protected:
    void OnWake() override { restScale = object->LocalScale(); }
    void OnEnable() override { passed = 0; }
    void OnFrame() override;
    void OnDisable() override { object->SetLocalScale(restScale); }

private:
    Vector3 restScale{1};
    float passed = 0;
};

// Turns on and on, such as rays behind a reward.
class ConstantZRotation : public Component {
public:
    enum class Space : int32_t { World, Self };

    float degreesPerSecond = 90;                // against the clock
    Space space = Space::Self;
    bool useUnscaledTime = false;

protected:
    void OnFrame() override;
};
