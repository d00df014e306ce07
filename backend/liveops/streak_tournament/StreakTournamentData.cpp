/*
 * Ties the race records to the key names they are stored under, and holds the rules that need
 * nothing but those records. Two methods read a race, RaiseTo merges two copies of one cycle, and
 * the portrait assigner deals pictures to players without an avatar.
 */
#include "backend/liveops/streak_tournament/StreakTournamentData.h"

#include "engine/base/TypeTable.h"
#include <algorithm>

RECORD_TABLE(Nakama::StreakTournament::StreakTournamentInfo, FIELD_AS(timing, "Timing"), FIELD_AS(cycleId, "CycleId"),
    FIELD_AS(tags, "Tags"));
RECORD_TABLE(Nakama::StreakTournament::StreakTournamentMilestone, FIELD_AS(milestoneNum, "MilestoneNum"),
    FIELD_AS(requiredProgress, "RequiredProgress"), FIELD_AS(rewards, "Rewards"), FIELD_AS(tags, "Tags"));
RECORD_TABLE(Nakama::StreakTournament::StreakTournamentProgressItem, FIELD_AS(itemId, "ItemId"),
    FIELD_AS(earnedScore, "EarnedScore"));
RECORD_TABLE(Nakama::StreakTournament::StreakTournamentLeaderboardRankReward, FIELD_AS(rank, "Rank"),
    FIELD_AS(rewards, "Rewards"));
RECORD_TABLE(Nakama::StreakTournament::StreakTournamentRaceData, FIELD_AS(cycleId, "CycleId"),
    FIELD_AS(progress, "Progress"), FIELD_AS(currentMultiplierStep, "CurrentMultiplierStep"),
    FIELD_AS(milestones, "Milestones"), FIELD_AS(lastClaimedMilestoneNum, "LastClaimedMilestoneNum"),
    FIELD_AS(leaderboard, "Leaderboard"), FIELD_AS(progressItems, "ProgressItems"),
    FIELD_AS(streakMultipliers, "StreakMultipliers"), FIELD_AS(leaderboardRewards, "LeaderboardRewards"));
RECORD_TABLE(Nakama::StreakTournament::StreakTournamentData, FIELD_AS(currentCycleInfo, "CurrentCycleInfo"),
    FIELD_AS(status, "Status"), FIELD_AS(race, "Race"), FIELD_AS(cycleParticipationCount, "CycleParticipationCount"));

namespace Nakama::StreakTournament {

int StreakTournamentRaceData::GetMultiplierValue() const {
    if (streakMultipliers.empty()) return 1;
    // A step outside the list takes the nearest end: with multipliers 1, 2, 5, step 7 gives 5 and
    // step -1 gives 1. An empty list must leave first, as clamp needs a valid range.
    return streakMultipliers[std::clamp(currentMultiplierStep, 0, int(streakMultipliers.size()) - 1)];
}

const StreakTournamentMilestone* StreakTournamentRaceData::FindMilestone(int milestoneNum) const {
    const auto found = std::ranges::find(milestones, milestoneNum, &StreakTournamentMilestone::milestoneNum);
    return found == milestones.end() ? nullptr : &*found;
}

void StreakTournamentRaceData::RaiseTo(const StreakTournamentRaceData& other) {
    progress = std::max(progress, other.progress);
    // The flag is merged after the step, so only a break noted on this side holds back the other's
    // step: broken at step 0, this race stays there against a copy at step 3.
    if (!isStreakBroken) currentMultiplierStep = std::max(currentMultiplierStep, other.currentMultiplierStep);
    isStreakBroken |= other.isStreakBroken;
    lastClaimedMilestoneNum = std::max(lastClaimedMilestoneNum, other.lastClaimedMilestoneNum);
}

std::map<std::string, std::string> BotPortraitAssigner::Assign(
    const std::vector<PlayerData>& players, std::vector<std::string> portraits) {
    std::erase(portraits, "");
    // Checked after the blanks are gone, since the modulo below would otherwise divide by zero.
    if (portraits.empty()) return {};
    std::vector<std::string> bots;
    for (const PlayerData& player : players)
        if (!player.id.empty() && player.avatarUrl.empty() && player.avatarId.empty()) bots.push_back(player.id);
    std::ranges::sort(bots);
    std::map<std::string, std::string> assigned;
    // Portraits are dealt in turn by sorted id: ids c, a, b with portraits p, q give p to a, q to
    // b and p again to c.
    for (size_t i = 0; i < bots.size(); i++) assigned[bots[i]] = portraits[i % portraits.size()];
    return assigned;
}

}
