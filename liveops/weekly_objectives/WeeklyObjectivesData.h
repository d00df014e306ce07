// The player's week as it is stored.
#pragma once
#include "liveops/foundation/LiveOpsRewards.h"
#include <string>
#include <vector>

namespace WeeklyObjectives {

struct WeeklyMissionConfigData;

using WeeklyRewardDeliveryState = Zubrik::LiveOpsRewards::LiveOpsRewardDeliveryState;

struct MissionProgressData {
    int dayIndex = 0;                           // the day's place in the table, from 1
    int missionIndex = 0;
    int currentProgress = 0;
    bool isClaimed = false;

    bool IsClaimable(const WeeklyMissionConfigData& mission) const;     // done, and not yet claimed
};

// One level's result in a week that a server runs.
struct LevelOutcomeReceiptData {
    std::string attemptId;
    bool won = false;
    std::string difficulty;
    int64_t occurredUtcTicks = 0;
};

// Base of what is owed to the player and must be paid exactly once.
struct OwedReward : Zubrik::LiveOpsRewards::ILiveOpsRewardDeliveryRecord {
    WeeklyRewardDeliveryState delivery = WeeklyRewardDeliveryState::Pending;
    std::string deliveryToken;

    WeeklyRewardDeliveryState DeliveryState() const override { return delivery; }
    void SetDeliveryState(WeeklyRewardDeliveryState state) override { delivery = state; }
    const std::string& DeliveryToken() const override { return deliveryToken; }
    void SetDeliveryToken(const std::string& token) override { deliveryToken = token; }
};

// All of one kind that was earned in a past week and never claimed.
struct WeeklyLocalPendingReward final : OwedReward {
    std::string id;
    std::string rewardType;
    int amount = 0;
    std::string sourceCycleStartDateStr;
    int sourceParticipationCount = 0, sourceTotalTokens = 0, sourceMaxMilestone = 0;
};

struct WeeklyObjectivesData {
    std::string cycleStartDateStr;              // empty: no week yet
    std::string cycleConfigJson;                // the table that the week began with; its rollover pays from it
    std::string sorvanInstanceId;
    int totalTokens = 0;                        // of claimed missions only
    bool hasSeenTutorial = false;
    bool isStarted = false;                     // the player takes part in this week
    std::vector<MissionProgressData> missionProgress;
    std::vector<std::string> loginDates;
    std::vector<int> claimedMilestones;
    int participationCount = 0;

    // In a week that a server runs: what happened, and the progress that it is replayed on.
    std::vector<std::string> appliedLevelReceiptIds, appliedPurchaseTransactionKeys;
    std::vector<MissionProgressData> purchaseMissionBaseline, levelOutcomeBaseline;
    std::vector<LevelOutcomeReceiptData> levelOutcomeReceipts;

    std::vector<WeeklyLocalPendingReward> localPendingRewards;      // paid ones stay, as the history

    void ResetProgress();                       // seven days of five, whatever the table holds
    bool HasClaimed(int milestoneIndex) const;
};

// The first record of that mission in a list, or none.
template <class List> auto* FindProgress(List& list, int dayIndex, int missionIndex) {
    for (auto& record : list)
        if (record.dayIndex == dayIndex && record.missionIndex == missionIndex) return &record;
    return decltype(list.data())();
}
MissionProgressData& GetOrCreateProgress(WeeklyObjectivesData& week, int dayIndex, int missionIndex);

}
