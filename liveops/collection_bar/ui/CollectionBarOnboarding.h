#pragma once
#include "engine/scene/Component.h"

namespace CollectionBar {

class CollectionBarCanvasController;
struct CollectionBarData;

// Announces a new run. It can't be declined: both of its buttons join.
class CollectionBarStartOnboardingPopup : public Component {
public:
    void Initialize(CollectionBarCanvasController* controller);  // opens it
    void StartOnboarding();

    Ref<Label> timerText;  // set in the scene file

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void UpdateTimer();
    void OnTimerUpdate(int) { UpdateTimer(); }
    void OnDataUpdate(const CollectionBarData&) { UpdateTimer(); }

    Ref<CollectionBarCanvasController> _canvasController;
    bool _isHandling = false;
};

// Explains the event, once in a player's life, on the StepOverlay of its object. Play is blocked while it runs.
class CollectionBarOnboarding : public Component {
public:
    bool TryShow(Callback<void()> onComplete);  // false: it was seen before, and onComplete has been called
    void Initialize(Callback<void()> onComplete);
    void Dismiss();  // it counts as seen; switched off in any other way it doesn't
    bool IsActive() const { return _isActive; }
    static bool HasCompletedOnboarding();
    static void MarkOnboardingCompleted();

    // Set in the scene file.
    std::vector<Ref<Object>> litParts;  // by step; the later ones light nothing
    std::vector<Ref<Label>> tokenTexts;  // what an easy, a hard and a very hard level bring
    bool showEveryTime = false, verboseLogs = true;

protected:
    void OnWake() override;
    void OnDisable() override;

private:
    void OnStepShown(int step);
    void OnTapEnabled(int step);
    void OnStepTapped(int step);
    void OnFinished();
    void Note(const std::string& line) const;

    Callback<void()> _onComplete;
    bool _isActive = false;
};

}
