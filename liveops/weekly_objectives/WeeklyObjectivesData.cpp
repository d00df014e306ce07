#include "liveops/weekly_objectives/WeeklyObjectivesData.h"
#include "engine/base/TypeTable.h"
#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"
#include <algorithm>

RECORD_TABLE(WeeklyObjectives::MissionProgressData, FIELD(dayIndex), FIELD(missionIndex), FIELD(currentProgress),
    FIELD(isClaimed));
RECORD_TABLE(WeeklyObjectives::LevelOutcomeReceiptData, FIELD(attemptId), FIELD(won), FIELD(difficulty),
    FIELD(occurredUtcTicks));
RECORD_TABLE(WeeklyObjectives::WeeklyLocalPendingReward, FIELD(id), FIELD(rewardType), FIELD(amount),
    FIELD(sourceCycleStartDateStr), FIELD(sourceParticipationCount), FIELD(sourceTotalTokens),
    FIELD(sourceMaxMilestone), FIELD(delivery), FIELD(deliveryToken));
RECORD_TABLE(WeeklyObjectives::WeeklyObjectivesData, FIELD(cycleStartDateStr), FIELD(cycleConfigJson),
    FIELD(sorvanInstanceId), FIELD(totalTokens), FIELD(hasSeenTutorial), FIELD(isStarted), FIELD(missionProgress),
    FIELD(loginDates), FIELD(claimedMilestones), FIELD(participationCount), FIELD(appliedLevelReceiptIds),
    FIELD(appliedPurchaseTransactionKeys), FIELD(purchaseMissionBaseline), FIELD(levelOutcomeBaseline),
    FIELD(levelOutcomeReceipts), FIELD(localPendingRewards));

namespace WeeklyObjectives {

bool MissionProgressData::IsClaimable(const WeeklyMissionConfigData& mission) const {
    return !isClaimed && currentProgress >= mission.target;
}

void WeeklyObjectivesData::ResetProgress() {
    missionProgress.clear();
    for (int day = 1; day <= 7; day++)
        for (int mission = 1; mission <= 5; mission++) missionProgress.push_back({day, mission});
}

bool WeeklyObjectivesData::HasClaimed(int milestoneIndex) const {
    return std::ranges::count(claimedMilestones, milestoneIndex) > 0;
}

MissionProgressData& GetOrCreateProgress(WeeklyObjectivesData& week, int dayIndex, int missionIndex) {
    if (MissionProgressData* record = FindProgress(week.missionProgress, dayIndex, missionIndex)) return *record;
    return week.missionProgress.emplace_back(MissionProgressData{dayIndex, missionIndex});
}

}
