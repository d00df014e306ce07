#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

class Button;
class InputField;
class Label;
class RectTransform;

// Buttons over the game that jump to a level, win it or lose it. One for the run, from the scene "Developer" on.
// Going down changes this run only: the stored level never falls.
class TestCanvas : public Component {
public:
    static PerRun<Ref<TestCanvas>> Instance;

    void UpdateLevelBoxes();
    void OpenLevelSelectPanel();                // opens the debugger, which has taken that panel's place
    void ToggleLevelSelectPanel();
    void CloseLevelSelectPanel();
    void OnLevelSelectButtonClicked();
    void OnLevelSelectRefillButtonClicked();
    void OnWinButtonClicked();
    void OnLoseButtonClicked();
    void OnNextLevelButtonClicked();
    void OnPreviousLevelButtonClicked();

    // Set in the scene file. The panel and the last four are also found by name; what lies in the panel is not,
    // for it is hidden by then.
    Ref<RectTransform> levelSelectPanel;
    Ref<InputField> levelInputField;
    Ref<Button> levelSelectButton, levelSelectRefillButton, levelSelectCloseButton;
    Ref<Button> winButton, loseButton, nextLevelButton, previousLevelButton;
    Ref<Label> fpsText;                         // not used
    bool isLevelSelectPanelOpen = false;

protected:
    void OnWake() override;
    void OnStart() override { ConstructLevelSelectPanel(); }

private:
    void ConstructLevelSelectPanel();
    void Connect(Ref<Button>& button, const char* childName, void (TestCanvas::*onClick)());
    void StepLevel(int step, const char* logLine);
    void GoToLevel(int level, int nonLoopLevel, const char* logLine);
};
