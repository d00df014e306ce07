#pragma once
#include "engine/scene/Component.h"

class Plate;
class ProgressBar;

namespace WeeklyObjectives {

struct WeeklyMissionConfigData;

// One mission on a day's page: locked, under way, to be claimed or claimed. From the template Weekly/Mission.
class WeeklyObjectiveProgressItem : public Component {
public:
    void Initialize(int day, int mission);
    void UpdateUI();

protected:
    friend struct TypeTableOf<WeeklyObjectiveProgressItem>;
    void OnWake() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void OnClaimClicked();
    void ShowClaim(const WeeklyMissionConfigData& mission) const;
    void HandleMissionProgressChanged(int day, int mission);
    void HandleLocalizationChange(std::string) { UpdateUI(); }
    const Sprite* GetObjectiveIconSprite(std::string_view type) const;

    int dayIndex = 0, missionIndex = 0;

    // Set in the template.
    Ref<Plate> bgImage;
    Ref<Image> objectiveIcon;
    Ref<Object> completedCheckmarkIcon, lockedOverlay;
    Ref<Label> objectiveDescriptionText, progressText, claimText;
    Ref<ProgressBar> progressFiller;
    Ref<CanvasGroup> progressBarGroup, rewardArea;
    Ref<Object> reward1Obj, reward2Obj;         // tokens, and what comes with them
    Ref<Object> claimGroup, claimReward1Obj, claimReward2Obj;
    const Sprite *loginIcon = nullptr, *winLevelIcon = nullptr, *winHardLevelIcon = nullptr,
                 *winSuperHardIcon = nullptr, *winRowIcon = nullptr, *useBoosterIcon = nullptr,
                 *earnCoinsIcon = nullptr, *spendCoinsIcon = nullptr, *makePurchaseIcon = nullptr,
                 *defaultObjectiveIcon = nullptr;
};

}
