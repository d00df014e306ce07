/*
 * Runs a series of panels, each in a routine that pauses, swaps the panel, brings in its elements,
 * waits and only then lets the player tap. The tap clears the step through Reset and starts the
 * routine for the next one, or hides the overlay and reports the end. The field step is the shared
 * state: -1 means not running, and Reset, which also runs on disabling, puts it there.
 * LayerSequence is separate and plays one tween sequence at each enabling.
 */
#include "liveops/foundation/ui/StepOverlay.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/ui/Button.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include <algorithm>

RECORD_TABLE(StepElementEntry, FIELD(target), FIELD(delay), FIELD(duration), FIELD(animType));
RECORD_TABLE(StepSequence, FIELD(elements));
TYPE_TABLE(StepOverlay, Component, OPTIONAL_FIELD(stepPanels), FIELD(stepSequences), FIELD(delayPerStep),
    FIELD(delayBeforeTapToContinue), FIELD(delaysElements), FIELD(pauseBeforeStep), FIELD(stepFadeOutDuration),
    FIELD(stepFadeInDuration), FIELD(tapToContinueScaleUpDuration), FIELD(tapToContinueButton),
    FIELD(tapToContinueScaleTarget), FIELD(onFinished), METHOD(Begin), METHOD(Hide));
TYPE_TABLE(LayerSequence, Component, OPTIONAL_FIELD(layersRoot), OPTIONAL_FIELD(tutorialSlides),
    OPTIONAL_FIELD(buttonToEnableAtEnd), FIELD(firstDelay), FIELD(interval), FIELD(layerAnimDuration));

static float SecondsOf(const std::vector<float>& byStep, int step) {
    return step >= 0 && step < int(byStep.size()) ? byStep[size_t(step)] : 0;
}

void StepOverlay::OnWake() { tapToContinueButton->onClick.Add(this, &StepOverlay::OnTapToContinueClicked); }

void StepOverlay::BlockTouches() {
    object->SetActive(true);
    // Reset comes before the alpha is cleared, so that no fade of an earlier step is left to raise
    // it again.
    Reset();
    Need<CanvasGroup>(this).alpha = 0;
}

void StepOverlay::Begin() {
    BlockTouches();
    step = 0;
    stepRoutine = PlayStep();
}

void StepOverlay::Hide() { object->SetActive(false); }

void StepOverlay::Reset() {
    step = -1;
    stepRoutine.Stop();
    Tweens::Kill(this, true);
    // The list is emptied, but the canvases stay on their parts without an order of their own;
    // Light finds and reuses them. A part destroyed meanwhile reads as null.
    for (Canvas* canvas : std::exchange(lit, {}))
        if (canvas) canvas->ownsOrder = false;
    if (tapToContinueButton) tapToContinueButton->interactable = false;
    if (tapToContinueScaleTarget) tapToContinueScaleTarget->SetActive(false);
}

void StepOverlay::Light(Object* part) {
    if (!part) return;
    Canvas* canvas = part->Get<Canvas>();
    if (!canvas) canvas = part->AddComponent<Canvas>();
    canvas->order = Need<Canvas>(this).order + 1;
    canvas->ownsOrder = true;
    lit.push_back(canvas);
}

bool StepOverlay::CanTap() const { return tapToContinueButton->CanBePressed(); }

float StepOverlay::GetDelayForStep(int index) const {
    // With delayPerStep {0, 2.5} and the default of 1, step 0 waits 1 second, step 1 waits 2.5,
    // and step 2, past the end of the list, 1 again.
    return SecondsOf(delayPerStep, index) > 0 ? SecondsOf(delayPerStep, index) : delayBeforeTapToContinue;
}

Routine StepOverlay::PlayStep() {
    const float pause = SecondsOf(pauseBeforeStep, step);
    if (pause > 0) {
        // The fade must be over when the pause is: a pause of 0.2 cuts a fade of 0.3 down to 0.2.
        UiMoves::Fade(Get<CanvasGroup>(), 0, std::min(pause, stepFadeOutDuration)).SetUnscaled().SetTarget(this);
        co_await UnscaledSeconds(pause);
    }
    for (int i = 0; i < int(stepPanels.size()); i++)
        if (Object* panel = stepPanels[size_t(i)]) panel->SetActive(i == step);
    UiMoves::Fade(Get<CanvasGroup>(), 1, stepFadeInDuration).SetUnscaled().SetTarget(this);
    const float elementsTake = PlayElements(), delay = GetDelayForStep(step);
    // Reset has already run for the step before, so a part that a listener lights here stays lit
    // until this step's tap.
    onStepShown(step);
    // Elements that take 1 second against a delay of 2 let the tap wait 1 second, or 2 with
    // delaysElements. Without elements the delay alone counts.
    co_await UnscaledSeconds(elementsTake <= 0 || delaysElements ? std::max(elementsTake, delay) : elementsTake);

    tapToContinueScaleTarget->SetActive(true);
    tapToContinueScaleTarget->SetLocalScale(0);
    Tweens::Scale(tapToContinueScaleTarget, 1, tapToContinueScaleUpDuration).SetEase(Ease::OutBack).SetUnscaled();
    co_await UnscaledSeconds(tapToContinueScaleUpDuration);
    tapToContinueButton->interactable = true;
    onTapEnabled(step);
}

// Tells how long the tap is to wait: until the last element has come, and as long again as that one waited.
float StepOverlay::PlayElements() {
    if (step >= int(stepSequences.size())) return 0;
    float lastStart = 0, lastEnd = 0;
    for (const StepElementEntry& element : stepSequences[size_t(step)].elements) {
        if (!element.target) continue;
        // The least duration keeps the result above 0 as soon as one element has a target;
        // PlayStep takes 0 to mean a step without elements.
        const float delay = std::max(element.delay, 0.0f), seconds = std::max(element.duration, 0.01f);
        lastStart = std::max(lastStart, delay);
        lastEnd = std::max(lastEnd, delay + seconds);
        if (element.animType != StepElementAnimType::Fade) {
            element.target->SetLocalScale(0);
            Tweens::Scale(element.target, 1, seconds)
                .SetDelay(delay)
                .SetEase(Ease::OutBack)
                .SetUnscaled()
                .SetTarget(this);
        }
        auto* group = element.target->Get<CanvasGroup>();
        // A part set to Fade that has no canvas group is simply there from the start, neither
        // scaled nor faded.
        if (!group || element.animType == StepElementAnimType::Scale) continue;
        group->alpha = 0;
        UiMoves::Fade(group, 1, seconds).SetDelay(delay).SetUnscaled().SetTarget(this);
    }
    // One element with a delay of 0.5 and a duration of 0.3 gives 0.5 + 0.8 = 1.3 seconds.
    return lastStart + lastEnd;
}

void StepOverlay::OnTapToContinueClicked() {
    const int tapped = step;
    Reset();
    // Reset has set the step to -1. Listeners should still see the tapped one, and the test below
    // needs it: hiding the overlay resets the step again, which shows as a difference.
    step = tapped;
    onStepTapped(tapped);
    if (step != tapped) return;                 // a listener has hidden it
    if (++step < int(stepPanels.size())) {
        stepRoutine = PlayStep();
        return;
    }
    Hide();
    onFinished();
}

std::vector<Ref<Object>> LayerSequence::GetLayerList() const {
    if (!layersRoot || layersRoot->ChildCount() == 0) return tutorialSlides;
    const auto& children = layersRoot->Children();
    return {children.begin(), children.end()};
}

void LayerSequence::OnEnable() {
    // A sequence left from the last opening would otherwise run on beside the new one and wake the
    // button too early.
    Tweens::Kill(this);
    if (buttonToEnableAtEnd) buttonToEnableAtEnd->interactable = false;
    Sequence& popping = Tweens::NewSequence();
    float delay = firstDelay, pitch = 0.8f;
    for (Object* layer : GetLayerList()) {
        // All layers shrink to nothing now, not at their turn. With the defaults three of them
        // start at 0.05, 0.55 and 1.05 seconds with pitches 0.8, 0.9 and 1.0, and the button wakes
        // at 1.35.
        layer->SetLocalScale(0);
        popping.InsertCallback(delay, [pitch] { SoundManager::Play("Collect", pitch); });
        pitch += 0.1f;
        popping.Insert(delay, Tweens::Scale(layer, 1, layerAnimDuration).SetEase(Ease::OutBack));
        delay += interval;
    }
    popping.SetUnscaled().SetTarget(this).OnComplete([this] {
        if (buttonToEnableAtEnd) buttonToEnableAtEnd->interactable = true;
    });
}
