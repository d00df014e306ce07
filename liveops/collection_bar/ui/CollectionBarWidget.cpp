// Showing and hiding, the numbers, the slots, the tap.
#include "liveops/collection_bar/ui/CollectionBarWidget.h"
#include "app/menu/MainMenu.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Layouts.h"
#include "engine/ui/ProgressBar.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "liveops/collection_bar/ui/CollectionBarCanvasController.h"
#include "liveops/collection_bar/ui/CollectionBarParts.h"
#include "liveops/collection_bar/ui/CollectionTokenGainFlyAnimation.h"
#include <algorithm>

TYPE_TABLE(CollectionBar::CollectionBarWidget, Component, FIELD(progressFill), FIELD(progressText), FIELD(timerText),
    FIELD(milestoneItemRoot), FIELD(widgetButton), FIELD(visibilityRoot), FIELD(controlVisibilityByRemote),
    FIELD(openCanvasOnClick), FIELD(hideAnimDuration), FIELD(clickPunchStrength), FIELD(clickPunchDuration),
    FIELD(landFillDuration), FIELD(flyFillMinDuration), FIELD(flyFillMaxDuration), FIELD(flyFillEase),
    FIELD(flySegmentIconHold));
// In no scene: nothing opens such a panel.
TYPE_TABLE(CollectionBar::CollectionBarPopup, Component, FIELD(progressBar), METHOD(Open), METHOD(Close));

namespace CollectionBar {

using Manager = CollectionBarManager;

// Holds every bar that has woken, also disabled ones. A bar that is gone reads as null here until
// Instances drops it.
static PerRun<std::vector<Ref<CollectionBarWidget>>> registry;

// ---- all bars

std::vector<CollectionBarWidget*> CollectionBarWidget::Instances() {
    std::erase_if(*registry, [](const CollectionBarWidget* bar) { return !bar; });
    // The caller gets a copy, so a bar that wakes during a loop over it can add itself to the
    // registry without upsetting the loop.
    return {registry->begin(), registry->end()};
}

bool CollectionBarWidget::IsAnyMilestoneSequenceRunning() {
    // Looks at the registry as it stands and skips null entries itself, since it removes none.
    return std::ranges::any_of(
        *registry, [](const CollectionBarWidget* bar) { return bar && bar->_milestoneSequenceRunning; });
}

bool CollectionBarWidget::IsAnyFillAnimationPlaying() {
    return std::ranges::any_of(
        Instances(), [](auto* bar) { return bar->controlVisibilityByRemote && bar->IsFillAnimationPlaying(); });
}

void CollectionBarWidget::RefreshAll() {
    // While a claim runs on one bar, all of them renew only their timers, so no bar jumps ahead of
    // the one that is being settled.
    for (CollectionBarWidget* bar : Instances())
        if (IsAnyMilestoneSequenceRunning()) bar->RefreshTimer();
        else bar->Refresh();
}

void CollectionBarWidget::ForceVisibleForSeasonFlow() {
    // Before the season's start popup was seen the usual refresh decides, and it hides the primary
    // bar. Afterwards the bar is shown without asking whether the event is active.
    if (!Manager::instance || !Manager::instance->HasSeenSeasonStartPopupForCurrentSeason()) return RefreshAll();
    for (CollectionBarWidget* bar : Instances()) {
        if (!bar->controlVisibilityByRemote) continue;
        bar->ShowImmediate();
        bar->ShowContent();
    }
}

// ---- life

void CollectionBarWidget::OnWake() {
    ResolveRewardSlots();
    widgetButton->onClick.Add(this, &CollectionBarWidget::OnClicked);
    registry->push_back(this);
    // RefreshAll serves all bars at once, so it may be registered only once. Removing it first
    // means that three waking bars still cause one round of refreshing, not three.
    CollectionBarScreens::onRefreshWidgets->Remove(&RefreshAll);
    CollectionBarScreens::onRefreshWidgets->Add(&RefreshAll);
    Texts::onChanged->Add(this, &CollectionBarWidget::Refresh);
    if (Manager::instance) Manager::instance->onTimerUpdate.Add(this, &CollectionBarWidget::OnTimerUpdate);
}

void CollectionBarWidget::ResolveRewardSlots() {
    for (auto* slot : milestoneItemRoot->GetAllInChildren<CollectionBarMilestoneItem>(true)) {
        CollectionBarRewardKind kind;
        // A slot whose name tells nothing keeps the kind it has, and is listed all the same.
        if (CollectionBarMilestoneItem::TryInferKindFromName(slot->object->name, kind)) slot->SetRewardKind(kind);
        rewardSlots.push_back(slot);
    }
}

void CollectionBarWidget::OnEnable() {
    if (!CollectionTokenGainFlyAnimation::IsAnyHandling())
        _flySessionActive = false;  // one that was cut off must not freeze the bar
}

void CollectionBarWidget::OnDisable() {
    // What would go on changing the bar over several frames ends here, and ResetLook then undoes a
    // half-played hide or punch, so the bar comes back at full size and opacity.
    for (const Routine& routine : {_fillWalk, _pendingFly, _afterFly}) routine.Stop();
    KillFillTweens();
    ResetLook();
}

// ---- showing and hiding

void CollectionBarWidget::Refresh() {
    const Manager* manager = Manager::instance;
    if (!manager) return;
    if (controlVisibilityByRemote) {
        // The primary bar needs both a running event and a start popup already seen. A secondary
        // one skips this test and shows its numbers regardless.
        if (!manager->IsEventActive() || !manager->HasSeenSeasonStartPopupForCurrentSeason()) return Hide();
        ShowImmediate();
    }
    ShowContent();
}

// The order matters: RefreshProgress sets _displayedTokenCount, and RefreshMilestones derives the
// slots' state from it. The other way round the slots would follow the count shown before.
void CollectionBarWidget::ShowContent() {
    RefreshProgress();
    RefreshTimer();
    RefreshMilestones();
    SchedulePendingTokenGainFlyAnimation();
}

void CollectionBarWidget::ShowImmediate() {
    // Only a hide under way is undone. A punch from a tap may play on through a refresh.
    if (_hideTween) ResetLook();
    _hasBeenShown = true;
    visibilityRoot->SetActive(true);
}

void CollectionBarWidget::Hide() {
    // Refreshes can come again and again while the event is off, and must not start the hide anew.
    if (!visibilityRoot->IsActiveSelf() || _hideTween) return;
    // A bar that was never shown has nothing to fade from, so it is switched off at once.
    if (!_hasBeenShown) return visibilityRoot->SetActive(false);
    ResetLook();
    // No taps while it shrinks. ResetLook makes the button usable again when the bar is next
    // shown.
    widgetButton->interactable = false;
    Sequence& hiding = Tweens::NewSequence();
    hiding.Append(Tweens::Scale(object, 0, hideAnimDuration).SetEase(Ease::InBack));
    hiding.Join(UiMoves::Fade(Get<CanvasGroup>(), 0, hideAnimDuration).SetEase(Ease::InQuad));
    // A set _hideTween means that the bar is hiding: ShowImmediate and OnClicked go by it. It is
    // cleared before the root is switched off, so that if this disables the bar, ResetLook finds
    // no hide left to kill.
    _hideTween = &hiding.SetUnscaled().SetTarget(this).OnComplete([this] {
        _hideTween = nullptr;
        visibilityRoot->SetActive(false);
    });
}

void CollectionBarWidget::ResetLook() {
    // Both fields are emptied before their tweens are killed, so nothing can find a dead tween in
    // them.
    for (Tween* tween : {std::exchange(_hideTween, nullptr).Get(), std::exchange(_clickScaleTween, nullptr).Get()})
        if (tween) tween->Kill();
    // A killed tween leaves its values wherever it was, so scale and alpha are put back by hand.
    object->SetLocalScale(1);
    if (auto* group = Get<CanvasGroup>()) group->alpha = 1;
    if (widgetButton) widgetButton->interactable = true;
}

// ---- the numbers

void CollectionBarWidget::RefreshTimer() { timerText->SetText(TimerText(SecondsLeft())); }

void CollectionBarWidget::OnTimerUpdate(int seconds) {
    // The subscription made on waking outlasts a disable, hence the test.
    if (!IsActiveAndEnabled()) return;
    timerText->SetText(TimerText(seconds));
    // When the time is up the primary bar refreshes, which hides it if the event has ended. During
    // a claim this is left to the RefreshAll at the end of the sequence.
    if (seconds < 1 && controlVisibilityByRemote && !_milestoneSequenceRunning) Refresh();
}

// With 12 tokens saved and 5 of them pending the bar shows 7, and the flight brings the rest.
// During a claim nothing is subtracted. The result never falls below 0, even if more is pending
// than saved.
int CollectionBarWidget::TokensBeforeTheFlight() const {
    const int toCome = _milestoneSequenceRunning ? 0 : *Manager::PendingTokenGainToShow;
    return std::max(Manager::instance->currentData.tokens - toCome, 0);
}

void CollectionBarWidget::RefreshProgress() {
    // A claim, a flight's session or a walk owns the view, and a refresh in between would make the
    // bar jump.
    if (Manager::instance && !IsViewHeld()) SetFillForTokenCount(TokensBeforeTheFlight(), false, 0);
}

void CollectionBarWidget::SetFillForTokenCount(int tokenCount, bool animate, float duration) {
    // The count is the goal and is set at once, even if the fill takes time to get there. What is
    // seen on the way is in _shownProgress.
    _displayedTokenCount = std::max(tokenCount, 0);
    AnimateFillTo(Manager::GetSegmentProgressForTokens(_displayedTokenCount), animate ? duration : 0);
}

void CollectionBarWidget::SetProgress(int current, int max) {
    // A max of 0 or less divides by 1.
    ApplyProgressVisual({current, max, float(current) / float(std::max(max, 1))});
}

void CollectionBarWidget::ApplyProgressVisual(Segment view) {
    view.target = std::max(view.target, 1);
    // The target is raised to 1 first, since the clamp needs an upper bound not below 0. So 7 of 5
    // reads 5/5, and 0 of 0 reads 0/1.
    view.current = std::clamp(view.current, 0, view.target);
    progressFill->Set(view.fill01);
    progressText->SetText(Format("{0}/{1}", view.current, view.target));
    _shownProgress = view;
}

// ---- the slots

static SlotState StateOf(Segment segment) {
    // The limit lies just below 1 so that rounding in the fraction can't keep a full segment
    // locked.
    return segment.fill01 >= 0.999f ? SlotState::ReadyToClaim : SlotState::Locked;
}

bool CollectionBarWidget::IsBoundTo(const Milestone* milestone, SlotState state) const {
    return milestone->milestoneIndex == _lastBoundMilestoneIndex && state == _lastBoundState;
}

void CollectionBarWidget::RefreshMilestones() {
    // Neither the missing manager nor the missing milestone waits for a held view: only the
    // ordinary case below does.
    if (!Manager::instance) return BindRewardSlotsToMilestone(nullptr, SlotState::Hidden, false);
    const Milestone* next = Manager::instance->GetNextMilestone();
    if (!next) return BindRewardSlotsToMilestone(nullptr, SlotState::Claimed, false);
    if (IsViewHeld()) return;
    // Below 0 means that nothing was shown yet. Otherwise the slots follow the count on the bar,
    // not the saved one.
    const int count = _displayedTokenCount < 0 ? TokensBeforeTheFlight() : _displayedTokenCount;
    const SlotState state = StateOf(Manager::GetSegmentProgressForTokens(count));
    // Binds even if milestone and state are the same, so changed amounts arrive, but animates only
    // a real change.
    BindRewardSlotsToMilestone(next, state, !IsBoundTo(next, state));
}

void CollectionBarWidget::TryBindRewardForDisplayTokens(int tokenCount, bool animate) {
    // Goes by the count given, not by what was claimed, so the reward can change along with a bar
    // that is still filling.
    const Milestone* target = Manager::instance ? Manager::instance->GetDisplayTargetMilestone(tokenCount) : nullptr;
    const SlotState state = StateOf(Manager::GetSegmentProgressForMilestone(tokenCount, target));
    if (target && !IsBoundTo(target, state)) BindRewardSlotsToMilestone(target, state, animate);
}

// Two rewards stand one below the other, more of them in two columns, and so much smaller that they fit.
void CollectionBarWidget::BindRewardSlotsToMilestone(const Milestone* milestone, SlotState state, bool animate) {
    // Without a milestone -1 and Hidden are remembered, whatever state was asked for. The next
    // real milestone then counts as a change and is animated.
    _lastBoundMilestoneIndex = milestone ? milestone->milestoneIndex : -1;
    _lastBoundState = milestone ? state : SlotState::Hidden;
    int shown = 0;
    for (CollectionBarMilestoneItem* slot : rewardSlots) {
        slot->Bind(slot->GetAmountFromMilestone(milestone), state, milestone && milestone->isGrandPrize, animate);
        // Counted after Bind, which has just given the slot its amount and state.
        shown += slot->IsVisuallyShowing();
    }
    // One slot gives 1 column, 1 row and scale 1. Two give 1 column and 2 rows, so 1.4 / 2 = 0.7.
    // Three give 2 columns and (3 + 1) / 2 = 2 rows, where the columns decide: 0.5. With none,
    // rows is held at 1 to keep the division valid.
    const int columns = shown > 2 ? 2 : 1, rows = std::max((shown + columns - 1) / columns, 1);
    Need<GridLayout>(milestoneItemRoot).columns = columns;
    milestoneItemRoot->SetLocalScale(std::min({1.0f, 1 / float(columns), 1.4f / float(rows)}));
    // Only when no milestone is left. A missing manager also passes no milestone, but as Hidden,
    // and shows no such mark.
    Switch(object->Find("Done"), !milestone && state == SlotState::Claimed);
}

// ---- the tap

void CollectionBarWidget::OnClicked() {
    if (!openCanvasOnClick || _hideTween) return;
    // Ends a punch still playing and restores the scale, so quick taps don't start from a
    // distorted size.
    ResetLook();
    _clickScaleTween = &Tweens::PunchScale(object, Vector3(clickPunchStrength), clickPunchDuration, 1, 1).SetUnscaled();

    const Manager* manager = Manager::instance;
    // The punch has played by now: a tap is felt even where nothing opens.
    if (!manager || !manager->config.isActive) return;
    // Asked before IsEventActive, so a player below the level is told why, instead of getting no
    // answer.
    if (manager->IsLockedByLevel()) {
        if (!MainMenu::instance) return;
        return MainMenu::instance->ShowInfoText(
            Replace(BarText("Unlocks at Level {0}"), "{0}", std::to_string(manager->config.unlockLevel)));
    }
    if (!manager->IsEventActive()) return;
    if (auto* controller = CollectionBarCanvasController::Find()) controller->OpenFromWidget();
    else LogError("[CollectionBarWidget] CollectionBarCanvasController not found.");
}

// ---- the panel

void CollectionBarPopup::OnEnable() {
    // Listens only while open. Updates missed in between are made up for by the Refresh in Open.
    if (Manager::instance) Manager::instance->onDataUpdate.Add(this, &CollectionBarPopup::OnDataUpdate);
}

void CollectionBarPopup::OnDisable() {
    if (Manager::instance) Manager::instance->onDataUpdate.Remove(this, &CollectionBarPopup::OnDataUpdate);
}

void CollectionBarPopup::Open() {
    object->SetActive(true);
    Refresh();
}

void CollectionBarPopup::Refresh() {
    if (progressBar) progressBar->Refresh();
}

}
