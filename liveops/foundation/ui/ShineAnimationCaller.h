#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

class Animator;

// A gleam that runs over a button once, when it is told to.
class AnimationShineButtonOnCall : public Component {
public:
    void Animate();

    Ref<Object> start, end, shine;
    float delay = 2, duration = 1;              // seconds
    Ease ease = Ease::Linear;
};

// Draws the eye to a button: fires its animator's trigger now and then for a while, and another when a token lands.
class ShineAnimationCaller : public Component {
public:
    void Animate();
    void TriggerScaleUpAnimation();

    Ref<AnimationShineButtonOnCall> animationShineButtonOnCall;
    Ref<Animator> animator;                     // else its own
    std::string triggerName = "MoveAnimation", scaleUpTriggerName = "ScaleUpAnimation";
    float triggerInterval = 5, duration = 60;   // real seconds

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnDisable() override { triggering.Stop(); }

private:
    Routine KeepTriggering();

    Routine triggering;
};
