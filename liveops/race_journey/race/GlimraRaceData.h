#pragma once
#include <cstdint>
#include <vector>

namespace GlimraRace {

// The player's race, as stored. The screens work on copies.
struct GlimraRaceData {
    int randomSeed = 0;  // of the simulated field; also names the prize's receipt
    int64_t endTime = 0;  // Unix seconds: the deadline while it runs, afterwards the end of the cooldown
    bool isStarted = false;
    int completedLevels = 0;
    int reachedGoal = 0;  // the wins that this race asked for, once they are there
    bool isClaimed = false;
    bool wasStarted = false;  // it ended without a prize, and the player hasn't been told yet
    bool lastPaused = false;  // minimised in a level; still so at the next start, the race is lost

    GlimraRaceData() { ResetSeed(); }
    void ResetSeed();
    void Start(int64_t newEndTime);
    void End(int64_t newEndTime);
    void Claim();
    void Repair();  // of a record that was just read
    GlimraRaceData Clone() const { return *this; }

    // How many are still in the race after so many wins; the same for a seed on every device.
    int RemainParticipants(int simulatedLevel, const std::vector<int>& min, const std::vector<int>& max) const;
    int RemainParticipants(const std::vector<int>& min, const std::vector<int>& max) const {
        return RemainParticipants(completedLevels, min, max);
    }
};

}
