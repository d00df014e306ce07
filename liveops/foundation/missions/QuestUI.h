#pragma once
#include "engine/async/Routine.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/foundation/IMainMenuFeature.h"

class LocalizedText;
class ProgressBar;
class QuestRewardUI;
struct Quest;
struct QuestData;

// One mission on the card: it counts, can be claimed, or has been. From the template Menu/MissionRow.
class QuestItemUI : public Component {
public:
    void Initialize(const Quest& mission, const Quest& playerMission);
    void ClaimOnClick();

    int index = 0;

    // Set in the template.
    Ref<LocalizedText> titleText;
    Ref<ProgressBar> Slider;
    Ref<Label> persantageText, rewardText, rewardText2;         // the last one is on the button
    Ref<Object> mainObject, claimObject, checkObject;

private:
    int rewardCoin = 0;
};

// The card of the daily missions on the main menu; it pays for them. Below them a bar counts the claimed ones, and
// after the last of these the wins in a row.
class QuestUI : public Component, public IMainMenuFeature {
public:
    static PerRun<Ref<QuestUI>> instance;  // once it has been opened

    void Show();
    void CloseOnClick();
    void InitializeTexts();
    void UpdateTimerText(bool byTimer);  // false: the bar, too
    void UpdateQuest();  // a new day
    void ShowAfterClaim();
    void ClaimStreak();  // the gift was pressed
    void ShakeReward();
    static bool PayForDay(const QuestData& day);  // what nobody claimed of one that is over; false: not yet

    MenuFeature Feature() const override { return MenuFeature::Missions; }
    bool IsShowingOnMainMenu() const override;
    bool WantsToOpenOnMainMenu() const override;
    void CheckOnMainMenu() override;

    // Set in the scene file.
    Ref<QuestRewardUI> rewardUI;
    Ref<Label> timerText, textClaimed, textStreak;
    Ref<Object> rows;
    Ref<ProgressBar> sliderClaimed, sliderStreak;  // each in a parent of its own, with its title
    Ref<LocalizedText> textDescStreak, textNext;  // of the second bar; below the first, on what comes after it
    Ref<Object> rewardIcon, lockIcon, bonusHand;
    Ref<Object> steakRewardNotification;  // the balloon that tells what the gift holds

protected:
    void OnWake() override { instance = this; }
    void OnEnable() override;
    void OnDisable() override;

private:
    Routine OnClaimLastOne();
    void ScrollToClaim();
    void ShowBars();
    void ShowHand(bool isShown);
    void ShowPreview();
    void Shake(float seconds, float delay);

    std::vector<Ref<QuestItemUI>> questItemUIs;
    Routine afterClaim;
};

// The bonus for the wins in a row, on a card that takes the place of the missions'.
class QuestRewardUI : public Component {
public:
    void ClaimStreak();
    void CloseOnClick();  // back to the missions

    Ref<QuestUI> panel;
    Ref<Object> things;

protected:
    void OnEnable() override;
};
