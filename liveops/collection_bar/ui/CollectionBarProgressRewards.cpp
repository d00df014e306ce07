/*
 * Builds one row for each milestone in the manager's config, gives each its state and rewards, and
 * pins a copy of the top row over the list while the real one is out of view. Initialize, language
 * changes and data updates lead to RefreshUI, which binds the rows, then the pinned copy, then
 * decides whether that copy shows. Scrolling comes after binding, since it searches the existing
 * rows for the target. Binding and scrolling share MilestoneInRow, so both agree on the list's
 * direction.
 */
#include "liveops/collection_bar/ui/CollectionBarProgressRewards.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Likeness.h"
#include "engine/ui/Plate.h"
#include "engine/ui/ScrollView.h"
#include "engine/ui/Texts.h"
#include "liveops/collection_bar/ui/CollectionBarCanvasController.h"
#include "liveops/collection_bar/ui/CollectionBarParts.h"
#include <algorithm>

TYPE_TABLE(CollectionBar::CollectionBarProgressRewardItem, Component);
TYPE_TABLE(CollectionBar::CollectionBarProgressRewards, Component, FIELD(contentParent), FIELD(scrollRect),
    FIELD(timerText), FIELD(superLayerReward), FIELD(ghostRowOverlapOffset), FIELD(rowTemplate), FIELD(coinSprite),
    FIELD(coinWideSprite), FIELD(reverseOrderHighestFirst), FIELD(claimedRowAlpha), METHOD(OnCloseClicked));

namespace CollectionBar {
namespace {

using RowState = CollectionBarProgressRewards::RowState;

// Only the cheapest milestone that isn't granted is the current one, however many are reached.
RowState StateOf(const Milestone& milestone) {
    // The granted check has to come first. GetNextMilestone can be null, as ScrollToCurrent allows
    // for, and the dereference below relies on this milestone being still ungranted.
    const CollectionBarManager* manager = CollectionBarManager::instance;
    if (manager->currentData.HasGranted(milestone.milestoneIndex)) return RowState::Claimed;
    return manager->GetNextMilestone()->milestoneIndex == milestone.milestoneIndex ? RowState::Current
                                                                                   : RowState::Locked;
}

struct Span {
    float bottom, top;
};
// The vertical extent of thing in the local coordinates of space, with y growing upwards. Two
// spans can be compared only if they were taken in the same space.
Span SpanIn(const Object* space, const Object* thing) {
    Vector3 corners[4];
    Need<RectTransform>(thing).WorldCorners(corners);
    return {space->PointToLocal(corners[0]).y, space->PointToLocal(corners[1]).y};
}

}

// ---- a row

void CollectionBarProgressRewardItem::AutoWireReferences() {
    greenPanel = FindNamed(object, "greenbt");
    rewardGiven = FindNamed(object, "Reward-Given");
    blueButton = FindNamed(object, "bluebtn");
    lockIcon = FindNamed(object, "Locked");
    rowBackground = FindNamed(object, "bg");
}

// Claimed wins over obtainable. A claimed row shows the green panel and the given mark, the
// current one the blue button without a lock, a locked one the blue button with it.
void CollectionBarProgressRewardItem::SetRewardStatus(bool isClaimed, bool isObtainable) {
    const bool isCurrent = isObtainable && !isClaimed;
    Switch(greenPanel, isClaimed);
    Switch(rewardGiven, isClaimed);
    Switch(blueButton, !isClaimed);
    Switch(lockIcon, !isClaimed && !isObtainable);
    if (blueButton) Need<Plate>(blueButton).SetStyle(isCurrent ? "number.reward" : "number.neutral");
    if (rowBackground) Need<Plate>(rowBackground).SetStyle(isCurrent ? "row.own" : "row");
}

// ---- opening and closing

void CollectionBarProgressRewards::OnWake() {
    Texts::onChanged->Add(this, &CollectionBarProgressRewards::RefreshUI);
    scrollRect->onValueChanged.Add(this, &CollectionBarProgressRewards::OnScrollChanged);
    if (CollectionBarManager* manager = CollectionBarManager::instance) {
        manager->onDataUpdate.Add(this, &CollectionBarProgressRewards::OnDataUpdate);
        manager->onTimerUpdate.Add(this, &CollectionBarProgressRewards::OnTimerUpdate);
    }
}

// Activation from elsewhere is undone at once, so the controller's permission must be in place
// before the object is switched on.
void CollectionBarProgressRewards::OnEnable() {
    const auto* controller = CollectionBarCanvasController::Find();
    if (!controller || !controller->IsProgressRewardsOpenPermitted()) object->SetActive(false);
}

void CollectionBarProgressRewards::Initialize() {
    RefreshUI();
    // A scroll left from an earlier opening is stopped, so its second pass can't act on this one.
    _scrollRoutine.Stop();
    _scrollRoutine = CoScrollToCurrent();
}

void CollectionBarProgressRewards::OnCloseClicked() {
    LeaveFadingLikeness(object, 0.18f);
    if (auto* controller = CollectionBarCanvasController::Find()) controller->OpenMainPopup();
    else object->SetActive(false);
}

// Ticks are dropped while the list is closed; RefreshUI catches up through SecondsLeft.
void CollectionBarProgressRewards::OnTimerUpdate(int seconds) {
    if (object->IsActive()) timerText->SetText(HeaderTimerText(seconds));
}

// ---- the rows

const Milestone* CollectionBarProgressRewards::MilestoneInRow(int row) const {
    // Callers check the manager first. With 40 milestones in reverse order, row 0 gives index 39
    // and row 39 gives index 0; a row past the end gives null. The pointer leads into the config's
    // vector, so it must not outlive a change of that vector.
    const std::vector<Milestone>& milestones = CollectionBarManager::instance->config.milestones;
    const int count = int(milestones.size());
    return row < count ? &milestones[size_t(reverseOrderHighestFirst ? count - 1 - row : row)] : nullptr;
}

void CollectionBarProgressRewards::RefreshUI() {
    OnTimerUpdate(SecondsLeft());
    if (!object->IsActive() || !CollectionBarManager::instance) return;
    if (!rowTemplate) LogWarning("[CollectionBarProgressRewards] No row template under Content.");
    // Starts at the first missing row: with 3 children and 5 milestones it creates rows 3 and 4.
    // Rows are not destroyed when milestones become fewer; the loop below switches the surplus
    // off, ready for reuse.
    for (int row = contentParent->ChildCount(); rowTemplate && MilestoneInRow(row); row++)
        Need(rowTemplate).Create(contentParent)->name = Format("layer_reward_{0}", row);
    for (int row = 0; row < contentParent->ChildCount(); row++) {
        const Milestone* milestone = MilestoneInRow(row);
        contentParent->Child(row)->SetActive(milestone);
        if (milestone) BindRow(contentParent->Child(row), *milestone);
    }

    if (!MilestoneInRow(0) || contentParent->ChildCount() == 0) return HideSuperLayerReward();
    _topRewardRow = contentParent->Child(0);
    // On for now, so that it can be bound and laid out; the last call here decides whether it
    // stays. The layout must precede that call, which compares measured positions.
    superLayerReward->SetActive(true);
    BindRow(superLayerReward, *MilestoneInRow(0));
    Need<RectTransform>(this).LayOut();
    UpdateSuperLayerRewardVisibility();
}

void CollectionBarProgressRewards::BindRow(Object* row, const Milestone& milestone) const {
    const RowState state = StateOf(milestone);
    Need<CollectionBarProgressRewardItem>(row).SetRewardStatus(state == RowState::Claimed, state == RowState::Current);
    for (Label* label : row->GetAllInChildren<Label>(true))
        if (label->object->name == "bage_txt") label->SetText(std::to_string(milestone.milestoneIndex));

    const std::vector<RewardItem> rewards = GetActiveRewards(milestone);
    // Counts the rewards placed so far. With a single reward the first slot takes it and the
    // second is switched off.
    size_t place = 0;
    for (const char* name : {"reward_image", "reward_image_1"}) {
        Object* slot = FindNamed(row, name);
        slot->SetActive(place < rewards.size());
        if (place >= rewards.size()) continue;
        Ref(slot->GetInChildren<Image>(true))->sprite = rewards[place].sprite;
        Need<Label>(FindNamed(slot, "rewardText")).SetText(rewards[place++].description);
    }
    Need<CanvasGroup>(FindNamed(row, "Rewards")).alpha = state == RowState::Claimed ? claimedRowAlpha : 1;
}

std::vector<CollectionBarProgressRewards::RewardItem> CollectionBarProgressRewards::GetActiveRewards(
    const Milestone& milestone) const {
    const EventReward reward = RewardOf(milestone);
    std::vector<RewardItem> items = RewardItemsOf(reward, BarAmounts());
    // The coin item is expected at the front of the list. 99 coins get the narrow sprite, 100 the
    // wide one.
    if (reward.coins > 0) items.front().sprite = reward.coins >= 100 ? coinWideSprite : coinSprite;
    return items;
}

// ---- the pinned row

void CollectionBarProgressRewards::HideSuperLayerReward() {
    // Clearing the row matters as much as hiding: otherwise the next scroll event could switch the
    // pinned row on again.
    _topRewardRow = nullptr;
    superLayerReward->SetActive(false);
}

void CollectionBarProgressRewards::UpdateSuperLayerRewardVisibility() {
    if (!_topRewardRow || !_topRewardRow->IsActive()) return superLayerReward->SetActive(false);
    const Span row = SpanIn(scrollRect->object, _topRewardRow), pinned = SpanIn(scrollRect->object, superLayerReward);
    // With the pinned row at 400 to 500 and an offset of 0, a top row at 320 to 420 overlaps and
    // the pinned one hides. With an offset of -10 a row reaching up to 405 doesn't count yet, for
    // it would have to reach 410.
    const bool overlap =
        row.top >= pinned.bottom - ghostRowOverlapOffset && row.bottom <= pinned.top + ghostRowOverlapOffset;
    superLayerReward->SetActive(!overlap);
}

// ---- scrolling

// Again once the frame's layout has settled.
Routine CollectionBarProgressRewards::CoScrollToCurrent() {
    ScrollToCurrent();
    co_await NextFrame();
    ScrollToCurrent();
}

void CollectionBarProgressRewards::ScrollToCurrent() {
    const CollectionBarManager* manager = CollectionBarManager::instance;
    if (!manager || manager->config.milestones.empty()) return;
    Need<RectTransform>(this).LayOut();
    // Once everything is granted, the last milestone is the target. Rows are matched by address,
    // so this relies on GetNextMilestone pointing into the same vector that MilestoneInRow reads.
    const Milestone* target =
        manager->GetNextMilestone() ? manager->GetNextMilestone() : &manager->config.milestones.back();
    for (int row = 0; row < contentParent->ChildCount(); row++)
        if (MilestoneInRow(row) == target) ScrollVerticalToRow(contentParent->Child(row));
    UpdateSuperLayerRewardVisibility();
}

// The row comes to stand a little below the pinned one, as far as the list goes.
void CollectionBarProgressRewards::ScrollVerticalToRow(const Object* row) {
    const float view = Need<RectTransform>(scrollRect).Size().y;
    const float range = Need<RectTransform>(contentParent).Size().y - view;
    // For a view of 1000, content of 4000, a row starting 1700 below the top and a pinned row 120
    // high, the offset is 1700 - 80 - 120 = 1500. Over a range of 3000 that gives position 0.5,
    // where 1 is the top.
    const float rowStart = SpanIn(contentParent, contentParent).top - SpanIn(contentParent, row).top;
    const float offset = rowStart - 0.08f * view - Need<RectTransform>(superLayerReward).Size().y;
    // Content that fits the view stays at the top, which also avoids dividing by zero.
    scrollRect->SetVerticalPosition(range <= 0.01f ? 1 : 1 - std::clamp(offset / range, 0.0f, 1.0f));
    scrollRect->StopMovement();
}

}
