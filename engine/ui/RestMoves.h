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

// Keeps a thing alive while nothing happens: it floats, drifts and nods, or hops once in each round, about the place
// where others put it. Neighbours don't move in step.
class IdleMotion : public Component {
public:
    float height = 0;  // of the way up, in pixels
    float drift = 0;  // to each side, in pixels
    float tilt = 0;  // to each side, in degrees
    float squash = 0;  // before and after a hop: 0.1 is a tenth of its height
    float seconds = 3;  // of a round
    bool hops = false;

protected:
    void OnEnable() override;
    void OnFrame() override;
    void OnDisable() override;

private:
    struct Pose {
        Vector3 position, scale;
        Quaternion rotation;
    };
    Pose Current() const { return {object->LocalPosition(), object->LocalScale(), object->LocalRotation()}; }
    void Show(const Pose& pose);
    void Follow();  // takes over what others have moved

    Pose rest, shown;  // where others put it last, and what has become of that
    bool isLaidOut = false;  // which takes a frame
};

// Turns on and on, such as rays behind a reward.
class ConstantZRotation : public Component {
public:
    enum class Space : int32_t { World, Self };

    float degreesPerSecond = 90;  // against the clock
    Space space = Space::Self;
    bool useUnscaledTime = false;

protected:
    void OnFrame() override;
};
