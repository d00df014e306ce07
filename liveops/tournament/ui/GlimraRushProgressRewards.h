#pragma once
#include "liveops/tournament/GlimraRushManager.h"

class ProgressBar;

namespace GlimraRush {

// The milestone that the player is on, in the leaderboard's popup: its number, its bar, its rewards.
class GlimraRushMilestoneRow : public Component {
public:
    void SetData(const MilestoneData& milestone, const GlimraRushData& data);
    void ShowProgress(float tokens, int required);
    Tween& FlyRewardsOff();

    Ref<ProgressBar> progressBar;
    Ref<Label> progressText, personalRewardsTitleText;
    Ref<Object> rewards;

private:
    void ResetRewardState();

    std::optional<Vector3> rewardsHome;
    int shownMilestone = 0;
};

// All milestones, the last on top: claimed, reached, the present one, locked.
class GlimraRushProgressRewards : public Component {
public:
    void Initialize();
    void RefreshUI();
    void OnCloseClicked();  // back to the leaderboard
    static std::vector<EventRewardItem> GetActiveRewards(const MilestoneData& milestone);
    static std::string GetRewardDescription(const MilestoneData& milestone);  // of its first reward, as is the next
    static const Sprite* GetRewardSprite(const MilestoneData& milestone);

    Ref<ScrollView> scrollView;
    Ref<Object> contentParent;  // of the slots, made from Rush/MilestoneSlot as they are needed

protected:
    void OnWake() override;

private:
    void OnDataUpdate(const GlimraRushData&) { RefreshUI(); }
};

// Keeps the amount on a reward's tile in proportion to the tile.
class GlimraRushRewardItemScaler : public Component {
public:
    Ref<Label> infoText;
    float verticalPositionRatio = 0.2f, fontScaleRatio = 0.18f, minFontSize = 12, maxFontSize = 48;

protected:
    void OnLateFrame() override;

private:
    Vector2 knownSize{-1};
};

}
