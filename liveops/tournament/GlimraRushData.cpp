#include "liveops/tournament/GlimraRushData.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include <algorithm>

RECORD_TABLE(GlimraRush::GlimraRushPlayer, FIELD(name), FIELD(score), FIELD(isRealPlayer), FIELD(botDifficulty),
    FIELD(botTargetScore));
RECORD_TABLE(GlimraRush::GlimraRushData, FIELD(endTime), FIELD(isStarted), FIELD(inCooldown),
    FIELD(currentMultiplierIndex), FIELD(awaitingBaselineWinAfterStreakReset), FIELD(tokens), FIELD(claimedMilestones),
    FIELD(hasSeenTutorial), FIELD(isFinishedPendingClaim), FIELD(leaderboard));

namespace GlimraRush {

void GlimraRushData::Start(int64_t endTimeUnix) {
    const bool knowsTheRules = hasSeenTutorial;
    *this = {};
    endTime = endTimeUnix;
    hasSeenTutorial = knowsTheRules;
    Preferences::DeleteKey(LocalLastSeenTokensKey);
    SaveOrLog();
}

void GlimraRushData::End(int64_t endTimeUnix, bool toCooldown) {
    endTime = endTimeUnix;
    isStarted = false;
    inCooldown = toCooldown;
    currentMultiplierIndex = 0;
}

bool GlimraRushData::HasClaimed(int milestoneIndex) const {
    return std::ranges::find(claimedMilestones, milestoneIndex) != claimedMilestones.end();
}

}
