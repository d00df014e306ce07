#pragma once
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

class Sequence;

namespace GlimraJourney {

// The gate at the end of a track, from the template Journey/Gate. Its doors slide apart, and the view may dive through
// it: the focus rig, which holds the whole track, grows until what stands in the gate fills the screen. It goes by
// unscaled time.
class StageGateAnimator : public Component {
public:
    // One that is stopped half-way tells nobody. The dive ends at what stands in the gate: a rectangle, or something
    // of the screen's size at that scale; else it only draws nearer.
    void PlayOpen(Callback<void()> onComplete) { PlayOpen(nullptr, -1, nullptr, std::move(onComplete)); }
    void PlayOpenWithFocus(Object* focusRig, const RectTransform* minigameRt, Callback<void()> onComplete) {
        PlayOpen(focusRig, -1, minigameRt, std::move(onComplete));
    }
    void PlayOpenWithFocus(Object* focusRig, float minigameLocalScale, Callback<void()> onComplete) {
        PlayOpen(focusRig, minigameLocalScale, nullptr, std::move(onComplete));
    }
    void StopAnimation();
    void ResetClosed();  // from any state, and the view with it
    void ResetFocusRigImmediate();
    void ResetFocusRig(float duration);  // draws back
    bool IsOpen() const { return isOpen; }
    bool IsOpenSequencePlaying() const { return bool(activeSequence); }

    Object* MiniGameSlot() const { return miniGameSlot; }  // it fills the opening from its foot to its top
    float OpeningHeight() const;
    float TransitionSpeed() const { return std::max(transitionSpeed, 0.01f); }
    float Timed(float seconds) const { return seconds / TransitionSpeed(); }

    // After the dive what is left of the gate lies over the cards, and fades.
    void PrepareDoorsAsOverlay(Object* canvasRoot);
    Tween& FadeOutDoors(float duration);
    void RestoreDoorsHomeImmediate();

    // For tuning: hold the opening at a moment.
    float OpenSequenceDuration() const;
    float MidDiveFadeSequenceTime() const { return midDiveFadeSequenceTime; }
    bool TryFreezeAtProgress(float progress);
    bool TryFreezeAtMidDiveFadeStart();
    float ComputeFocusScaleToFillScreen(const Object* focusRig, const RectTransform* minigameRt) const;

    // Set in the template. Seconds are divided by the speed.
    Ref<Object> leftDoor, rightDoor, enterPoint, miniGameSlot;
    Ref<Image> midWood, stageArtImage, gateGlow;
    float transitionSpeed = 1.25f, anticipationDuration = 0.08f, openDuration = 0.85f;
    float leftSlideOffset = -175, rightSlideOffset = 175;
    float glowPeakAlpha = 0.9f, glowScalePeak = 1.15f;
    float midDiveFadeStartNormalized = 0.5f, midDiveFadeDelay = 0.25f, midDiveFadeDuration = 0.5f;
    float focusZoomScale = 2.9f, focusDuration = 1.55f, fillZoomPadding = 1;
    Vector2 focusAnchoredOffset{0};  // the view ends so far beside its aim
    Ease focusEase = Ease::Linear;

protected:
    void OnDisable() override { StopAnimation(); }

private:
    struct Pose {
        Vector3 position{0}, scale{1};
    };
    void InsertDoorsAndGlow(Sequence& opening, float start) const;
    void PlayOpen(
        Object* focusRig, float minigameLocalScale, const RectTransform* minigameRt, Callback<void()> onComplete);
    void InsertDive(Sequence& opening, float minigameLocalScale, const RectTransform* minigameRt, float seconds) const;
    float FillZoom(float minigameLocalScale) const;
    void InsertMidDiveFades(Sequence& opening, float start, float seconds);

    Ref<Tween> activeSequence;
    float midDiveFadeSequenceTime = -1;
    bool isOpen = false;
    Ref<Object> zoomedRig;  // until it is back at rest
    Pose focusRigRest;
    Ref<Object> doorsHomeParent;  // while it lies over the cards
    int doorsHomeSiblingIndex = 0;
    Pose doorsHome;
};

}
