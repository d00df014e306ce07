/*
 * Runs the opening of the gate as one tween sequence on unscaled time: the doors slide, the glow
 * rises, and the art and doors fade, with an optional zoom of the focus rig towards the doorway.
 * PlayOpen first puts everything back through ResetClosed, then lets the Insert helpers fill the
 * sequence. Its tweens carry this component as their target, so StopAnimation can end them
 * together. Two poses are remembered for the way back: the rig's, taken when a dive begins, and
 * the gate's own, taken when it is laid over another canvas.
 */
#include "liveops/race_journey/journey/ui/StageGateAnimator.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/UiMoves.h"
#include <algorithm>

TYPE_TABLE(GlimraJourney::StageGateAnimator, Component, FIELD(leftDoor), FIELD(rightDoor), FIELD(enterPoint),
    FIELD(miniGameSlot), FIELD(midWood), FIELD(stageArtImage), FIELD(gateGlow), FIELD(transitionSpeed),
    FIELD(anticipationDuration), FIELD(openDuration), FIELD(leftSlideOffset), FIELD(rightSlideOffset),
    FIELD(glowPeakAlpha), FIELD(glowScalePeak), FIELD(midDiveFadeStartNormalized), FIELD(midDiveFadeDelay),
    FIELD(midDiveFadeDuration), FIELD(focusZoomScale), FIELD(focusDuration), FIELD(fillZoomPadding),
    FIELD(focusAnchoredOffset), FIELD(focusEase));

namespace GlimraJourney {

float StageGateAnimator::OpeningHeight() const { return Need<RectTransform>(miniGameSlot).Size().y; }

// ---- opening

void StageGateAnimator::PlayOpen(
    Object* focusRig, float minigameLocalScale, const RectTransform* minigameRt, Callback<void()> onComplete) {
    // Comes before the rig's pose is read below. After a dive that was broken off the rig may
    // still be enlarged, and its zoomed pose would be stored as its rest.
    ResetClosed();
    Sequence& opening = Tweens::NewSequence();
    float start = 0, seconds = Timed(openDuration);
    if (focusRig) {
        zoomedRig = focusRig;
        focusRigRest = {focusRig->LocalPosition(), focusRig->LocalScale()};
        // The longer of the two times rules the dive and the fades. With the default values 0.85 /
        // 1.25 = 0.68 s for the doors and 1.55 / 1.25 = 1.24 s for the focus give 1.24 s.
        seconds = std::max(seconds, Timed(focusDuration));
        InsertDive(opening, minigameLocalScale, minigameRt, seconds);
    } else {
        // Without a dive the gate first shrinks a little and springs back, and the doors wait for
        // that: by default 0.08 / 1.25 = 0.064 s.
        start = Timed(anticipationDuration);
        opening.Append(Tweens::Scale(object, 0.97f, start / 2));
        opening.Append(Tweens::Scale(object, 1, start / 2).SetEase(Ease::OutBack));
    }
    InsertDoorsAndGlow(opening, start);
    InsertMidDiveFades(opening, start, seconds);
    activeSequence = &opening.SetUnscaled().SetTarget(this).OnComplete([this, onComplete] {
        // Set before the callback, so that a caller who asks IsOpen from inside it gets true. When
        // the sequence is killed instead, neither happens.
        isOpen = true;
        if (onComplete) onComplete();
    });
}

void StageGateAnimator::InsertDoorsAndGlow(Sequence& opening, float start) const {
    // The glow is over before the doors come to rest: it starts at 12% of the slide, has its full
    // alpha at 67% and its full size at 77%.
    const float slide = Timed(openDuration), glowStart = start + 0.12f * slide;
    opening.Insert(start, Tweens::LocalMoveX(leftDoor, leftSlideOffset, slide).SetEase(Ease::Linear));
    opening.Insert(start, Tweens::LocalMoveX(rightDoor, rightSlideOffset, slide).SetEase(Ease::Linear));
    opening.Insert(start, UiMoves::Fade(midWood, 0, 0.35f * slide).SetEase(Ease::Linear));
    gateGlow->object->SetActive(true);
    opening.Insert(glowStart, UiMoves::Fade(gateGlow, glowPeakAlpha, 0.55f * slide).SetEase(Ease::Linear));
    opening.Insert(glowStart, Tweens::Scale(gateGlow->object, glowScalePeak, 0.65f * slide).SetEase(Ease::Linear));
}

// Seats a rectangle on the screen, which the rig's parent fills. Without one the doorway stays where it is.
void StageGateAnimator::InsertDive(
    Sequence& opening, float minigameLocalScale, const RectTransform* minigameRt, float seconds) const {
    // Measured while the rig is still at rest; once it grows, both points would have moved with
    // it.
    const Vector3 aim = zoomedRig->Parent()->PointToLocal(minigameRt ? minigameRt->Position() : enterPoint->Position());
    const float zoom = minigameRt ? ComputeFocusScaleToFillScreen(zoomedRig, minigameRt) : FillZoom(minigameLocalScale);
    // Scaling the rig carries a point p of the parent's space to position + (p - rest) * zoom, and
    // this solves for the position. With rest 0, aim (0, 300) and zoom 3, a rectangle gives y =
    // -900, which brings the aim to the parent's origin. Without one it gives -600, and the aim
    // stays at 300.
    const Vector3 to = (minigameRt ? Vector3(0) : aim) - (aim - focusRigRest.position) * zoom;
    opening.Insert(0, Tweens::Scale(zoomedRig, focusRigRest.scale * zoom, seconds).SetEase(focusEase));
    opening.Insert(0, Tweens::LocalMove(zoomedRig, to + Vector3(focusAnchoredOffset, 0), seconds).SetEase(focusEase));
}

float StageGateAnimator::FillZoom(float minigameLocalScale) const {
    // No usable scale was given, so the configured zoom applies, held above 1 so that the view
    // draws nearer in any case.
    if (minigameLocalScale <= 0.001f) return std::max(focusZoomScale, 1.01f);
    // The gate's scale as seen from inside the rig; the division takes out whatever scale lies
    // above both. For a gate at 1 and content at 0.4, a padding of 1 gives a zoom of 1 / 0.4 =
    // 2.5.
    const float ofGate = object->Scale().y / zoomedRig->Scale().y;
    return std::clamp(fillZoomPadding, 0.95f, 1.25f) / std::max(ofGate * minigameLocalScale, 0.01f);
}

float StageGateAnimator::ComputeFocusScaleToFillScreen(const Object* focusRig, const RectTransform* minigameRt) const {
    const Object* screen = focusRig->Parent();
    // The rectangle's height in the units of the rig's parent. If that parent is 1920 high and the
    // rectangle measures 480 in it, the zoom is 4 before padding. Heights alone are compared, and
    // the floor of 1 below keeps a flat rectangle from dividing by zero.
    const float height = minigameRt->Size().y * minigameRt->object->Scale().y / screen->Scale().y;
    return Need<RectTransform>(screen).Size().y / std::max(height, 1.0f) * std::clamp(fillZoomPadding, 0.95f, 1.15f);
}

void StageGateAnimator::InsertMidDiveFades(Sequence& opening, float start, float seconds) {
    constexpr float shortest = 0.05f;
    const float end = start + seconds;
    const float wished =
        start + std::clamp(midDiveFadeStartNormalized, 0.0f, 0.95f) * seconds + Timed(std::max(midDiveFadeDelay, 0.0f));
    // Pulled forward if need be, so that at least 0.05 s remains for the fade, yet not before the
    // start. A default dive of 1.24 s gives 0.62 + 0.2 = 0.82 s.
    midDiveFadeSequenceTime = std::min(wished, std::max(end - shortest, start));
    const float left = std::max(end - midDiveFadeSequenceTime, shortest);
    // A duration of almost nothing means all the time that is left. Otherwise the fade is cut to
    // end with the sequence: the default 0.4 s fits into the 0.42 s left of a dive, but a plain
    // opening has 0.14 s left and uses just that. Since left is at least shortest, the bounds of
    // the clamp are in order.
    const float fade = midDiveFadeDuration <= 0.01f ? left : std::clamp(Timed(midDiveFadeDuration), shortest, left);
    for (Image* part : {stageArtImage.Get(), leftDoor->Get<Image>(), rightDoor->Get<Image>()})
        opening.Insert(midDiveFadeSequenceTime, UiMoves::Fade(part, 0, fade).SetEase(Ease::InQuad));
}

// ---- closing

void StageGateAnimator::StopAnimation() {
    // Ends the opening, a rig on its way back and a door fade alike, and leaves things where they
    // stand. ResetClosed is what puts them back.
    Tweens::Kill(this);
    midDiveFadeSequenceTime = -1;
}

// Closed, the doors stand in the middle of their frame.
void StageGateAnimator::ResetClosed() {
    // Running tweens go first, or they would write over the values set below.
    StopAnimation();
    RestoreDoorsHomeImmediate();
    ResetFocusRigImmediate();
    isOpen = false;
    object->SetLocalScale(1);
    for (Object* door : {leftDoor, rightDoor}) door->SetLocalPosition({0, door->LocalPosition().y, 0});
    for (const Ref<Image>& part : {stageArtImage, midWood, Ref(leftDoor->Get<Image>()), Ref(rightDoor->Get<Image>())})
        part->SetAlpha(1);
    gateGlow->SetAlpha(0);
    gateGlow->object->SetLocalScale(0.85f);
    gateGlow->object->SetActive(false);
}

void StageGateAnimator::ResetFocusRigImmediate() {
    // Emptying the reference makes a second call do nothing, so a rig that has since been moved by
    // others is not pulled back to an old pose.
    Object* rig = std::exchange(zoomedRig, nullptr);
    if (!rig) return;
    rig->SetLocalPosition(focusRigRest.position);
    rig->SetLocalScale(focusRigRest.scale);
}

void StageGateAnimator::ResetFocusRig(float duration) {
    // The reference to the rig is kept, so if this way back is stopped early,
    // ResetFocusRigImmediate can still finish it.
    if (!zoomedRig) return;
    Tweens::LocalMove(zoomedRig, focusRigRest.position, duration).SetEase(focusEase).SetUnscaled().SetTarget(this);
    Tweens::Scale(zoomedRig, focusRigRest.scale, duration).SetEase(focusEase).SetUnscaled().SetTarget(this);
}

// ---- over the cards

void StageGateAnimator::PrepareDoorsAsOverlay(Object* canvasRoot) {
    // The home is noted on the first call alone. A second call while the gate is already away
    // would otherwise record the overlay canvas as its home.
    if (!doorsHomeParent) {
        doorsHomeParent = object->Parent();
        doorsHomeSiblingIndex = object->SiblingIndex();
        doorsHome = {object->LocalPosition(), object->LocalScale()};
    }
    object->SetParent(canvasRoot);
    object->SetAsLastSibling();
}

Tween& StageGateAnimator::FadeOutDoors(float duration) {
    return UiMoves::Fade(Get<CanvasGroup>(), 0, std::max(duration, 0.01f))
        .SetEase(Ease::Linear)
        .SetUnscaled()
        .SetTarget(this);
}

void StageGateAnimator::RestoreDoorsHomeImmediate() {
    if (!doorsHomeParent) return;
    // A fade from FadeOutDoors may still be running and would pull the alpha down again after the
    // next line.
    StopAnimation();
    Need<CanvasGroup>(this).alpha = 1;
    object->SetParent(std::exchange(doorsHomeParent, nullptr), false);
    // Index and pose are relative to the parent, so they are set after the gate is back under it.
    object->SetSiblingIndex(doorsHomeSiblingIndex);
    object->SetLocalPosition(doorsHome.position);
    object->SetLocalScale(doorsHome.scale);
}

// ---- for tuning

float StageGateAnimator::OpenSequenceDuration() const { return activeSequence ? activeSequence->Duration() : 0; }

bool StageGateAnimator::TryFreezeAtProgress(float progress) {
    // Without a sequence the duration is 0, so this also guards the pointer used below.
    if (OpenSequenceDuration() <= 0.001f) return false;
    activeSequence->Pause();
    activeSequence->Seek(std::clamp(progress, 0.0f, 1.0f) * OpenSequenceDuration());
    return true;
}

bool StageGateAnimator::TryFreezeAtMidDiveFadeStart() {
    // The check for a sequence comes first and keeps the division from running with a duration of
    // 0. For a default dive the progress is 0.82 / 1.24, about 0.66, which TryFreezeAtProgress
    // turns back into seconds.
    return activeSequence && TryFreezeAtProgress(midDiveFadeSequenceTime / OpenSequenceDuration());
}

}
