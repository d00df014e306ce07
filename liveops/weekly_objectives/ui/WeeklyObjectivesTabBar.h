#pragma once
#include "engine/async/Routine.h"
#include "engine/base/DateTime.h"
#include "engine/base/Event.h"
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

class Plate;

namespace WeeklyObjectives {

struct WeeklyObjectivesData;
class WeeklyObjectivesProgressBar;

// One day's tab, from the template Weekly/Tab. The tab bar dresses it.
class WeeklyObjectivesTabButton : public Component {
public:
    Ref<Plate> restPlate, bgRect;               // the second covers the first while the tab is selected
    Ref<Label> dayText, numberText;
    Ref<Image> lockIcon;
    Ref<Object> exclamationObject;
    bool isLocked = true;

protected:
    friend struct TypeTableOf<WeeklyObjectivesTabButton>;
    void OnClicked();
};

// One day's missions.
class WeeklyObjectivesPage : public Component {
public:
    void InitializePage(const Template* progressItemPrefab);
    int dayIndex = 1;
};

// The screen of the weekly missions: countdown, chests, tokens, and a tab and a page for each day.
class WeeklyObjectivesTabBar : public Component {
public:
    void SelectTab(int index, bool animate);    // a tap on a week that has ended starts the next
    void RefreshLockStates();
    void ForceRefresh();
    void RefreshProgressBar();
    // The counter waits for the tokens. Nobody is called when the screen closes meanwhile.
    void AnimateTokensEarned(const Object* source, int earnedAmount, Callback<void()> onCompleteCallback = nullptr);
    bool HasUnclaimedMissionReward(int dayIndex) const;

    Event<int> OnPageSelected;

protected:
    friend struct TypeTableOf<WeeklyObjectivesTabBar>;
    void OnWake() override;
    void OnEnable() override;
    void OnStart() override;
    void OnDisable() override;

private:
    void AutoFindReferences();
    void InitializePages();
    void RefreshActivePageItems();
    bool TryStartNextWeek();
    void StyleTab(WeeklyObjectivesTabButton* tab, bool isSelected, bool animate) const;
    Routine CountDown();
    void UpdateTimerText();
    void OnTokensLanded();
    void OnDataUpdate(const WeeklyObjectivesData& data);
    void OnTimeChanged();
    void OnLanguageChanged(std::string code);
    void OnCloseClicked();

    std::vector<Ref<WeeklyObjectivesTabButton>> tabs;
    std::vector<Ref<Object>> pages;
    int activeIndex = -1, currentDayIndex = 0;
    bool hasEnded = false;  // the week, when it was last shown
    int flightsUnderWay = 0;
    DateTime weekOfPages;

    // Set in the scene file.
    const Template* progressItemPrefab = nullptr;
    Ref<Object> pageList;
    Ref<Button> closeButton;
    Ref<Label> eventTimerText, totalTokensText;
    Ref<WeeklyObjectivesProgressBar> progressBar;
    float animationDuration = 0.25f;
    Ease animationEase = Ease::OutQuad;
    Vector2 selectedRootSize{0}, unselectedRootSize{0};
    Vector2 selectedNumberPos{0}, unselectedNumberPos{0}, unlockedCenteredNumberPos{0};  // the second beside a lock
    Color selectedColor, unselectedColor, selectedNumberColor, unselectedNumberColor;
};

}
