/*
 * Moves the tutorial hands. HandManager turns its static events into calls on a left and a right
 * HandController. A tap is a looping tween with a routine beside it that swaps the sprites; a drag
 * is one endless routine that starts each tween and waits out its length. Both begin with
 * StopAnim, so a new gesture replaces the last. Targets are turned into points once, at the start,
 * so a hand doesn't follow a target that moves later.
 */
#include "game/flow/tutorial/HandController.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Camera.h"
#include "engine/scene/Need.h"
#include "engine/ui/Image.h"
#include "engine/ui/Sprite.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/tutorial/GenericCors.h"

using namespace FtueKit;

RECORD_TABLE(HandAnimSo, FIELD(tapDuration), FIELD(tapMoveAmount), FIELD(tapMoveCurve), FIELD(dragCooldownTime),
    FIELD(dragMoveCurve), FIELD(dragFadeInCurve), FIELD(dragFadeOutCurve), FIELD(dragScaleInCurve),
    FIELD(dragScaleOutCurve), FIELD(dragMoveDuration), FIELD(dragFadeInDuration), FIELD(dragFadeOutDuration),
    FIELD(dragScaleInDuration), FIELD(dragScaleOutDuration), FIELD(dragScaleInMultiplier),
    FIELD(dragScaleOutMultiplier), FIELD(pinchHandDistance), FIELD(pinchHandMoveDistance));
TYPE_TABLE(HandController, Component, FIELD(handAnimSo), FIELD(handParent), FIELD(handImage), FIELD(handPressedSprite),
    FIELD(handReleasedSprite));
TYPE_TABLE(HandManager, Component, FIELD(handAnimSo), FIELD(leftHandController), FIELD(rightHandController));

// One over the square root of two: the share of each axis in a step of length 1 at 45 degrees.
static constexpr float Diagonal = 0.70710677f;

// ---- the hand itself

void HandController::OnWake() {
    // Has to be stored before a gesture scales the hand, since ResetHand and the drag take their
    // sizes from it.
    handOriginalScale = handParent->LocalScale();
    ToggleHand(false);
}

void HandController::ToggleHand(bool isActive) { handParent->SetActive(isActive); }
void HandController::ToggleHandState(bool isPressed) {
    handImage->sprite = isPressed ? handPressedSprite : handReleasedSprite;
}
void HandController::SetHandPos(Vector2 point) { Need<RectTransform>(handParent).SetAnchoredPosition(point); }

void HandController::ResetHand() {
    handImage->SetAlpha(1);
    handParent->SetLocalScale(handOriginalScale);
}

Vector2 HandController::PointOf(const Object* target, bool isWorldObject) const {
    // A world target needs a main camera, which the callers check beforehand.
    const Vector2 onDisplay = isWorldObject ? Vector2(Camera::Main()->WorldToScreen(target->Position()))
                                            : Need<RectTransform>(target).OnDisplay();
    return Need<RectTransform>(this).ToLocal(onDisplay);
}

void HandController::KillMoves(bool complete) {
    // Two kills, because ScaleAnim ties its tween to the object and MoveAnim to the object's
    // RectTransform.
    Tweens::Kill(handParent, complete);
    Tweens::Kill(RectTransform::Of(handParent), complete);
}

void HandController::Finish(Tween& tween, const Curve& curve, const Options& options) {
    // Minus one repeats without end, 1 plays once.
    tween.SetEase(curve).SetLoops(options.loop ? -1 : 1).OnComplete(options.onComplete);
}

void HandController::MoveAnim(Vector2 target, float duration, const Curve& curve, const Options& options) {
    // The kill must come before the new tween is made, or it would end that one as well.
    if (options.kill) KillMoves(options.completeOnKill);
    Finish(UiMoves::AnchoredMove(RectTransform::Of(handParent), target, duration), curve, options);
}

void HandController::ScaleAnim(Vector3 scale, float duration, const Curve& curve, const Options& options) {
    if (options.kill) KillMoves(options.completeOnKill);
    Finish(Tweens::Scale(handParent, scale, duration), curve, options);
}

void HandController::FadeAnim(float from, float to, const Curve& curve, float duration, Callback<void()> onComplete) {
    // Set at once, so that the hand doesn't show its former alpha before the tween's first step.
    handImage->SetAlpha(from);
    UiMoves::Fade(handImage.Get(), to, duration).SetEase(curve).OnComplete(std::move(onComplete));
}

void HandController::StopAnim() {
    // Routines go first: a drag loop left running would start new tweens on the hidden hand, and a
    // delayed swap would still change its sprite.
    StopAllRoutines();
    KillMoves(false);
    // The fade is tied to the image, so KillMoves doesn't reach it.
    Tweens::Kill(handImage);
    ToggleHand(false);
}

// ---- a tap

void HandController::TapAnim(const Object* target, bool isWorldObject) {
    // Without a camera this leaves before StopAnim, so a gesture already playing goes on.
    if (!Camera::Main()) return;
    StopAnim();
    ToggleHand(true);
    const Vector2 point = PointOf(target, isWorldObject);
    const float seconds = handAnimSo->tapDuration;
    ResetHand();
    // The hand starts off the target and moves onto it: an amount of 100 puts the start about 70.7
    // along x and minus 70.7 along y from the point.
    SetHandPos(point + handAnimSo->tapMoveAmount * Vector2(Diagonal, -Diagonal));
    MoveAnim(point, seconds, handAnimSo->tapMoveCurve, {.loop = true, .kill = true});
    // The three shares add up to 1, so the sprites repeat in step with the move. At a tapDuration
    // of 1 second the hand is released until 0.30, pressed until 0.52 and released again until 1.
    StartTapPeriodicStateChange(0.22f * seconds, 0.30f * seconds, 0.48f * seconds);
}

void HandController::StartTapPeriodicStateChange(float press, float firstRelease, float secondRelease) {
    // Two such routines at once would swap the sprite against each other.
    StopPeriodicStateChange();
    periodicStateChangeCor = PressAgainAndAgain(press, firstRelease, secondRelease);
}

Routine HandController::PressAgainAndAgain(float press, float firstRelease, float secondRelease) {
    ToggleHandState(false);
    while (true) {
        co_await Seconds(firstRelease);
        ToggleHandState(true);
        co_await Seconds(press);
        ToggleHandState(false);
        co_await Seconds(secondRelease);
    }
}

// ---- a drag

void HandController::DragAnim(const Object* start, bool isStartInWorld, const Object* target, bool isTargetInWorld) {
    if (Camera::Main()) DragAnim(PointOf(start, isStartInWorld), PointOf(target, isTargetInWorld));
}

void HandController::DragAnim(Vector2 start, Vector2 target) {
    StopAnim();
    ToggleHand(true);
    // The routine isn't kept in a field; StopAllRoutines in StopAnim ends it.
    DragAgainAndAgain(start, target);
}

Routine HandController::DragAgainAndAgain(Vector2 start, Vector2 target) {
    const HandAnimSo& how = *handAnimSo;
    const Options once;
    while (true) {
        // The round before left the hand at the target with an alpha of 0, so scale, alpha and
        // place are all put back.
        ResetHand();
        SetHandPos(start);
        ToggleHandState(false);
        FadeAnim(0, 1, how.dragFadeInCurve, how.dragFadeInDuration);
        // Each wait is as long as the tween above it, so that the next step starts where that one
        // ends.
        co_await Seconds(how.dragFadeInDuration);
        // Not awaited: the sprite changes 0.1 seconds into the scaling, which runs beside it.
        GenericCors::DelayAction(this, 0.1f, nullptr, [this] { ToggleHandState(true); });
        ScaleAnim(handOriginalScale * how.dragScaleInMultiplier, how.dragScaleInDuration, how.dragScaleInCurve, once);
        co_await Seconds(how.dragScaleInDuration);
        MoveAnim(target, how.dragMoveDuration, how.dragMoveCurve, once);
        co_await Seconds(how.dragMoveDuration);
        GenericCors::DelayAction(this, 0.1f, nullptr, [this] { ToggleHandState(false); });
        ScaleAnim(handOriginalScale, how.dragScaleOutDuration, how.dragScaleOutCurve, once);
        co_await Seconds(how.dragScaleOutDuration);
        FadeAnim(1, 0, how.dragFadeOutCurve, how.dragFadeOutDuration);
        co_await Seconds(how.dragFadeOutDuration);
        if (how.dragCooldownTime > 0) co_await Seconds(how.dragCooldownTime);
    }
}

// ---- two hands for everybody

PerRun<Event<Object*, bool, bool>> HandManager::OnPlayTapAnim;
PerRun<Event<Object*, bool, Object*, bool, bool>> HandManager::OnPlayDragAnim;
PerRun<Event<Object*, bool>> HandManager::OnPlayPinchOutAnim;
PerRun<Event<>> HandManager::OnStopAnim;

void HandManager::Listen(bool listens) {
    // One list serves both ways, so that disabling removes the same handlers that enabling added.
    const auto listen = [&](auto& event, auto handler) {
        if (listens) event.Add(this, handler);
        else event.Remove(this, handler);
    };
    listen(*OnPlayTapAnim, &HandManager::PlayTapAnim);
    listen(*OnPlayDragAnim, &HandManager::PlayDragAnim);
    listen(*OnPlayPinchOutAnim, &HandManager::PlayPinchOutAnim);
    listen(*OnStopAnim, &HandManager::StopAnim);
}

void HandManager::PlayTapAnim(Object* target, bool isWorldObject, bool isRightHand) {
    (isRightHand ? rightHandController : leftHandController)->TapAnim(target, isWorldObject);
}

void HandManager::PlayDragAnim(
    Object* start, bool isStartInWorld, Object* target, bool isTargetInWorld, bool isRightHand) {
    (isRightHand ? rightHandController : leftHandController)->DragAnim(start, isStartInWorld, target, isTargetInWorld);
}

void HandManager::PlayPinchOutAnim(Object* centre, bool isWorldObject) {
    if (isWorldObject && !Camera::Main()) return;
    // Reckoned once, in the right hand's space, and used for both hands.
    const Vector2 middle = rightHandController->PointOf(centre, isWorldObject);
    // With both distances at 100 and the middle at 0, the left hand goes from (-70.7, -70.7) to
    // (-170.7, -70.7) and the right from (70.7, 70.7) to (170.7, 70.7).
    const Vector2 apart(handAnimSo->pinchHandDistance * Diagonal), outwards(handAnimSo->pinchHandMoveDistance, 0);
    leftHandController->DragAnim(middle - apart, middle - apart - outwards);
    rightHandController->DragAnim(middle + apart, middle + apart + outwards);
}

void HandManager::StopAnim() {
    leftHandController->StopAnim();
    rightHandController->StopAnim();
}
