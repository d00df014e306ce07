// Rules for a week that exists twice, on the server and on the device. Levels and purchases are kept as a log beside
// the progress that they began from, so that a merge counts each of them once; all else merges by the larger value.
#pragma once
#include "liveops/weekly_objectives/MissionKinds.h"
#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"
#include "liveops/weekly_objectives/WeeklyRewards.h"

namespace WeeklyObjectives::WeeklyObjectivesSorvanState {

using Week = WeeklyObjectivesData;
using Table = WeeklyObjectivesConfig;

// Either copy, and the table, may be none.
Week Merge(
    const Week* cloud, const Week* local, const std::string& instanceId, const DateTime& startUtc, const Table* table);
void ReconcileTokens(Week& week, const Table& table);       // never fewer than its claimed missions pay

inline constexpr const char* LeftLevel = "Left";  // in place of its difficulty: no result, it only breaks a row

// False: it has no id, or has counted already.
bool ApplyLevelOutcome(Week& week, const Table& table, bool won, const std::string& difficulty,
    const std::string& attemptId, int64_t utcTicks);
bool ApplyPurchaseTransaction(Week& week, const Table& table, const std::string& key);
void RebuildLevelOutcomeProgress(Week& week, const Table& table);
void RebuildPurchaseProgress(Week& week, const Table& table);
bool IsLevelOutcomeMission(std::string_view type);
bool IsAdvancedBy(std::string_view type, bool won, std::string_view difficulty);

// A week that began on the device alone goes on in the server's, if both have the same Monday and the same table.
bool IsSameLegacyWeek(const Week& legacy, const DateTime& startUtc);
bool HasEligibleLegacySave(const std::optional<Week>& legacy, const DateTime& startUtc);
bool ConfigurationsEquivalent(const Table& legacy, const Table& current);
void MergeLegacyProgress(Week& target, const Week& legacy, const Table& table, bool preserveExistingWinRows);

// None when nothing is owed.
std::optional<WeeklyPendingReward> CaptureUnclaimed(
    const std::string& instanceId, const Week& week, const Table& table);
// They may stand in any order.
bool RewardsEquivalent(
    const std::vector<WeeklyPendingReward>& expected, const std::vector<WeeklyPendingReward>& actual);

}
