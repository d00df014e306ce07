/*
 * Gives the quest's records the field names they are known by outside the code, and derives the
 * fields of a run that follow from others. SetState settles claimed and earnedReward; the survivor
 * count hangs on step and list, so RefreshSurvivors has to follow a change of either.
 */
#include "backend/liveops/lava_quest/LavaQuestData.h"

#include "engine/base/TypeTable.h"

RECORD_TABLE(Nakama::LavaQuest::LavaQuestRun, FIELD_AS(runId, "RunId"), FIELD_AS(currentStep, "CurrentStep"),
    FIELD_AS(currentSurvivors, "CurrentSurvivors"), FIELD_AS(state, "State"), FIELD_AS(claimed, "Claimed"),
    FIELD_AS(prize, "Prize"), FIELD_AS(survivorsPerStep, "SurvivorsPerStep"), FIELD_AS(earnedReward, "EarnedReward"),
    FIELD_AS(resurrectCount, "ResurrectCount"));
RECORD_TABLE(Nakama::LavaQuest::LavaQuestResurrectSettings, FIELD_AS(maxResurrect, "MaxResurrect"));
RECORD_TABLE(Nakama::LavaQuest::LavaQuestRunFailuresConfig, FIELD_AS(maxFailures, "MaxFailures"),
    FIELD_AS(failureCooldownSeconds, "FailureCooldownSeconds"));
RECORD_TABLE(Nakama::LavaQuest::LavaQuestInfo, FIELD_AS(currentCycleTiming, "CurrentCycleTiming"),
    FIELD_AS(totalLevels, "TotalLevels"), FIELD_AS(totalParticipants, "TotalParticipants"), FIELD_AS(prize, "Prize"),
    FIELD_AS(tags, "Tags"), FIELD_AS(resurrectSettings, "ResurrectSettings"), FIELD_AS(failureConfig, "FailureConfig"));
RECORD_TABLE(Nakama::LavaQuest::LavaQuestData, FIELD_AS(run, "Run"), FIELD_AS(cooldown, "Cooldown"),
    FIELD_AS(startedCount, "StartedCount"), FIELD_AS(info, "Info"));

namespace Nakama::LavaQuest {

void LavaQuestRun::SetState(LavaQuestRunState newState) {
    state = newState;
    // State is assigned first because HasWon reads it. Won and Claimed both give the prize, so
    // claiming keeps the reward; other states empty it. The prize must be filled in before a
    // winning state is set.
    claimed = state == LavaQuestRunState::Claimed;
    if (HasWon()) earnedReward = prize;
    else earnedReward.clear();
}

void LavaQuestRun::RefreshSurvivors() {
    // With survivors {100, 60, 25}, step 1 gives 60, while step 3 or -1 gives 0 instead of reading
    // outside the list.
    currentSurvivors =
        currentStep >= 0 && currentStep < int(survivorsPerStep.size()) ? survivorsPerStep[currentStep] : 0;
}

}
