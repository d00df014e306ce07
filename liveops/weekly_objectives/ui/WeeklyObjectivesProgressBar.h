#pragma once
#include "engine/scene/Component.h"
#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"

class ProgressBar;

namespace WeeklyObjectives {

// One chest above the token bar, from the template Weekly/Chest. A tap claims it, or tells what is in it.
class WeeklyObjectivesMilestoneItem : public Component {
public:
    void Setup(const WeeklyMilestoneConfigData& milestone, int tokens, bool isNextTarget);
    void CloseTooltip();

protected:
    friend struct TypeTableOf<WeeklyObjectivesMilestoneItem>;
    void OnWake() override;
    void OnDisable() override;

private:
    bool IsReached() const { return currentPoints >= milestoneConfig.tokensRequired; }
    bool IsClaimed() const;
    bool IsClaimable() const;
    void SetupTooltipRewards();
    void OpenTooltip();
    void OnClicked();
    void OnClaimClicked();

    WeeklyMilestoneConfigData milestoneConfig;
    int currentPoints = 0;
    bool isTooltipOpen = false;

    // Set in the template.
    Ref<Image> chestImage;
    Ref<Object> completedCheckmarkIcon, grandPrize, claimGroup, missingTokens;
    Ref<Object> infoGroup, rewardInfoGroup, pointInfoObj;  // the tooltip: its rewards, and the bubble with its words
    Ref<Label> pointText, infoBottomText;
};

// The week's tokens on their way from chest to chest.
class WeeklyObjectivesProgressBar : public Component {
public:
    void InitializeProgressBar(const WeeklyObjectivesConfig& config, int currentTokens);
    static float CalculatePiecewiseProgress(const WeeklyObjectivesConfig& config, int currentTokens);
    void CloseAllTooltips();

    Ref<ProgressBar> progressFill;
    std::vector<Ref<WeeklyObjectivesMilestoneItem>> milestoneItems;

protected:
    void OnDisable() override { isShown = false; }

private:
    WeeklyObjectivesMilestoneItem* ChestAt(size_t place, size_t count);

    bool isShown = false;  // from then on the bar moves to a new value
};

}
