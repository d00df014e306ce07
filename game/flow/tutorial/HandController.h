#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Callback.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

class Sprite;

namespace FtueKit {
// How hands move, from content/settings/HandAnim.json. Seconds, and pixels of the interface.
struct HandAnimSo {
    float tapDuration = 0, tapMoveAmount = 0;
    Curve tapMoveCurve;
    float dragCooldownTime = 0;
    Curve dragMoveCurve, dragFadeInCurve, dragFadeOutCurve, dragScaleInCurve, dragScaleOutCurve;
    float dragMoveDuration = 0, dragFadeInDuration = 0, dragFadeOutDuration = 0;
    float dragScaleInDuration = 0, dragScaleOutDuration = 0, dragScaleInMultiplier = 1;
    float dragScaleOutMultiplier = 1;           // not read: a released hand has its own size again
    float pinchHandDistance = 0, pinchHandMoveDistance = 0;
};

// One hand that shows a gesture over and over until it is stopped or shows another. See the template UI/Hands.
// Points count from the middle of the hand's parent.
class HandController : public Component {
public:
    // How a move begins and ends.
    struct Options {
        bool loop = false, kill = false, completeOnKill = false;
        Callback<void()> onComplete;
    };

    void TapAnim(const Object* target, bool isWorldObject);
    void DragAnim(const Object* start, bool isStartInWorld, const Object* target, bool isTargetInWorld);
    void DragAnim(Vector2 start, Vector2 target);
    void PinchInAnim() {}                       // a pinch takes two hands: see HandManager
    void PinchOutAnim() {}
    void StopAnim();
    Vector2 PointOf(const Object* target, bool isWorldObject) const;

    void MoveAnim(Vector2 target, float duration, const Curve& curve, const Options& options);
    void ScaleAnim(Vector3 scale, float duration, const Curve& curve, const Options& options);
    void FadeAnim(float from, float to, const Curve& curve, float duration, Callback<void()> onComplete = nullptr);
    void ToggleHand(bool isActive);
    void ToggleHandState(bool isPressed);
    void ResetHand();
    void SetHandPos(Vector2 point);
    void StartTapPeriodicStateChange(float press, float firstRelease, float secondRelease);
    void StartDragPeriodicStateChange(float press, float firstRelease, float secondRelease) {
        StartTapPeriodicStateChange(press, firstRelease, secondRelease);
    }
    void StopPeriodicStateChange() { periodicStateChangeCor.Stop(); }

    // Set by the template.
    const HandAnimSo* handAnimSo = nullptr;
    Ref<Object> handParent;                     // shown, hidden and moved
    Ref<Image> handImage;
    const Sprite* handPressedSprite = nullptr;
    const Sprite* handReleasedSprite = nullptr;

protected:
    void OnWake() override;

private:
    Routine PressAgainAndAgain(float press, float firstRelease, float secondRelease);
    Routine DragAgainAndAgain(Vector2 start, Vector2 target);
    void KillMoves(bool complete);
    void Finish(Tween& tween, const Curve& curve, const Options& options);

    Vector3 handOriginalScale{1};
    Routine periodicStateChangeCor;
};

// Plays gestures with a left and a right hand for whoever raises its events, as long as it is enabled.
class HandManager : public Component {
public:
    static PerRun<Event<Object*, bool, bool>> OnPlayTapAnim;                    // target, in the world, right hand
    static PerRun<Event<Object*, bool, Object*, bool, bool>> OnPlayDragAnim;    // start and target so, right hand
    static PerRun<Event<Object*, bool>> OnPlayPinchOutAnim;
    static PerRun<Event<>> OnStopAnim;

    void PlayTapAnim(Object* target, bool isWorldObject, bool isRightHand);
    void PlayDragAnim(Object* start, bool isStartInWorld, Object* target, bool isTargetInWorld, bool isRightHand);
    void PlayPinchOutAnim(Object* centre, bool isWorldObject);
    void StopAnim();

    const HandAnimSo* handAnimSo = nullptr;
    Ref<HandController> leftHandController, rightHandController;

protected:
    void OnEnable() override { Listen(true); }
    void OnDisable() override { Listen(false); }

private:
    void Listen(bool listens);
};
}
