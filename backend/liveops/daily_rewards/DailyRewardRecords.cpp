/*
 * Names the fields under which the data cache and the claim journal are stored, and merges a
 * journal read late with the claims noted before it was read.
 */
#include "backend/liveops/daily_rewards/DailyRewardRecords.h"

#include "engine/base/TypeTable.h"
#include <algorithm>

RECORD_TABLE(Nakama::DailyRewards::DailyRewardStreakData, FIELD_AS(status, "Status"),
    FIELD_AS(streakLength, "StreakLength"), FIELD_AS(currentCycleTiming, "CurrentCycleTiming"));
RECORD_TABLE(Nakama::DailyRewards::DailyRewardTrackGoal, FIELD_AS(status, "Status"), FIELD_AS(stepNum, "StepNum"),
    FIELD_AS(rewards, "Rewards"));
RECORD_TABLE(Nakama::DailyRewards::DailyRewardTrack, FIELD_AS(trackId, "TrackId"), FIELD_AS(currentStep, "CurrentStep"),
    FIELD_AS(steps, "Steps"), FIELD_AS(participationCount, "ParticipationCount"));
RECORD_TABLE(Nakama::DailyRewards::DailyRewardData, FIELD_AS(streak, "Streak"), FIELD_AS(tracks, "Tracks"));
TYPE_TABLE(Nakama::DailyRewards::DailyRewardDataCache, Nakama::StorageObject,
    FIELD_AS(dataByContainerId, "DataByContainerId"));

RECORD_TABLE(Nakama::DailyRewards::PendingClaim, FIELD_AS(containerId, "ContainerId"), FIELD_AS(trackId, "TrackId"),
    FIELD_AS(stepNum, "StepNum"));
// The list settled is left out, as it only serves Merge.
TYPE_TABLE(Nakama::DailyRewards::PendingDailyRewardClaimsCache, Nakama::StorageObject, FIELD_AS(claims, "Claims"));

namespace Nakama::DailyRewards {

void PendingDailyRewardClaimsCache::Add(const PendingClaim& claim) {
    // A claim that is sent again keeps its one entry.
    if (!std::ranges::count(claims, claim)) claims.push_back(claim);
}

void PendingDailyRewardClaimsCache::Merge(const StorageObject& stored, StorageObject& noted) {
    auto& journal = static_cast<PendingDailyRewardClaimsCache&>(noted);
    // Emptied first, so that stored claims come before later ones. With stored A, B, noted C, A
    // and settled B, the result is A, C.
    const std::vector<PendingClaim> later = std::exchange(journal.claims, {});
    for (const PendingClaim& claim : static_cast<const PendingDailyRewardClaimsCache&>(stored).claims)
        if (!std::ranges::count(journal.settled, claim)) journal.Add(claim);
    // Not checked against settled: RemovePendingClaim erased what was settled, so an equal claim
    // found here was noted anew and must stay.
    for (const PendingClaim& claim : later) journal.Add(claim);
}

}
