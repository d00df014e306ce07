#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Event.h"
#include "engine/scene/Component.h"

enum class StepElementAnimType : int32_t { Scale, Fade, ScaleAndFade };

// How one part of a step comes in. It fades only where it has a canvas group.
struct StepElementEntry {
    Ref<Object> target;
    float delay = 0, duration = 0.3f;           // seconds, from the step's start
    StepElementAnimType animType = StepElementAnimType::Scale;
};
struct StepSequence {
    std::vector<StepElementEntry> elements;
};

// An event explains itself: over a veil one panel follows the other, each until the player taps. From the template
// Events/Steps; panels go into its child "Steps". The event's own onboarding stands on the same object, starts it and
// stores that it was seen. It goes by unscaled time.
class StepOverlay : public Component {
public:
    void Begin();                               // switches its object on and shows the first step
    void Hide();                                // at once, and nobody is told
    void BlockTouches();                        // unseen, until Begin or Hide: while a list scrolls into place, say
    void Light(Object* part);                   // of the screen below; it lies above the veil until the step ends
    bool IsRunning() const { return step >= 0; }
    int CurrentStep() const { return step; }    // from 0
    bool CanTap() const;
    float GetDelayForStep(int index) const;

    Event<int> onStepShown, onTapEnabled, onStepTapped;     // its index
    Event<> onFinished;                         // after the last tap; the overlay is off by then

    // Set in the template and the scene file.
    std::vector<Ref<Object>> stepPanels;
    std::vector<StepSequence> stepSequences;    // by step; one with elements lets the tap wait for them
    std::vector<float> delayPerStep;            // of a step without elements; above 0 it replaces the next
    float delayBeforeTapToContinue = 1;
    bool delaysElements = false;                // that delay is then the least for a step with elements, too
    std::vector<float> pauseBeforeStep;         // by step: so long the screen below is seen, and can't be touched
    float stepFadeOutDuration = 0.3f;           // before such a pause
    float stepFadeInDuration = 0.2f;
    float tapToContinueScaleUpDuration = 0.25f;
    Ref<Button> tapToContinueButton;
    Ref<Object> tapToContinueScaleTarget;       // the hint

protected:
    void OnWake() override;
    void OnDisable() override { Reset(); }

private:
    Routine PlayStep();
    float PlayElements();
    void OnTapToContinueClicked();
    void Reset();

    int step = -1;
    Routine stepRoutine;
    std::vector<Ref<Canvas>> lit;
};

// The rules of an event pop in one after the other whenever their card opens; then its button wakes.
class LayerSequence : public Component {
public:
    Ref<Object> layersRoot;                     // its children are the layers;
    std::vector<Ref<Object>> tutorialSlides;    // without any, these are
    Ref<Button> buttonToEnableAtEnd;
    float firstDelay = 0.05f, interval = 0.5f, layerAnimDuration = 0.3f;    // unscaled seconds

protected:
    void OnEnable() override;

private:
    std::vector<Ref<Object>> GetLayerList() const;
};
