#pragma once
#include "app/services/analytics/PuzzleAnalytics.h"
#include "liveops/foundation/IMainMenuFeature.h"

class DailyBonusButton;
class DailyBonusMainPanel;
class Particles;
class Plate;

enum class RewardTypes : int32_t { Life, InfiniteLife, Coin, Booster1, Booster2, Booster3 };

// One of the closed boxes of the daily bonus; the picked one pays. From the template Menu/BonusBox.
class DailyBonusRewardCell : public Component {
public:
    bool SetReward(DailyBonusMainPanel* panel, const std::string& code);    // false: the code names no reward
    void OnClick();
    void Reveal();
    void Darken();
    void DisableInteraction();

    RewardTypes rewardType = RewardTypes::InfiniteLife;
    int rewardAmount = 0;

    // Set in the template.
    Ref<Image> tub, lid, selectedReward;
    Ref<Label> rewardText;
    Ref<Plate> darkenImg;
    Ref<Object> frame;                          // round the picked one
    Ref<Particles> particles;

private:
    void Grant() const;

    Ref<DailyBonusMainPanel> mainPanel;
};

// The grid of the daily bonus on the main menu, and the card that shows what was won.
class DailyBonusMainPanel : public Component, public IMainMenuFeature {
public:
    void Open(PuzzleAnalytics::ImpressionTrigger trigger);
    void Close();
    void SetSegments();
    void OnRewardChosen(DailyBonusRewardCell* cell, RewardTypes rewardType, const std::string& amountText, int amount);
    bool IsOpen() const { return object->IsActive(); }
    bool IsGlimraRaceUiOpenOrFading() const { return IsOpen(); }
    bool HasPendingAutomaticPresentation() const;

    MenuFeature Feature() const override { return MenuFeature::DailyBonus; }
    bool IsShowingOnMainMenu() const override { return IsOpen() || IsRewardFlying(); }
    bool IsSeenOnMainMenu() const override;
    bool WantsToOpenOnMainMenu() const override { return HasPendingAutomaticPresentation(); }

    // Set in the scene file.
    Ref<CanvasGroup> group, rewardGroup;
    Ref<Object> segmentParent;
    Ref<Image> rewardIcon;
    Ref<Label> rewardText;
    Ref<Particles> particles;
    Ref<DailyBonusButton> balloonBtn;

protected:
    void OnFrame() override;

private:
    void Appear(float delay);
    void PopUp(Object* card, float delay);
    void FlyReward();
    bool IsRewardFlying() const;

    std::vector<Ref<DailyBonusRewardCell>> cells;
    RewardTypes lastReward = RewardTypes::InfiniteLife;
    int lastRewardAmount = 0;
    double flightEndsAt = 0;
    bool isAwaited = false;  // open, but not to be seen yet
};
