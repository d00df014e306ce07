/*
 * Carries a stored race through joining, ending, claiming and the repair of a record just read,
 * and derives the shrinking field from its seed.
 */
#include "liveops/race_journey/race/GlimraRaceData.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "liveops/race_journey/EventConfigs.h"
#include <algorithm>
#include <climits>
#include <cmath>

RECORD_TABLE(GlimraRace::GlimraRaceData, FIELD(randomSeed), FIELD(endTime), FIELD(isStarted), FIELD(completedLevels),
    FIELD(reachedGoal), FIELD(isClaimed), FIELD(wasStarted), FIELD(lastPaused));

namespace GlimraRace {

void GlimraRaceData::ResetSeed() { randomSeed = Random::Range(0, INT_MAX); }

// Assigning a fresh value runs the constructor, so each race gets a new seed and loses the old
// wins and marks.
void GlimraRaceData::Start(int64_t newEndTime) {
    *this = {};
    endTime = newEndTime;
    isStarted = true;
}

void GlimraRaceData::End(int64_t newEndTime) {
    endTime = newEndTime;
    // Has to be worked out before isStarted is cleared on the next line.
    wasStarted = isStarted && !isClaimed;
    isStarted = false;
}

void GlimraRaceData::Claim() {
    isClaimed = true;
    wasStarted = false;
}

// The track has a lid for each win.
void GlimraRaceData::Repair() {
    completedLevels = std::clamp(completedLevels, 0, MostWinsAskedFor);
    if (reachedGoal < 0 || reachedGoal > completedLevels) reachedGoal = 0;
}

// Replays all rounds from the seed, so each step agrees with the ones before it. With min {60,
// 30}, max {80, 50} and draws of 50 and 25, the first round gives 60 + 0.5 * 20 = 70 and the
// second 30 + 0.25 * 20 = 35. The previous count caps the upper bound.
int GlimraRaceData::RemainParticipants(
    int simulatedLevel, const std::vector<int>& min, const std::vector<int>& max) const {
    const size_t wins = std::min({size_t(std::max(simulatedLevel, 0)), min.size(), max.size()});
    if (wins == 0) return 100;
    SeededRandom random(randomSeed);
    int count = max[0];
    for (size_t k = 0; k < wins; k++) {
        const float share = float(random.Next(100)) / 100, low = float(min[k]), high = float(std::min(max[k], count));
        const float above = share * (high - low);
        count = int(std::lrint(low + above));
    }
    return count;
}

}
