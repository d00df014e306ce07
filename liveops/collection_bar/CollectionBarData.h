#pragma once
#include "liveops/collection_bar/CollectionBarConfig.h"
#include "liveops/foundation/ui/EventReward.h"

namespace CollectionBar {

using Milestone = CollectionBarMilestoneConfigData;

struct CollectionBarMissionProgressData {
    int missionIndex = 0;
    std::string type;
    int currentProgress = 0;
};

// Where the player stands in the present run, as it is saved.
struct CollectionBarData {
    std::string runId;  // "Run-20260105"
    std::string eventType;  // "fixed", "weekday", "weekend"
    int64_t cycleStartUnix = 0, cycleEndUnix = 0;  // both 0 once the window has closed
    int tokens = 0;
    int pendingLevelTokens = 0;  // of missions in the level being played; only a win pays them
    bool hasSeenFtue = false;
    bool hasSeenOnboardingTutorial = false;  // outlasts the run
    std::string seasonStartPopupShownSeasonId, onboardingCompletedSeasonId;
    bool isJoined = false;
    int participationCount = 0;  // outlasts the run
    std::vector<CollectionBarMissionProgressData> missionProgress;
    std::vector<int> grantedMilestones, pendingClaimMilestones;  // by milestoneIndex

    static constexpr const char* LastSeenTokensKey = "CollectionBarLastSeenTokens";

    bool HasGranted(int milestoneIndex) const;
    void ResetForNewRun(std::string newRunId, std::string newEventType, int64_t startUnix, int64_t endUnix);
};

// What one claim pays: a milestone, or several at once.
struct CollectionBarRewardData : EventReward {
    int milestoneIndex = -1;
    std::vector<int> milestoneIndices;
    std::string titleOverride, subtitleOverride;
    bool grantOnClaim = true;
    std::string runId;  // in which it was reached: its popup may stay open into the next one

    static CollectionBarRewardData FromMilestone(const Milestone* milestone);
    static CollectionBarRewardData Combine(const std::vector<Milestone>& milestones);

    bool HasAnyReward() const { return !IsEmpty(); }
    std::vector<int> NamedMilestones() const;
};

std::string ListText(const std::vector<int>& numbers);  // "1,2,5"

}
