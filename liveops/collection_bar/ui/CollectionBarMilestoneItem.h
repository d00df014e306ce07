#pragma once
#include "engine/scene/Component.h"
#include "liveops/collection_bar/CollectionBarData.h"
#include <climits>

class Tween;

namespace CollectionBar {

enum class CollectionBarRewardKind : int32_t { Coins, Lives, Booster1, Booster2, Booster3 };
enum class CollectionBarRewardSlotState : int32_t { Hidden, Locked, ReadyToClaim, Claimed };
using SlotState = CollectionBarRewardSlotState;

// A slot at the end of the bar for one kind of reward of the milestone ahead. It hides when there is none of its kind,
// and pulses when the milestone is reached.
class CollectionBarMilestoneItem : public Component {
public:
    // Animated, what it showed floats away as a ghost before the new look pops in.
    void Bind(int amount, SlotState state, bool isGrandPrize, bool animate = false);
    void Bind(const Milestone* milestone, bool isGranted);
    int GetAmountFromMilestone(const Milestone* milestone) const;
    void SetRewardKind(CollectionBarRewardKind kind) { rewardKind = kind; }
    SlotState State() const { return _state; }
    bool IsVisuallyShowing() const { return object->IsActiveSelf() && _state != SlotState::Hidden; }
    static bool TryInferKindFromName(std::string_view name, CollectionBarRewardKind& kind);

    // Set in the template. Unscaled seconds and pixels.
    CollectionBarRewardKind rewardKind = CollectionBarRewardKind::Coins;
    Ref<Image> rewardIcon;
    Ref<Label> rewardAmountText;
    Ref<Object> readyState, lockedState, grandPrizeBadge;
    const Template* ghostTemplate = nullptr;
    float lockedAlpha = 0.45f, readyPulseScale = 1.08f, readyPulseDuration = 0.55f;
    float ghostMoveUpAmount = 45, ghostDuration = 0.38f, revealScaleDuration = 0.3f;
    float rectWidth = 0;

protected:
    void OnWake() override;
    void OnDisable() override;

private:
    void ApplyState(SlotState state, int amount, bool mayPop);
    void PopIn(float delay, float seconds);
    void StartReadyPulse();
    void SpawnGhost() const;
    void KillPulse();
    void KillUpdateTween();

    SlotState _state = SlotState::Hidden;
    Ref<Tween> _pulseTween, _updateTween;
    int _lastBoundAmount = INT_MIN;
};

}
