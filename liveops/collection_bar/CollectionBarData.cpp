/*
 * Holds the saved state of a run and builds the claims that pay its milestones. A new run replaces
 * the whole record apart from what outlasts runs. A claim adds up the rewards of one or more
 * milestones and is stamped with a run id, by which the payment later finds the run it belongs to.
 */
#include "liveops/collection_bar/CollectionBarData.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "liveops/collection_bar/CollectionBarManager.h"
#include <algorithm>

RECORD_TABLE(CollectionBar::CollectionBarMissionProgressData, FIELD(missionIndex), FIELD(type), FIELD(currentProgress));
RECORD_TABLE(CollectionBar::CollectionBarData, FIELD(runId), FIELD(eventType), FIELD(cycleStartUnix),
    FIELD(cycleEndUnix), FIELD(tokens), FIELD(pendingLevelTokens), FIELD(hasSeenFtue), FIELD(hasSeenOnboardingTutorial),
    FIELD(seasonStartPopupShownSeasonId), FIELD(onboardingCompletedSeasonId), FIELD(isJoined),
    FIELD(participationCount), FIELD(missionProgress), FIELD(grantedMilestones), FIELD(pendingClaimMilestones));

namespace CollectionBar {

bool CollectionBarData::HasGranted(int milestoneIndex) const {
    return std::ranges::count(grantedMilestones, milestoneIndex) > 0;
}

void CollectionBarData::ResetForNewRun(
    std::string newRunId, std::string newEventType, int64_t startUnix, int64_t endUnix) {
    // Whatever isn't copied below falls back to its default, so a new field ends with the run
    // unless it is carried over here.
    CollectionBarData fresh;
    fresh.runId = std::move(newRunId);
    fresh.eventType = std::move(newEventType);
    fresh.cycleStartUnix = startUnix;
    fresh.cycleEndUnix = endUnix;
    fresh.hasSeenOnboardingTutorial = hasSeenOnboardingTutorial;
    fresh.participationCount = participationCount;
    *this = std::move(fresh);
    // The last seen count lies outside the record, so replacing the record doesn't clear it.
    Preferences::DeleteKey(LastSeenTokensKey);
    SaveOrLog();
}

// Without a manager the run id stays empty.
static CollectionBarRewardData EmptyClaim() {
    CollectionBarRewardData claim;
    if (CollectionBarManager::instance) claim.runId = CollectionBarManager::instance->GetCurrentSeasonId();
    return claim;
}

CollectionBarRewardData CollectionBarRewardData::FromMilestone(const Milestone* milestone) {
    CollectionBarRewardData claim = EmptyClaim();
    // A null milestone gives a claim that names none and pays nothing, yet still carries the run
    // id.
    if (!milestone) return claim;
    claim.milestoneIndex = milestone->milestoneIndex;
    claim.Add(RewardOf(*milestone));
    return claim;
}

// Leaves milestoneIndex at -1; the milestones are named in the list alone.
CollectionBarRewardData CollectionBarRewardData::Combine(const std::vector<Milestone>& milestones) {
    CollectionBarRewardData claim = EmptyClaim();
    for (const Milestone& milestone : milestones) {
        claim.milestoneIndices.push_back(milestone.milestoneIndex);
        claim.Add(RewardOf(milestone));
    }
    return claim;
}

std::vector<int> CollectionBarRewardData::NamedMilestones() const {
    // Joins both ways of naming. A combined claim of 1 and 2 starts as {-1, 1, 2}, and the erase
    // below leaves {1, 2}.
    std::vector<int> named{milestoneIndex};
    named.insert(named.end(), milestoneIndices.begin(), milestoneIndices.end());
    std::erase_if(named, [](int index) { return index < 0; });
    return named;
}

std::string ListText(const std::vector<int>& numbers) {
    std::string text;
    for (int number : numbers) text += (text.empty() ? "" : ",") + std::to_string(number);
    return text;
}

}
