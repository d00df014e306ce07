// Milestones: where they lie on the bar, which ones wait for their claim, and paying them.
#include "liveops/collection_bar/CollectionBarManager.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "liveops/collection_bar/CollectionBarAnalytics.h"
#include "liveops/foundation/EventPayment.h"
#include <algorithm>

namespace CollectionBar {

static bool Holds(const std::vector<int>& list, int index) { return std::ranges::count(list, index) > 0; }

// Of equal ones the first.
template <class Test> static const Milestone* Cheapest(const CollectionBarConfig& config, Test counts) {
    // The configured order doesn't matter here. The result points into config.milestones, so it
    // mustn't be kept across a RefreshConfig, which assigns that vector anew.
    const Milestone* cheapest = nullptr;
    for (const Milestone& milestone : config.milestones)
        if (counts(milestone) && (!cheapest || milestone.tokensRequired < cheapest->tokensRequired))
            cheapest = &milestone;
    return cheapest;
}

// ---- on the bar

const Milestone* CollectionBarManager::GetMilestoneByIndex(int milestoneIndex) const {
    // milestoneIndex is a number in the entry, not its place in the list, so it has to be searched
    // for.
    const auto found = std::ranges::find(config.milestones, milestoneIndex, &Milestone::milestoneIndex);
    return found == config.milestones.end() ? nullptr : &*found;
}

int CollectionBarManager::GetCumulativeBoundary(int milestoneIndex) const {
    const Milestone* milestone = GetMilestoneByIndex(milestoneIndex);
    // An unknown milestone gives 0, the same as the start of the bar.
    return milestone ? milestone->tokensRequired : 0;
}

const Milestone* CollectionBarManager::GetNextMilestone() const {
    // Goes by what has been paid, not by what has been reached: with milestones at 10 and 30, 35
    // tokens and nothing granted, the next one is still the one at 10.
    return Cheapest(config, [this](const Milestone& each) { return !currentData.HasGranted(each.milestoneIndex); });
}

int CollectionBarManager::GetPreviousMilestoneBoundary(const Milestone* next) const {
    // Milestones with the same threshold as next are left out, so they all share one starting
    // point. The first milestone, or a null one, starts from 0.
    int boundary = 0;
    for (const Milestone& milestone : config.milestones)
        if (next && milestone.tokensRequired < next->tokensRequired)
            boundary = std::max(boundary, milestone.tokensRequired);
    return boundary;
}

const Milestone* CollectionBarManager::GetDisplayTargetMilestone(int tokens) const {
    // Goes by tokens alone, whatever has been granted. With milestones at 10 and 30, exactly 10
    // tokens already aim at 30.
    return Cheapest(config, [tokens](const Milestone& each) { return each.tokensRequired > tokens; });
}

const Milestone* CollectionBarManager::GetMilestoneAtExactTokens(int tokens) const {
    return Cheapest(config, [tokens](const Milestone& each) { return each.tokensRequired == tokens; });
}

const Milestone* CollectionBarManager::GetFollowingMilestone(const Milestone* milestone) const {
    // Starts from the milestone's own threshold, so others with the same threshold are skipped.
    return milestone ? GetDisplayTargetMilestone(milestone->tokensRequired) : nullptr;
}

int CollectionBarManager::GetOverflowTokensPastMilestone(const Milestone* milestone) const {
    return milestone ? std::max(currentData.tokens - milestone->tokensRequired, 0) : 0;
}

Segment CollectionBarManager::GetSegmentProgressForMilestone(int tokens, const Milestone* milestone) {
    if (!instance || !milestone) return {};
    const int start = instance->GetPreviousMilestoneBoundary(milestone);
    // With milestones at 10 and 30, 18 tokens give start 10, target 20, current 8 and a fill of
    // 0.4; 35 tokens stop at 20 of 20. The minimum of 1 prevents a division by zero for a
    // milestone that requires no tokens.
    const int target = std::max(milestone->tokensRequired - start, 1), current = std::clamp(tokens - start, 0, target);
    return {current, target, float(current) / float(target)};
}

Segment CollectionBarManager::GetSegmentProgressForTokens(int tokens) {
    if (!instance) return {0, 0, 0};
    const Milestone* next = instance->GetNextMilestone();
    // Once everything is granted the bar is full and shows the bare total, such as 45 of 45.
    return next ? GetSegmentProgressForMilestone(tokens, next) : Segment{tokens, std::max(tokens, 1), 1};
}

Segment CollectionBarManager::GetSegmentProgress() {
    return GetSegmentProgressForTokens(instance ? instance->currentData.tokens : 0);
}

Segment CollectionBarManager::GetSegmentProgressForDisplayTokens(int tokens) {
    if (!instance) return {};
    // Unlike GetSegmentProgressForTokens, this moves on to the next stretch as soon as a milestone
    // is reached, claimed or not. Past the last one it shows a full 1 of 1.
    const Milestone* target = instance->GetDisplayTargetMilestone(tokens);
    return target ? GetSegmentProgressForMilestone(tokens, target) : Segment{1, 1, 1};
}

// ---- waiting for the claim

std::vector<Milestone> CollectionBarManager::GetClaimableMilestones() const {
    // Worked out afresh from the tokens and the granted list; the pending list plays no part.
    std::vector<Milestone> due;
    for (const Milestone& milestone : config.milestones)
        if (milestone.tokensRequired <= currentData.tokens && !currentData.HasGranted(milestone.milestoneIndex) &&
            milestone.milestoneIndex >= 0)  // one without a number could never be marked as paid
            due.push_back(milestone);
    // Stable, so milestones with equal thresholds keep their configured order.
    std::ranges::stable_sort(due, {}, &Milestone::tokensRequired);
    return due;
}

const Milestone* CollectionBarManager::GetNextClaimableMilestone() const {
    const std::vector<Milestone> due = GetClaimableMilestones();
    // The list is a local copy that dies on return, so the pointer is taken from config instead.
    return due.empty() ? nullptr : GetMilestoneByIndex(due[0].milestoneIndex);
}

void CollectionBarManager::SyncPendingClaimsFromProgress(bool saveIfChanged) {
    if (!IsScheduleConfigAuthoritative()) return;  // the built-in ladder may call reached what the remote one doesn't
    std::vector<int>& pending = currentData.pendingClaimMilestones;
    // Drops what has been paid or is no longer configured. An entry stays even if the tokens later
    // fall below its threshold.
    bool hasChanged = std::erase_if(pending, [this](int index) {
        return currentData.HasGranted(index) || !GetMilestoneByIndex(index);
    }) > 0;
    for (const Milestone& milestone : GetClaimableMilestones()) {
        if (Holds(pending, milestone.milestoneIndex)) continue;
        pending.push_back(milestone.milestoneIndex);
        hasChanged = true;
    }
    // Without saveIfChanged the corrected list stays in memory and goes out with the next save of
    // the record.
    if (!hasChanged || !saveIfChanged) return;
    LogInfo("[CollectionBar] Synced pending claims: [{0}] (tokens={1})", ListText(pending), currentData.tokens);
    // Doesn't tell the screens; a caller that needs them told, such as SetTokens, calls SaveData
    // afterwards.
    SaveDataSilent();
}

bool CollectionBarManager::HasPendingReward() {
    // Until the configuration counts as authoritative this changes nothing, and the answer rests
    // on the list as it was saved.
    SyncPendingClaimsFromProgress(false);
    return !currentData.pendingClaimMilestones.empty();
}

const Milestone* CollectionBarManager::GetNextPendingRewardMilestone() {
    SyncPendingClaimsFromProgress(false);
    return Cheapest(config,
        [this](const Milestone& each) { return Holds(currentData.pendingClaimMilestones, each.milestoneIndex); });
}

void CollectionBarManager::SetPendingReward(int milestoneIndex, bool isPending) {
    std::vector<int>& pending = currentData.pendingClaimMilestones;
    // Returns if the list already says so, which prevents duplicates and needless saves. Negative
    // numbers mean no milestone.
    if (milestoneIndex < 0 || Holds(pending, milestoneIndex) == isPending) return;
    if (isPending) {
        if (currentData.HasGranted(milestoneIndex)) return;
        pending.push_back(milestoneIndex);
        LogInfo("[CollectionBar] Pending reward set for milestone {0}", milestoneIndex);
    } else {
        std::erase(pending, milestoneIndex);
        LogInfo("[CollectionBar] Pending reward cleared for milestone {0}", milestoneIndex);
    }
    SaveDataSilent();
}

CollectionBarRewardData CollectionBarManager::PendingRewardOf(const CollectionBarData& run) const {
    if (run.pendingClaimMilestones.empty()) return {};
    std::vector<Milestone> due;
    // Priced by the present configuration: a pending milestone that has since been removed from it
    // adds nothing.
    for (const Milestone& milestone : config.milestones)
        if (Holds(run.pendingClaimMilestones, milestone.milestoneIndex)) due.push_back(milestone);
    CollectionBarRewardData reward = CollectionBarRewardData::Combine(due);
    // Combine has stamped the claim with the current season, but the run may be one that has
    // ended.
    reward.runId = run.runId;
    return reward;
}

CollectionBarRewardData CollectionBarManager::RewardLeftBehind() const {
    // Runs come in the order they were left. One whose pending milestones pay nothing is passed
    // over, so it can't hide a later one that still owes something. The current run counts only
    // while its event isn't active.
    for (const CollectionBarData& run : leftRuns)
        if (const CollectionBarRewardData reward = PendingRewardOf(run); reward.HasAnyReward()) return reward;
    return IsEventActive() ? CollectionBarRewardData() : PendingRewardOf(currentData);
}

// ---- paying

bool CollectionBarManager::ClaimRewardPopup(const CollectionBarRewardData& claim) {
    // A run id that isn't among the left runs means the claim is charged to the current one.
    const auto endedRun = FindLeftRun(claim.runId);
    const bool isOfThisRun = endedRun == leftRuns.end();
    std::vector<int>& granted = isOfThisRun ? currentData.grantedMilestones : endedRun->grantedMilestones;

    const std::vector<int> named = claim.NamedMilestones();
    std::vector<int> unpaid;
    // Starts from the whole claim and takes off each milestone already granted: a claim of 1 and
    // 2, with 1 paid before, leaves the reward of 2.
    EventReward owed = claim;
    for (int index : named) {
        if (!Holds(granted, index)) unpaid.push_back(index);
        else if (const Milestone* paid = GetMilestoneByIndex(index)) owed.Add(RewardOf(*paid), -1);
    }
    // A claim that names no milestone is paid as it stands. If all the named ones are granted,
    // nothing is paid, but the claim still goes through and its pending entries are cleared.
    const EventReward reward = named.empty() || !unpaid.empty() ? owed : EventReward();
    // Checked before anything changes, so after a refusal the same claim can be tried again.
    if (!EventPayment::CanPay(reward)) {
        LogWarning("[CollectionBar] The reward can't be paid yet; its claim stays open.");
        return false;
    }

    // Spans the payment and the marks in the granted list: a payment stored without its mark would
    // let the milestone be claimed again.
    const SavesTogether saves;
    // The reported level is the first unpaid milestone, or the number of granted ones if there is
    // none. It has to be read before the lists change.
    GrantRewards(isOfThisRun ? currentData : *endedRun, reward, unpaid.empty() ? int(granted.size()) : unpaid[0]);
    if (!isOfThisRun) {
        // Marked by hand, since MarkMilestoneGranted writes to the current run.
        granted.insert(granted.end(), unpaid.begin(), unpaid.end());
        std::erase_if(endedRun->pendingClaimMilestones, [&](int index) { return Holds(granted, index); });
        SaveLeftRuns();
    } else {
        // Goes through all named milestones, not just the unpaid ones, so that stale pending
        // entries disappear too.
        for (int index : named) {
            MarkMilestoneGranted(index);
            std::erase(currentData.pendingClaimMilestones, index);
        }
    }
    // Needed for an ended run as well: SaveLeftRuns only sets the text, while this call stores it
    // and tells the screens.
    SaveData();
    LogInfo("[CollectionBar] Claim committed. granted=[{0}], pending=[{1}]", ListText(currentData.grantedMilestones),
        ListText(currentData.pendingClaimMilestones));
    return true;
}

void CollectionBarManager::GrantRewards(const CollectionBarData& run, const EventReward& reward, int milestoneLevel) {
    for (EventRewardKind kind : EventPayment::Kinds) {
        // A kind that was subtracted down to nothing is neither paid nor reported.
        if (reward.Of(kind) <= 0) continue;
        EventPayment::Pay(kind, reward.Of(kind));
        CollectionBarAnalytics::TrackItemTransaction(
            run, EventPayment::ReportedName(kind), reward.Of(kind), milestoneLevel);
    }
}

void CollectionBarManager::MarkMilestoneGranted(int milestoneIndex) {
    // Keeps the list free of duplicates and the report to one for each milestone.
    if (currentData.HasGranted(milestoneIndex)) return;
    currentData.grantedMilestones.push_back(milestoneIndex);
    CollectionBarAnalytics::TrackMilestoneCompleted("milestone_claim", milestoneIndex);
}

}
