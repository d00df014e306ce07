#pragma once
#include "engine/scene/Component.h"

class LocalizedText;
class Particles;
class ProgressBar;

// The plate that shows the win streak: its rockets, and a dot for each step. From the template Events/StreakPlate; it
// stands on the main menu, on the streak's own card and on those after a loss. Whoever shows it calls Begin.
class CoreStreakMainMenu : public Component {
public:
    void Begin();                               // coming from a level, it plays what that has changed
    void Refresh();                             // as it is now, at once
    void SetStreakDots();
    void SetupProgress(int progress) { Show(progress, 0); }
    void AnimateProgress(float delay);

    // Set in the template.
    Ref<Object> lockedObj, lock, unlockedObj;
    Ref<Object> onFireObj, onFireScaleLoop, lowerTextObj;
    Ref<Object> rocketArea, noRocketArea, dotParent;
    Ref<Label> rocketCountText;
    Ref<ProgressBar> progressFiller;
    Ref<Particles> mainParticle;
    Ref<LocalizedText> levelText;
    const Template* normalDot = nullptr;        // of a step
    const Template* rocketDot = nullptr;        // of one that brings a rocket
    Ref<Object> playBtnObj;                     // the flame on the menu's Play button

protected:
    void OnLateFrame() override;

private:
    bool ShowLock();
    void SpringOpen();
    void Show(int progress, float seconds);

    std::vector<Ref<Object>> marks;             // of the dots, seen when their step is reached
    Ref<Tween> opening;                         // the lock springs off
    Ref<Tween> change;                          // that AnimateProgress plays
};

// What the win streak is about, after a tap on its plate.
class CoreStreakInfoPopup : public Component {
public:
    void OpenPopup();
    void ClosePopup();

    Ref<CoreStreakMainMenu> plate;
};
