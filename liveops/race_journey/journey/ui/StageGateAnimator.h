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
    // One that is stopped half-way tells nobody.
    void PlayOpen(Callback<void()> onComplete) { PlayOpenWithFocus(nullptr, nullptr, std::move(onComplete)); }
    void PlayOpenWithFocus(Object* focusRig, const RectTransform* minigameRt, Callback<void()> onComplete);
    void StopAnimation();
    void ResetClosed();  // from any state, and the view with it
    void ResetFocusRigImmediate();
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

    // Set in the template. Seconds are divided by the speed.
    Ref<Object> leftDoor, rightDoor, enterPoint, miniGameSlot;
    Ref<Image> midWood, stageArtImage, gateGlow;
    float transitionSpeed = 1.25f, anticipationDuration = 0.08f, openDuration = 0.85f;
    float leftSlideOffset = -175, rightSlideOffset = 175;
    float glowPeakAlpha = 0.9f, glowScalePeak = 1.15f;
    float midDiveFadeStartNormalized = 0.5f, midDiveFadeDelay = 0.25f, midDiveFadeDuration = 0.5f;
    float focusZoomScale = 2.9f, focusDuration = 1.55f, fillZoomPadding = 1;
    Ease focusEase = Ease::Linear;

protected:
    void OnDisable() override { StopAnimation(); }

private:
    struct Pose {
        Vector3 position{0}, scale{1};
    };
    void InsertDoorsAndGlow(Sequence& opening, float start) const;
    void InsertDive(Sequence& opening, const RectTransform* minigameRt, float seconds) const;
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
