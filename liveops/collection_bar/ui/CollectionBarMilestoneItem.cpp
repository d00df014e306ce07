/*
 * Shows one kind of reward in a slot that is hidden, locked or ready to claim. Both Bind overloads
 * end in the one that takes an amount: it compares with the last binding, may leave a ghost of the
 * old look, then switches the object off or has ApplyState draw the new one. The pop and the pulse
 * both drive the object's scale, so a pop first kills whatever runs, and the pulse waits for it to
 * end.
 */
#include "liveops/collection_bar/ui/CollectionBarMilestoneItem.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "liveops/collection_bar/ui/CollectionBarParts.h"

TYPE_TABLE(CollectionBar::CollectionBarMilestoneItem, Component, FIELD(rewardKind), FIELD(rewardIcon),
    FIELD(rewardAmountText), FIELD(readyState), OPTIONAL_FIELD(lockedState), FIELD(grandPrizeBadge),
    FIELD(ghostTemplate), FIELD(lockedAlpha), FIELD(readyPulseScale), FIELD(readyPulseDuration),
    FIELD(ghostMoveUpAmount), FIELD(ghostDuration), FIELD(revealScaleDuration), FIELD(rectWidth));

namespace CollectionBar {

static EventRewardKind AsEventReward(CollectionBarRewardKind kind) {  // the same order
    return EventRewardKind(int(kind));
}

bool CollectionBarMilestoneItem::TryInferKindFromName(std::string_view name, CollectionBarRewardKind& kind) {
    using enum CollectionBarRewardKind;
    // The first word found wins, so a name with both coin and life gives Coins. Neither life nor
    // lives contains the other, so both are listed. Without a match the kind is still set, to
    // Coins.
    static constexpr std::pair<const char*, CollectionBarRewardKind> words[] = {{"coin", Coins}, {"health", Lives},
        {"life", Lives}, {"lives", Lives}, {"add_slot", Booster1}, {"addslot", Booster1}, {"extraslot", Booster1},
        {"move_block", Booster2}, {"movebox", Booster2}, {"fill_box", Booster3}, {"fillbox", Booster3},
        {"fill_a", Booster3}};
    kind = Coins;
    for (const auto& [word, itsKind] : words) {
        if (!ContainsIgnoringCase(name, word)) continue;
        kind = itsKind;
        return true;
    }
    return false;
}

void CollectionBarMilestoneItem::OnWake() { Need<RectTransform>(this).SetWidth(rectWidth); }

void CollectionBarMilestoneItem::OnDisable() {
    // A pop stopped midway could leave the slot as small as 0.001, hence the scale of 1 at the
    // end.
    KillPulse();
    KillUpdateTween();
    object->SetLocalScale(1);
}

int CollectionBarMilestoneItem::GetAmountFromMilestone(const Milestone* milestone) const {
    return milestone ? RewardOf(*milestone).Of(AsEventReward(rewardKind)) : 0;
}

void CollectionBarMilestoneItem::Bind(const Milestone* milestone, bool isGranted) {
    // The other overload hides a Claimed slot, so a granted milestone leaves it empty, as does a
    // null one with its amount of 0.
    Bind(GetAmountFromMilestone(milestone), isGranted ? SlotState::Claimed : SlotState::Locked,
        milestone && milestone->isGrandPrize);
}

void CollectionBarMilestoneItem::Bind(int amount, SlotState state, bool isGrandPrize, bool animate) {
    Switch(grandPrizeBadge, isGrandPrize && amount > 0 && state != SlotState::Hidden);
    // The exchange stands first so that the amount is stored whatever the state. 5 followed by 8
    // is a change; 8 again in the same state is not, and plays no ghost or reveal.
    const bool isUnchanged = std::exchange(_lastBoundAmount, amount) == amount && state == _state;
    const bool reveals = animate && !isUnchanged;
    // Must come before ApplyState, as the ghost copies the sprite and text still on the slot.
    if (reveals && IsVisuallyShowing()) SpawnGhost();
    if (amount <= 0 || (state != SlotState::Locked && state != SlotState::ReadyToClaim)) {
        _state = SlotState::Hidden;
        return object->SetActive(false);
    }
    ApplyState(state, amount, !reveals);
    if (reveals) PopIn(ghostDuration, revealScaleDuration);
}

void CollectionBarMilestoneItem::ApplyState(SlotState state, int amount, bool mayPop) {
    // Asked before the state and the object change; afterwards the slot would always count as
    // showing.
    const bool isNewlyShown = !IsVisuallyShowing();
    _state = state;
    object->SetActive(true);
    rewardIcon->sprite = EventRewardIcon(AsEventReward(rewardKind));
    AmountStyle digits = BarAmounts();
    digits.boosterPrefix.clear();
    rewardAmountText->SetText(AmountText(AsEventReward(rewardKind), amount, digits));
    Switch(readyState, state == SlotState::ReadyToClaim);
    Switch(lockedState, state == SlotState::Locked);
    Need<CanvasGroup>(this).alpha = state == SlotState::Locked ? lockedAlpha : 1;
    // In a reveal mayPop is false, because Bind starts its own delayed pop. While a pop runs, its
    // completion starts the pulse.
    if (mayPop && isNewlyShown) PopIn(0, 0.3f);
    else if (!_updateTween) StartReadyPulse();
}

void CollectionBarMilestoneItem::PopIn(float delay, float seconds) {
    KillPulse();
    KillUpdateTween();
    // Keeps the slot all but invisible during the delay. With the default times a reveal waits
    // 0.38 seconds for the ghost, grows for 0.3 and rests after 0.68.
    object->SetLocalScale(0.001f);
    _updateTween =
        &Tweens::Scale(object, 1, seconds).SetDelay(delay).SetEase(Ease::OutBack).SetUnscaled().OnComplete([this] {
            StartReadyPulse();
        });
}

// Or comes to rest, when there is nothing to claim.
void CollectionBarMilestoneItem::StartReadyPulse() {
    // Binding the same state again must not restart the beat.
    if (_state == SlotState::ReadyToClaim && _pulseTween) return;
    KillPulse();
    object->SetLocalScale(1);
    if (_state != SlotState::ReadyToClaim) return;
    _pulseTween = &Tweens::Scale(object, readyPulseScale, readyPulseDuration)
                       .SetEase(Ease::InOutSine)
                       .SetLoops(-1, Loop::Yoyo)
                       .SetUnscaled();
}

void CollectionBarMilestoneItem::SpawnGhost() const {
    if (!object->IsActive()) return;
    Object* ghost = Need(ghostTemplate).Create(object->Parent());
    ghost->name = "RewardIconGhost";
    Need<RectTransform>(ghost).ignoresLayout = true;
    ghost->SetLocalPosition(object->LocalPosition());
    ghost->SetLocalScale(object->LocalScale());
    Need<Image>(ghost->Find("Icon")).sprite = rewardIcon->sprite;
    Need<Label>(ghost->Find("Amount")).SetText(rewardAmountText->text);
    Sequence& leaving = Tweens::NewSequence();
    leaving.Append(Tweens::LocalMoveY(ghost, ghost->LocalPosition().y + ghostMoveUpAmount, ghostDuration));
    leaving.Join(UiMoves::Fade(ghost->Get<CanvasGroup>(), 0, ghostDuration));
    leaving.SetUnscaled().SetTarget(ghost).OnComplete([ghost] { ghost->Destroy(); });
}

void CollectionBarMilestoneItem::KillPulse() {
    if (_pulseTween) _pulseTween->Kill();
    _pulseTween = nullptr;
}

void CollectionBarMilestoneItem::KillUpdateTween() {
    if (_updateTween) _updateTween->Kill();
    _updateTween = nullptr;
}

}
