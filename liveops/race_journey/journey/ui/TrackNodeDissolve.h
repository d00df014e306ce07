#pragma once
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

class Particles;

namespace GlimraJourney {

// A place on the track, from the template Journey/Node: a lid on the water that sinks when the player has left it. Its
// rings stay.
class TrackNodeDissolve : public Component {
public:
    void ResetVisible();
    void SetPassedImmediate();
    void Dip(Object* lander);                   // under who has just landed on it
    void PlayDissolve(Callback<void()> onComplete = nullptr);  // by game time
    void StopAnimation();
    bool IsDissolved() const { return !lid->IsActiveSelf(); }
    float DissolveDuration() const { return dissolveDuration; }

    // Set in the template.
    Ref<Object> lid;  // a mask above it ends at the water line
    Ref<Label> numberText;
    Ref<Image> cloudPuff;  // over the water while the lid sinks, with drops
    Ref<Particles> drops;
    bool playSurfacePuff = false;
    float puffPeakScale = 1.08f, puffDuration = 0.45f;
    float dissolveDuration = 1, sinkDistance = 120, tiltAngle = 8;

protected:
    void OnDisable() override { StopAnimation(); }

private:
    void PlaySurfacePuff();
};

// The push button before the gate, on which the player lands after a stage's last win.
class EndJumpPoint : public Component {
public:
    Vector3 LandingPosition() const;  // of the world
    void ResetInitialState();
    void PlayPressAnimation(Callback<void()> onComplete = nullptr);  // it stays down until the next reset
    bool IsPressed() const { return isPressed; }

    // Set in the template.
    Ref<Image> topImg;
    Ref<Object> bottomImg;
    Vector3 pressOffset{0}, pressedScale{0.9f, 0.9f, 1};
    Color pressedColor{0.92f, 0.92f, 0.94f, 1};
    bool applyColorTintOnPress = true;
    float pressDuration = 0.25f;
    Ease pressEase = Ease::OutBack;
    Vector3 basePunchScale{0};  // none: the base keeps still
    float basePunchDuration = 0;

private:
    bool isPressed = false;
};

}
