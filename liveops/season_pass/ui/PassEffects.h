// Small moves for the pass's screens. Times are seconds.
#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

namespace GlimraPass {

// Shrinks a little while a finger is on it.
class PassButtonPressAnimation : public Component {
public:
    Object* TargetRect() const { return animateRect ? animateRect.Get() : object; }

    Ref<Object> animateRect;
    float pressScale = 0.92f, duration = 0.08f;
    Ease ease = Ease::OutQuad;

protected:
    void OnWake() override { normalScale = TargetRect()->LocalScale(); }
    void OnEnable() override { TargetRect()->SetLocalScale(normalScale); }
    void OnPointerDown(const PointerEvent&) override;
    void OnPointerUp(const PointerEvent&) override { Press(false); }
    void OnPointerExit(const PointerEvent&) override { Press(false); }

private:
    void Press(bool isDown);

    Vector3 normalScale{1};
    bool isPressed = false;
};

// Grows and shrinks without end.
class ScaleUpDownLoop : public Component {
public:
    float fromScale = 1, toScale = 1.2f, durationPerWay = 0.5f;
    Ease ease = Ease::InOutSine;

protected:
    void OnEnable() override;
    void OnDisable() override;
};

// Swings between its place and another one.
class OnboardingArrowPingPong : public Component {
public:
    Vector2 targetAnchoredPosition{0};
    Ref<RectTransform> targetPoint;  // wins
    float durationPerWay = 0.5f;
    Ease ease = Ease::InOutSine;

protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    Vector3 start{0};
};

// Once the layouts have settled, puts each follower where its source is on the screen.
class UIPositionFollowPairs : public Component {
public:
    std::vector<Ref<Object>> sources, followers;
    int delayFrames = 2;

protected:
    void OnStart() override { Follow(); }

private:
    Routine Follow();
};

}
