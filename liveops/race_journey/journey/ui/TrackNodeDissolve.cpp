/*
 * Moves the lids of the track and the button at its end. A lid can dip under the player, sink away
 * with an optional cloud, or be set at once to visible or gone; the button is pressed down and
 * recoloured when the player lands. Both kinds tag their tweens with themselves, kill them before
 * a new state is set, and begin their sinking or pressing from a full reset, so they can be called
 * in the middle of a movement.
 */
#include "liveops/race_journey/journey/ui/TrackNodeDissolve.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/scene/Need.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"

TYPE_TABLE(GlimraJourney::TrackNodeDissolve, Component, FIELD(lid), FIELD(numberText), FIELD(cloudPuff), FIELD(drops),
    FIELD(playSurfacePuff), FIELD(puffPeakScale), FIELD(puffDuration), FIELD(dissolveDuration), FIELD(sinkDistance),
    FIELD(tiltAngle));
TYPE_TABLE(GlimraJourney::EndJumpPoint, Component, FIELD(topImg), FIELD(bottomImg), FIELD(pressOffset),
    FIELD(pressedScale), FIELD(pressedColor), FIELD(applyColorTintOnPress), FIELD(pressDuration), FIELD(pressEase),
    FIELD(basePunchScale), FIELD(basePunchDuration));

namespace GlimraJourney {

void TrackNodeDissolve::StopAnimation() {
    Tweens::Kill(this);
    // The cloud is normally hidden by the end of its own sequence, which a kill prevents. Not
    // every lid needs to have one.
    if (cloudPuff) cloudPuff->object->SetActive(false);
}

void TrackNodeDissolve::ResetVisible() {
    StopAnimation();
    lid->SetActive(true);
    // Undoes what a dip or a dissolve may have left half-way: height, tilt and both alphas.
    lid->SetLocalPosition(Vector3(0));
    lid->SetLocalEuler(Vector3(0));
    Need<Image>(lid).SetAlpha(1);
    numberText->SetAlpha(1);
}

void TrackNodeDissolve::SetPassedImmediate() {
    StopAnimation();
    lid->SetActive(false);
}

// Works on the lid and on whoever lands, for 0.34 s together. The sequence belongs to this node,
// so stopping the node also stops the squash of the lander, at whatever scale it has then; its
// normal end is 1.
void TrackNodeDissolve::Dip(Object* lander) {
    constexpr float depth = 16, down = 0.09f, up = 0.25f;
    drops->Restart();
    SoundManager::Play("BucketLand");
    Sequence& dip = Tweens::NewSequence();
    dip.Insert(0, Tweens::LocalMoveY(lid, -depth, down))
        .Insert(down, Tweens::LocalMoveY(lid, 0, up).SetEase(Ease::OutBack));
    dip.Insert(0, Tweens::Scale(lander, {1.16f, 0.8f, 1}, down));
    dip.Insert(down, Tweens::Scale(lander, 1, up).SetEase(Ease::OutBack)).SetTarget(this);
}

void TrackNodeDissolve::PlayDissolve(Callback<void()> onComplete) {
    // Also ends a dip that is still running, and hides the cloud, so it has to come before the
    // puff is started.
    ResetVisible();
    if (playSurfacePuff) PlaySurfacePuff();
    // Lids made one after the other have neighbouring sibling indices, so they tilt to opposite
    // sides.
    const float tilt = object->SiblingIndex() % 2 ? tiltAngle : -tiltAngle;
    Sequence& sinking = Tweens::NewSequence();
    sinking.Insert(0, Tweens::LocalMoveY(lid, -sinkDistance, dissolveDuration).SetEase(Ease::InCubic));
    sinking.Insert(0, Tweens::LocalRotate(lid, {0, 0, tilt}, dissolveDuration).SetEase(Ease::InOutSine));
    sinking.Insert(0, UiMoves::Fade(lid->Get<Image>(), 0, dissolveDuration).SetEase(Ease::InCubic));
    // The number is gone at 67% of the time, before the lid has finished sinking.
    sinking.Insert(
        0.12f * dissolveDuration, UiMoves::Fade(numberText, 0, 0.55f * dissolveDuration).SetEase(Ease::InQuad));
    sinking.SetTarget(this).OnComplete([this, onComplete] {
        // Reached when the sinking runs to its end; a kill skips both this and the callback.
        lid->SetActive(false);
        if (onComplete) onComplete();
    });
}

void TrackNodeDissolve::PlaySurfacePuff() {
    Object* puff = cloudPuff->object;
    drops->Restart();
    puff->SetActive(true);
    puff->SetLocalScale(1);
    cloudPuff->SetAlpha(0);
    const float coming = 0.35f * puffDuration;
    Sequence& cloud = Tweens::NewSequence();
    cloud.Insert(0, UiMoves::Fade(cloudPuff, 0.55f, coming));
    cloud.Insert(coming, UiMoves::Fade(cloudPuff, 0, puffDuration - coming).SetEase(Ease::InQuad));
    // Growth starts when the cloud is at its densest and lasts a full puffDuration, so for 1 s the
    // cloud is invisible from 1.0 s and switched off at 1.35 s.
    cloud.Insert(coming, Tweens::Scale(puff, puffPeakScale, puffDuration));
    cloud.SetTarget(this).OnComplete([puff] { puff->SetActive(false); });
}

Vector3 EndJumpPoint::LandingPosition() const { return topImg->Position(); }

void EndJumpPoint::ResetInitialState() {
    Tweens::Kill(this);
    isPressed = false;
    topImg->object->SetLocalPosition(Vector3(0));
    topImg->object->SetLocalScale(1);
    topImg->color = Color();
    bottomImg->SetLocalScale(1);
}

void EndJumpPoint::PlayPressAnimation(Callback<void()> onComplete) {
    // The tweens start from the present values, so a second press needs the rest pose first.
    ResetInitialState();
    isPressed = true;
    Sequence& press = Tweens::NewSequence();
    press.Insert(0, Tweens::LocalMove(topImg->object, pressOffset, pressDuration).SetEase(pressEase));
    press.Insert(0, Tweens::Scale(topImg->object, pressedScale, pressDuration).SetEase(pressEase));
    if (applyColorTintOnPress) press.Insert(0, UiMoves::Recolor(topImg, pressedColor, pressDuration));
    // The callback belongs to the press alone. It neither waits for the punch of the base nor
    // depends on it, which is why the early return below does not lose it.
    press.SetUnscaled().SetTarget(this).OnComplete(std::move(onComplete));
    if (basePunchDuration <= 0) return;
    Tweens::PunchScale(bottomImg, basePunchScale, basePunchDuration, 6, 0.5f).SetUnscaled().SetTarget(this);
}

}
