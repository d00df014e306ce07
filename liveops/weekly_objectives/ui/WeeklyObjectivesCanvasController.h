#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"
#include "liveops/foundation/IMainMenuFeature.h"

namespace WeeklyObjectives {

enum class OpenedBy : int32_t;
struct WeeklyMilestoneConfigData;
class WeeklyObjectivesRewardPopup;
class WeeklyObjectivesTabBar;

// Owns the popups of the weekly missions in the main menu. None of them opens by itself.
class WeeklyObjectivesCanvasController : public Component, public IMainMenuFeature {
public:
    static WeeklyObjectivesCanvasController* Find();                    // the menu's, or none
    static WeeklyObjectivesCanvasController* Of(const Object* part);    // the one above it, else the menu's

    void Open();
    void Open(OpenedBy trigger);                // the rules for a newcomer, else the missions
    void OpenTutorialPopup();
    void CloseTutorialPopup();                  // joins the week
    void OpenMainPopup(OpenedBy trigger);
    void OpenRewardPopup(const WeeklyMilestoneConfigData& milestone);
    void OpenRewardPopupCombined(
        int coins, int lives, int addSlot, int moveBox, int fillBox, Callback<void()> onConfirm);
    void Close();
    void CloseAllPopups();
    void RefreshAllUI();
    void CheckWeeklyMissions();                 // starts a week that is due

    MenuFeature Feature() const override { return MenuFeature::WeeklyObjectives; }
    bool IsShowingOnMainMenu() const override;
    void CheckOnMainMenu() override { CheckWeeklyMissions(); }

    Ref<WeeklyObjectivesTabBar> weeklyPopup;
    Ref<Object> infoPopup;
    Ref<WeeklyObjectivesRewardPopup> rewardPopup;

protected:
    void OnWake() override;

private:
    void OnSceneLoaded(Scene* scene);
    Routine CheckNextFrame();
};

// The rules on the first visit. The LayerSequence beside it brings them in and then wakes the button.
class WeeklyObjectivesInfoPopup : public Component {
public:
    void OnCloseClicked();
};

// The rules step by step, beside the StepOverlay that shows them; in the end the player has joined.
// The first visit shows the info popup instead: a layout that wants this one calls Initialize.
class WeeklyObjectivesOnboarding : public Component {
public:
    void Initialize(WeeklyObjectivesCanvasController* controller);
    void Dismiss();

protected:
    void OnWake() override;

private:
    Ref<WeeklyObjectivesCanvasController> canvasController;
};

}
