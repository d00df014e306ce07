// Claims, and the journal of what past weeks still owe.
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "engine/base/AddCount.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/RaisedFlag.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Time.h"
#include "liveops/foundation/EventPayment.h"
#include "liveops/foundation/LatePrize.h"
#include "liveops/weekly_objectives/ui/WeeklyTexts.h"

namespace WeeklyObjectives {

using enum Zubrik::LiveOpsRewards::LiveOpsRewardDeliveryState;
using Zubrik::LiveOpsRewards::LiveOpsRewardDelivery;

// ---- paying

bool WeeklyObjectivesManager::IsLocalRewardReady(std::string_view rewardType) {
    // An unknown type has no kind and so is never ready. Nothing throws here, which lets a journal
    // entry of an unknown type simply stay where it is.
    const std::optional<EventRewardKind> kind = RewardKindOf(rewardType);
    return kind && EventPayment::CanPay(*kind);
}

// Skips without a word when the amount is below 1 or the kind can't be paid just now. Callers that
// mark something as claimed must therefore ask CanPay first, as ClaimMission and ClaimChest do.
// The historical reward is passed on to tracking only and doesn't alter what is paid.
void WeeklyObjectivesManager::GrantReward(
    std::string_view rewardType, int amount, const WeeklyPendingReward* historicalReward) {
    if (amount < 1 || !IsLocalRewardReady(rewardType)) return;
    const EventRewardKind kind = *RewardKindOf(rewardType);
    EventPayment::Pay(kind, amount);
    TrackReward(kind, amount, historicalReward);
}

void WeeklyObjectivesManager::GrantAll(const EventReward& reward, const WeeklyPendingReward* historicalReward) {
    // Kinds the reward doesn't hold have amount 0 and are dropped by GrantReward.
    for (EventRewardKind kind : EventRewardKinds) GrantReward(RewardTypeOf(kind), reward.Of(kind), historicalReward);
}

// ---- claims

bool WeeklyObjectivesManager::CanClaimMission(int dayIndex, int missionIndex) const {
    const WeeklyMissionConfigData* mission = config->FindMission(dayIndex, missionIndex);
    const MissionProgressData* record = FindMissionProgress(dayIndex, missionIndex);
    // The payment is checked along with the record, since GrantReward would skip a kind that can't
    // be paid while the mission was already marked as claimed.
    return mission && record && record->IsClaimable(*mission) && EventPayment::CanPay(RewardOf(*mission));
}

bool WeeklyObjectivesManager::ClaimMission(int dayIndex, int missionIndex) {
    if (!CanClaimMission(dayIndex, missionIndex)) return false;
    // A copy, because config may be pointed at another table by something that the calls below set
    // off.
    const WeeklyMissionConfigData mission = *config->FindMission(dayIndex, missionIndex);
    const SavesTogether save;
    GetMissionProgress(dayIndex, missionIndex).isClaimed = true;        // first: coins that are paid save the record
    currentData.totalTokens = AddCount(currentData.totalTokens, mission.tokens);
    GrantReward(mission.rewardType, mission.rewardAmount);
    // The progress itself hasn't moved. Publish is used for its single save, which covers the
    // claim and the tokens, and to tell listeners that this mission looks different now.
    Publish({{dayIndex, missionIndex}});
    LogInfo("[WeeklyObjectives] Claimed reward for Day {0} Mission {1}!", dayIndex, missionIndex);
    return true;
}

// A negative milestoneIndex marks a chest outside the week's milestones. Neither the token check
// nor the list of claimed milestones applies to it, so this method won't stop a second claim of
// such a chest.
bool WeeklyObjectivesManager::ClaimChest(const WeeklyMilestoneConfigData& chest) {
    const bool isOfTheWeek = chest.milestoneIndex >= 0;
    // Reaching the requirement exactly is enough: a chest at 50 tokens opens with 50, not with 49.
    if (isOfTheWeek && (IsMilestoneClaimed(chest.milestoneIndex) || currentData.totalTokens < chest.tokensRequired))
        return false;
    const EventReward reward = RewardOf(chest);
    // Asked for the whole reward before any part is paid, as GrantAll would leave out a kind that
    // isn't payable and still pay the others.
    if (!EventPayment::CanPay(reward)) return false;
    const SavesTogether save;
    GrantAll(reward, nullptr);
    if (isOfTheWeek) ClaimMilestone(chest.milestoneIndex);
    return true;
}

void WeeklyObjectivesManager::ClaimMilestone(int milestoneIndex) {
    // Keeps each index in the list once, so that completing a milestone is also tracked once.
    if (IsMilestoneClaimed(milestoneIndex)) return;
    currentData.claimedMilestones.push_back(milestoneIndex);
    SaveData();
    TrackMilestoneCompleted(milestoneIndex);
}

// ---- what a finished week owes

WeeklyObjectivesConfig WeeklyObjectivesManager::GetSourceCycleConfig() const {
    // The table that the week was played with is preferred, because progress and tokens were
    // earned against its targets. The result is a copy, so a caller can hold it while TakeTable
    // replaces config.
    try {
        if (const auto snapshot = FromJson<WeeklyObjectivesConfig>(currentData.cycleConfigJson)) return *snapshot;
    } catch (const FormatException& error) {
        LogWarning("[WeeklyObjectivesManager] Could not read saved weekly cycle config; using resolved config: {0}",
            error.what());
    }
    // Reached after a snapshot that couldn't be read as well, so in that case both warnings are
    // logged.
    LogWarning(
        "[WeeklyObjectivesManager] Legacy weekly save has no cycle config snapshot; rollover entitlements use the currently resolved config.");
    return *config;
}

void WeeklyObjectivesManager::CaptureRolloverRewards(const WeeklyObjectivesConfig& table) {
    if (Preferences::GetText(LegacyWeekKey) == currentData.cycleStartDateStr) return;   // a server's week owes it
    // Must run while currentData still describes the finished week: the debt is worked out from
    // its progress and tokens, which BeginFreshWeek wipes.
    const EventReward owed = GetUnclaimedRewards(currentData, table);
    const int maxMilestone = GetMaxMilestone(table, currentData.totalTokens);
    for (EventRewardKind kind : EventRewardKinds)
        AddLocalPendingReward(RewardTypeOf(kind), owed.Of(kind), maxMilestone);
}

// Changes memory only. TryBeginWeek saves the entry together with the new week, or drops it again
// with its checkpoint.
void WeeklyObjectivesManager::AddLocalPendingReward(const char* rewardType, int amount, int maxMilestone) {
    if (amount < 1) return;
    WeeklyLocalPendingReward& entry = currentData.localPendingRewards.emplace_back();
    entry.id = Replace(Crypto::NewGuid(), "-", "");
    entry.rewardType = rewardType;
    entry.amount = amount;
    // The entry carries its own copy of the week's figures, since it may be paid long after
    // currentData has moved on to another week.
    entry.sourceCycleStartDateStr = currentData.cycleStartDateStr;
    entry.sourceParticipationCount = currentData.participationCount;
    entry.sourceTotalTokens = currentData.totalTokens;
    entry.sourceMaxMilestone = maxMilestone;
    pendingLocalRewardCount++;
}

static std::string Describe(const WeeklyLocalPendingReward& entry) {
    return Format("sourceCycle={0}, id={1}, type={2}, amount={3}", entry.sourceCycleStartDateStr, entry.id,
        entry.rewardType, entry.amount);
}

// Not before the remote settings, or nothing of it would be reported; and where it is seen.
void WeeklyObjectivesManager::TryDeliverLocalPendingRewards() {
    // Returning here leaves the entries pending and doesn't move the retry time, so OnFrame keeps
    // asking until the wait is over.
    if (!IsTableReady() || LatePrize::MustWait(MenuFeature::WeeklyObjectives)) return;
    EventReward delivered;
    for (WeeklyLocalPendingReward& entry : currentData.localPendingRewards) {
        // An entry of a kind that can't be paid yet is passed over, not failed. It stays Pending
        // and doesn't hold up those behind it.
        if (entry.delivery != Pending || !IsLocalRewardReady(entry.rewardType)) continue;
        try {
            // The journal is written directly and not through SaveData, which would also queue a
            // server flush and call onDataUpdate. If one of the two callbacks throws, the entry's
            // delivery state tells OnDeliveryFailed how far it got.
            if (LiveOpsRewardDelivery::TryGrant(
                    &entry, true, [this] { PersistLocalRewardJournal(); }, [&] { GrantLocalReward(entry); })) {
                pendingLocalRewardCount--;
                // Summed by kind, so that two entries of 100 and 50 coins are announced as 150.
                // The kind is known to exist, because IsLocalRewardReady has let the entry
                // through.
                int& sum = delivered.Of(*RewardKindOf(entry.rewardType));
                sum = AddCount(sum, entry.amount);
            }
        } catch (const std::exception& error) {
            OnDeliveryFailed(entry, error.what());
            // The remaining entries wait for the next attempt. Whatever was paid before the
            // failure is still announced below.
            break;
        }
    }
    LatePrize::Tell(MenuFeature::WeeklyObjectives, WeeklyText("Weekly_Missions", "Weekly missions"), delivered);
}

void WeeklyObjectivesManager::GrantLocalReward(const WeeklyLocalPendingReward& entry) {
    WeeklyPendingReward source;
    // A start that can't be read only spoils the tracking data; the reward is paid all the same.
    source.cycleStartUtc = ParseCycleStart(entry.sourceCycleStartDateStr).value_or(DateTime());
    source.participationCount = entry.sourceParticipationCount;
    source.totalTokens = entry.sourceTotalTokens;
    source.maxMilestone = entry.sourceMaxMilestone;
    // While this is up, UpdateMissionProgress ignores the Earn missions. Otherwise coins owed from
    // an old week would count as earned in the present one. It has to stay in scope until
    // GrantReward returns.
    const RaisedFlag historical(isDeliveringHistoricalLocalCoinReward);
    GrantReward(entry.rewardType, entry.amount, &source);
}

// What may have been paid is never paid again.
void WeeklyObjectivesManager::OnDeliveryFailed(WeeklyLocalPendingReward& entry, const char* error) {
    // Without a pause OnFrame would try again on the very next frame. A failure at 120 allows the
    // next attempt from 125 on.
    nextLocalRewardRetryRealtime = Time::RealSinceStart() + 5;
    // Still Pending means that the payment wasn't reached, so the entry may be tried again. Any
    // other state leaves that open: NeedsReview takes it out of the delivery loop, and out of the
    // count that keeps OnFrame trying.
    if (entry.delivery != Pending) {
        entry.delivery = NeedsReview;
        pendingLocalRewardCount--;
    }
    // The storage may be what failed in the first place. A second failure is only logged, so it
    // doesn't escape into the frame.
    try {
        PersistLocalRewardJournal();
    } catch (const std::exception& second) {
        LogError("[WeeklyObjectivesManager] Could not persist reward review state: {0}", second.what());
    }
    if (entry.delivery == Pending)
        LogWarning(
            "[WeeklyObjectivesManager] Local weekly reward remains pending after a pre-grant save failure: {0}. {1}",
            Describe(entry), error);
    else LogError("[WeeklyObjectivesManager] Local weekly reward needs review: {0}. {1}", Describe(entry), error);
}

void WeeklyObjectivesManager::ReviewLocalRewardJournal() {
    // Counted before the loop, which turns these entries into NeedsReview and would leave nothing
    // to find.
    const bool wasInterrupted = CountLocalRewards(Delivering) > 0;
    for (WeeklyLocalPendingReward& entry : currentData.localPendingRewards) {
        // Found in a loaded record, this state means that the game stopped in the middle of a
        // delivery. Whether the reward arrived can't be told, so it isn't offered again.
        if (entry.delivery == Delivering) entry.delivery = NeedsReview;
        if (entry.delivery == NeedsReview)
            LogWarning("[WeeklyObjectivesManager] Local weekly reward needs review: {0}. Do not regrant automatically.",
                Describe(entry));
    }
    // The counter isn't part of the saved record and has to be rebuilt from the list after each
    // load.
    pendingLocalRewardCount = CountLocalRewards(Pending);
    if (wasInterrupted) PersistLocalRewardJournal();
}

int WeeklyObjectivesManager::CountLocalRewards(WeeklyRewardDeliveryState state) const {
    return int(std::ranges::count(currentData.localPendingRewards, state, &WeeklyLocalPendingReward::delivery));
}

std::string WeeklyObjectivesManager::LocalRewardDeliveryStatus() const {
    return Format("Pending: {0}, Needs review: {1}", pendingLocalRewardCount, LocalNeedsReviewRewardCount());
}

}
