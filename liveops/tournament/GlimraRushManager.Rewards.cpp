// Milestones and the final rank. A reward and the mark that it was paid are saved as one.
#include "liveops/tournament/GlimraRushManager.h"
#include "app/services/analytics/LiveOpsRecords.h"
#include "engine/base/AddCount.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "liveops/foundation/EventPayment.h"
#include "liveops/tournament/server/SorvanRushBridge.h"
#include <algorithm>

namespace GlimraRush {

// ---- milestones

// Rows add up in the order of the table, whatever their numbers are.
int GlimraRushManager::GetCumulativeBoundary(int milestoneIndex) const {
    if (milestoneIndex <= 0) return 0;
    int sum = 0;
    for (const MilestoneData& row : config.milestones) {
        sum = AddCount(sum, row.tokensRequired);
        if (row.milestoneIndex == milestoneIndex) break;
    }
    return sum;
}

int GlimraRushManager::ReachedMilestone() const {
    int highest = 0;
    for (const MilestoneData& row : config.milestones)
        if (currentData.tokens >= GetCumulativeBoundary(row.milestoneIndex))
            highest = std::max(highest, row.milestoneIndex);
    return highest;
}

std::vector<MilestoneData> GlimraRushManager::GetClaimableMilestones() const {
    std::vector<MilestoneData> due;
    if (Sorvan) {
        for (const RushPendingReward& owed : SorvanRewards->GetPending(false))
            if (owed.CanBeginLocalDelivery()) due.push_back(RowOf(owed.amounts, MilestoneData{owed.milestoneId}));
        return due;
    }
    for (const MilestoneData& row : config.milestones)
        if (currentData.tokens >= GetCumulativeBoundary(row.milestoneIndex) &&
            !currentData.HasClaimed(row.milestoneIndex))
            due.push_back(row);
    return due;
}

void GlimraRushManager::ClaimMilestone(int milestoneIndex) {
    if (Sorvan) return Sorvan->ClaimAsync(false).Forget();
    const std::vector<MilestoneData> due = GetClaimableMilestones();
    const auto row = std::ranges::find(due, milestoneIndex, &MilestoneData::milestoneIndex);
    if (row == due.end()) return;
    const SavesTogether saves;
    GrantRewards(RewardOf(*row));
    currentData.claimedMilestones.push_back(milestoneIndex);
    SaveData();
}

void GlimraRushManager::AutoClaimUnclaimedMilestones() {
    if (Sorvan) return Sorvan->ClaimAsync(false).Forget();
    const SavesTogether saves;
    for (const MilestoneData& row : GetClaimableMilestones()) ClaimMilestone(row.milestoneIndex);
}

void GlimraRushManager::CheckMilestonesOnWin(int tokensEarned) const {
    if (!PuzzleAnalytics::Instance) return;
    for (const MilestoneData& row : config.milestones) {
        const int boundary = GetCumulativeBoundary(row.milestoneIndex);
        if (currentData.tokens >= boundary && currentData.tokens - tokensEarned < boundary)
            PuzzleAnalytics::Instance->LiveOps_MilestoneCompleted(
                AnalyticsName, General(), Progression(row.milestoneIndex), Multipliers(), Currency());
    }
}

// ---- the final rank

// What the ledger owes counts before the table, which may be the next cycle's by now.
std::optional<LeaderboardRewardData> GlimraRushManager::GetLeaderboardRewardForRank(int rank) const {
    const auto owed = Sorvan ? SorvanRewards->GetLeaderboardForClaim(Sorvan->ContainerId(), false) : std::nullopt;
    if (owed && owed->leaderboardRank == rank) return RowOf(owed->amounts, LeaderboardRewardData{rank, rank});
    for (const LeaderboardRewardData& row : config.leaderboardRewards)
        if (row.minRank <= rank && rank <= row.maxRank) return row;
    return std::nullopt;
}

EventReward GlimraRushManager::CalculateCumulativeReward(int rank) const {
    const auto row = GetLeaderboardRewardForRank(rank);
    return row ? RewardOf(*row) : EventReward();
}

void GlimraRushManager::ClaimLeaderboardReward() {
    if (Sorvan) return Sorvan->ClaimAsync(true).Forget();
    LogInfo("[GlimraRushDebug] ClaimLeaderboardReward called. isFinishedPendingClaim: {0}",
        currentData.isFinishedPendingClaim);
    if (!currentData.isFinishedPendingClaim) return;
    const int rank = GetPlayerRank();
    LogInfo("[GlimraRushDebug] Player final rank determined as: {0}", rank);
    const EventReward reward = CalculateCumulativeReward(rank);
    LogInfo("[GlimraRushDebug] Granting rank rewards: coins={0}, booster1={1}, booster2={2}, lives={3}", reward.coins,
        reward.booster1, reward.booster2, reward.lifeMinutes);
    const SavesTogether saves;
    GrantRewards(reward);
    StartNewSeason();
    LogInfo(
        "[GlimraRushDebug] ClaimLeaderboardReward complete. New season started with endTime: {0}", currentData.endTime);
}

// ---- paying

void GlimraRushManager::GrantRewards(const EventReward& reward) const {
    PuzzleAnalytics* analytics = PuzzleAnalytics::Instance;
    for (EventRewardKind kind : EventPayment::Kinds) {
        const int amount = reward.Of(kind);
        if (amount <= 0) continue;
        EventPayment::Pay(kind, amount);
        if (kind == EventRewardKind::Coins && analytics)
            analytics->OnItemTransaction(ItemIAP::Coins, amount, 0, Placement::glimra_rush, ItemIAP::Coins);
        LogBoosterTransaction(EventPayment::ReportedName(kind), amount);
    }
}

void GlimraRushManager::LogBoosterTransaction(const std::string& itemName, int count) const {
    if (PuzzleAnalytics* analytics = PuzzleAnalytics::Instance)
        analytics->LiveOps_ItemTransaction(
            AnalyticsName, General(), int(currentData.claimedMilestones.size()), itemName, "in", count);
}

}
