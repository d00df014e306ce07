#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace GlimraRush {

constexpr const char* LocalLastSeenTokensKey = "GlimraRushLastSeenTokens";

// A row of the leaderboard.
struct GlimraRushPlayer {
    std::string name;
    int score = 0;
    bool isRealPlayer = false;
    std::string botDifficulty;
    int botTargetScore = 0;  // at the season's end
};

// The player's season, as stored.
struct GlimraRushData {
    int64_t endTime = 0;  // Unix seconds, a UTC midnight
    bool isStarted = false;  // the player has joined
    bool inCooldown = false;
    int currentMultiplierIndex = 0;
    bool awaitingBaselineWinAfterStreakReset = false;  // the next win stays on the lowest step
    int tokens = 0;
    std::vector<int> claimedMilestones;
    bool hasSeenTutorial = false;  // outlasts seasons
    bool isFinishedPendingClaim = false;
    std::vector<GlimraRushPlayer> leaderboard;  // best first

    void Start(int64_t endTimeUnix);  // a season that nobody has joined; forgets the progress last seen
    void End(int64_t endTimeUnix, bool toCooldown);  // tokens, claims and leaderboard stay for the claim
    bool HasClaimed(int milestoneIndex) const;
};

// Simulated players of one strength. Each aims at the target times a factor of its own.
struct BotBand {
    const char* difficulty;
    int count, targetScore;
    float minFactor, maxFactor;
};
constexpr BotBand BotBands[] = {{"VeryHard", 3, 733, 1.0f, 1.2f}, {"Hard", 5, 625, 0.9f, 1.0f},
    {"Medium", 6, 529, 0.6f, 0.8f}, {"Easy", 6, 370, 0.4f, 0.6f}, {"Filler", 9, 150, 0.2f, 0.4f}};

}
