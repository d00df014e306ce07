#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"
#include "liveops/collection_bar/CollectionBarData.h"

namespace CollectionBar {

// How a row of the list looks in each state. It finds its parts by name, and a row may lack any of them.
class CollectionBarProgressRewardItem : public Component {
public:
    void SetRewardStatus(bool isClaimed, bool isObtainable);
    void ApplyClaimedState() { SetRewardStatus(true, false); }
    void ApplyObtainableState() { SetRewardStatus(false, true); }
    void ApplyLockedState() { SetRewardStatus(false, false); }

protected:
    void OnWake() override { AutoWireReferences(); }

private:
    void AutoWireReferences();

    Ref<Object> greenPanel, rewardGiven, blueButton, lockIcon, rowBackground;
};

// The list of all milestones, the last one on top and always in view. It only shows; only the controller opens it.
class CollectionBarProgressRewards : public Component {
public:
    enum class RowState : int32_t { Locked, Current, Claimed };
    using RewardItem = EventRewardItem;

    void Initialize();
    void RefreshUI();
    void ScrollToCurrent();
    void ScrollToTop() { ScrollToCurrent(); }
    void UpdateSuperLayerRewardVisibility();
    void HideSuperLayerReward();
    void ClearSuperLayerReward() { HideSuperLayerReward(); }
    void OnCloseClicked();
    std::vector<RewardItem> GetActiveRewards(const Milestone& milestone) const;

    // Set in the scene file.
    Ref<Object> contentParent;  // its children are the rows
    Ref<ScrollView> scrollRect;
    Ref<Label> timerText;
    Ref<Object> superLayerReward;  // stands in for the top row while that is scrolled away
    float ghostRowOverlapOffset = 0;  // pixels; below 0 the two must overlap by that much
    const Template* rowTemplate = nullptr;
    const Sprite* coinSprite = nullptr;
    const Sprite* coinWideSprite = nullptr;  // from 100 coins on
    bool reverseOrderHighestFirst = true;
    float claimedRowAlpha = 0.5f;

protected:
    void OnWake() override;
    void OnEnable() override;

private:
    const Milestone* MilestoneInRow(int row) const;
    void BindRow(Object* row, const Milestone& milestone) const;
    void ScrollVerticalToRow(const Object* row);
    Routine CoScrollToCurrent();
    void OnDataUpdate(const CollectionBarData&) { RefreshUI(); }
    void OnTimerUpdate(int seconds);
    void OnScrollChanged(Vector2) { UpdateSuperLayerRewardVisibility(); }

    Ref<Object> _topRewardRow;
    Routine _scrollRoutine;
};

}
