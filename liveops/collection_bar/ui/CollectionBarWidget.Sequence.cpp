// After a won level: the tokens fly in, the bar fills, and all that it has reached is offered in one claim.
#include "liveops/collection_bar/ui/CollectionBarWidget.h"
#include "engine/base/Log.h"
#include "engine/base/RaisedFlag.h"
#include "liveops/collection_bar/ui/CollectionBarCanvasController.h"
#include "liveops/collection_bar/ui/CollectionTokenGainFlyAnimation.h"

namespace CollectionBar {
namespace {

using Manager = CollectionBarManager;
using Controller = CollectionBarCanvasController;
using Flight = CollectionTokenGainFlyAnimation;

// Read through the manager each time, so the answer changes as soon as the gain is cleared or
// grows.
int PendingGain() { return *Manager::PendingTokenGainToShow; }
// Without a canvas controller this and the next answer are no, so a loop that waits on them ends
// instead of hanging.
bool IsEventPopupOpen() { return Controller::Find() && Controller::Find()->IsAnyAutoFlowPopupOpen(); }
bool IsClaimOpen() { return Controller::Find() && Controller::Find()->IsRewardPopupOpen(); }

}

// ---- the flight

void CollectionBarWidget::SchedulePendingTokenGainFlyAnimation() {
    // Each refresh of a bar comes through here. The test of _pendingFly keeps a second refresh
    // from starting a second routine beside one that still waits for its frame.
    if (!controlVisibilityByRemote || _milestoneSequenceRunning || PendingGain() < 1 || !IsActiveAndEnabled() ||
        _pendingFly)
        return;
    LogInfo("[CollectionBar] Main Menu Loaded -> Flushing {0} pending tokens (fly scheduled)", PendingGain());
    _pendingFly = CoTryPlayPendingTokenGainFly();
}

Routine CollectionBarWidget::CoTryPlayPendingTokenGainFly() {
    // A frame passes between scheduling and playing, so a claim may have begun and the gain may
    // have changed. Both are read again below.
    co_await NextFrame();
    if (_milestoneSequenceRunning) co_return;
    if (PendingGain() >= 1) {
        if (Flight::WillHandleTokenGain()) {
            LogInfo("[CollectionBar] Triggering Fly Animation to Widget (+{0})", PendingGain());
            // The call back may come after the bar is gone, so it holds a Ref and tests it, not a
            // bare this.
            Flight::Instance->TryPlayTokenGainAnimation([bar = Ref<CollectionBarWidget>(this)] {
                if (bar) bar->OnTokenGainFlyCompleted();
            });
            co_return;
        }
        // The tokens can still fly, only the flight's object is not there yet. The gain stays
        // pending, and the next refresh schedules another try.
        if (Manager::CanRunTokenSystem()) {
            LogWarning("[CollectionBar] Fly animation not ready yet — pending tokens kept for retry.");
            co_return;
        }
        LogWarning("[CollectionBar] Fly unavailable and token system inactive — snapping fill, clearing pending.");
        // Clearing has to come before the two refreshes: RefreshProgress subtracts the pending
        // gain, and would draw the bar without these tokens.
        Manager::ClearPendingTokenGain();
        RefreshProgress();
        RefreshMilestones();
    }
    TryBeginMilestoneCompletionSequence();
}

void CollectionBarWidget::OnTokenGainFlyCompleted() {
    if (!IsActiveAndEnabled()) return;
    // A flight that ends while the last one's follow-up still waits replaces it, so only one of
    // them goes on to the claim.
    _afterFly.Stop();
    _afterFly = CoAfterTokenGainFlyThenMilestones();
}

Routine CollectionBarWidget::CoAfterTokenGainFlyThenMilestones() {
    while (IsFillAnimationPlaying()) co_await NextFrame();
    co_await NextFrame();
    if (Flight::IsAnyHandling() || _milestoneSequenceRunning) co_return;  // each has a last step of its own
    TryBeginMilestoneCompletionSequence();
    RefreshAll();  // more tokens may have come during the flight
}

// ---- the claim

void CollectionBarWidget::TryBeginMilestoneSequencesOnAll() {
    std::vector<CollectionBarWidget*> bars = Instances();
    // The bar that the flight aims at goes first and so is preferred. It may then stand in the
    // list twice, which changes nothing, as the loop returns at the first bar that fits.
    if (Flight::Instance && Flight::Instance->widget) bars.insert(bars.begin(), Flight::Instance->widget);
    for (CollectionBarWidget* bar : bars)
        if (bar->controlVisibilityByRemote && bar->IsActiveAndEnabled())
            return bar->TryBeginMilestoneCompletionSequence();
}

void CollectionBarWidget::TryBeginMilestoneCompletionSequence() {
    // The flag is asked for all bars, not just this one, so two bars can't offer the same
    // milestones.
    if (!controlVisibilityByRemote || !IsActiveAndEnabled() || IsAnyMilestoneSequenceRunning()) return;
    if (Flight::IsAnyHandling() || PendingGain() > 0) return;  // the flight's end asks again
    if (Manager::instance && Manager::instance->HasClaimableMilestones()) CoMilestoneCompletionSequence();
}

Routine CollectionBarWidget::CoMilestoneCompletionSequence() {
    // Kept outside the block because it is needed after the flag is down again.
    bool mustWaitForTheMenu = false;
    {
        // While the flag is up the bar holds its view and RefreshAll renews only the timers. The
        // block must therefore close before the RefreshAll below, or the numbers and slots would
        // stay as they were.
        const RaisedFlag running(_milestoneSequenceRunning);
        LogInfo("[CollectionBar] Milestone completion sequence started (batch rewards).");
        while (IsFillAnimationPlaying() || Flight::IsAnyHandling() || IsEventPopupOpen()) co_await NextFrame();
        // Read after the waiting, so that milestones reached in the meantime are in the batch too.
        const std::vector<Milestone> due = Manager::instance->GetClaimableMilestones();
        mustWaitForTheMenu = Controller::Find() && !Controller::Find()->MayOpenByItself();
        // A gain that came in during the wait has to fly first. Nothing is offered then: the
        // refresh below schedules the flight, and its end asks for the claim again.
        if (!due.empty() && !mustWaitForTheMenu && PendingGain() == 0) {
            OfferBatch(due);
            while (IsClaimOpen()) co_await NextFrame();  // claimed or not
        }
    }
    RefreshAll();
    LogInfo("[CollectionBar] Milestone completion sequence finished (batch).");
    if (mustWaitForTheMenu) Controller::Find()->CheckCollectionBar();  // which offers it when the menu is free
}

void CollectionBarWidget::OfferBatch(const std::vector<Milestone>& due) {
    const CollectionBarRewardData batch = CollectionBarRewardData::Combine(due);
    if (Controller* controller = Controller::Find()) {
        LogInfo("[CollectionBar] Opening batch reward popup for {0} milestone(s) (indices=[{1}])", int(due.size()),
            ListText(batch.milestoneIndices));
        return controller->ShowRewardPopup(batch, nullptr);
    }
    // With no controller there is no popup to wait for, so the sequence claims here and runs
    // straight on to its end.
    LogError("[CollectionBarWidget] No canvas — auto-claiming batch milestones to avoid soft-lock.");
    Manager::instance->ClaimRewardPopup(batch);
}

}
