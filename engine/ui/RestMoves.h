#pragma once
#include "engine/scene/Component.h"

// What moves on a screen at rest. Few things do.

// Grows a little and shrinks again, as the Play button does.
class Breathing : public Component {
public:
    float size = 1.03f;                         // at its largest
    float seconds = 1.2f;                       // from the smallest to the largest

protected:
    void OnEnable() override { passed = 0; }
    void OnFrame() override;
    void OnDisable() override { object->SetLocalScale(1); }

private:
    float passed = 0;
};

// Turns on and on, such as rays behind a reward.
class Turning : public Component {
public:
    float degrees = 6;                          // a second, clockwise

protected:
    void OnFrame() override;
};
