#pragma once
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"
#include "game/board/obstacles/LightBlocker.h"

// How the bulbs of one traffic light change: the old one shrinks, the new one pops up.
class LightBlockerVisualTransitions : public Component {
public:
    void Bind(Object* red, Object* yellow, Object* green);      // any may be missing
    void SnapToPhase(LightBlocker::LightBlockPhase phase);
    void PlayRedToYellow(Callback<void()> onComplete = nullptr);
    void PlayYellowToGreen(Callback<void()> onComplete);
    void KillSequence();
    bool EnableTransitions() const { return enableTransitions; }

protected:
    void OnDestroy() override;

private:
    friend struct TypeTableOf<LightBlockerVisualTransitions>;
    struct Bulb {
        Ref<Object> object;
        Vector3 restScale{1};
        void Show(bool isShown) const;          // at its rest scale
    };
    struct Change {
        float seconds, shrinkMul, popFromMul;
    };
    void Play(int from, Change change, Callback<void()> onComplete);

    bool enableTransitions = true;
    float redToYellowSeconds = 0.34f, redShrinkMul = 0.62f, yellowPopFromMul = 0.7f;  // factors of a bulb's scale
    float yellowToGreenSeconds = 0.32f, yellowShrinkMul = 0.64f, greenPopFromMul = 0.72f;
    Ease shrinkEase = Ease::InOutSine, popEase = Ease::OutCubic;
    Bulb bulbs[3];  // by phase
    Ref<Sequence> _sequence;
};
