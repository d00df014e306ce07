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

// Its children hop one after the other while something takes its time. They go by the run's clock, so that one row can
// take over from another one unseen, and only show while the group that they lie in is all but opaque.
class HoppingRow : public Component {
public:
    float height = 84;                          // of a hop, in pixels
    float hop = 0.4f, lag = 0.12f;  // seconds: it takes so long, and so much later comes the next child's
    float round = 0.64f;  // until all hop again

protected:
    void OnEnable() override { OnFrame(); }
    void OnFrame() override;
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
