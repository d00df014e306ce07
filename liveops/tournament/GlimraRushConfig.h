#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace GlimraRush {

struct MilestoneData {
    int milestoneIndex = 0;
    int tokensRequired = 0;                     // after the milestone before
    int coins = 0;
    int booster1 = 0, booster2 = 0, booster3 = 0;           // by place in the booster bar
    int lives = 0;                              // minutes of endless ones
};
struct LeaderboardRewardData {
    int minRank = 0, maxRank = 0;
    int coins = 0;
    int booster1 = 0, booster2 = 0, booster3 = 0;
    int lives = 0;
};

// Rules of the win-streak tournament.
struct GlimraRushConfig {
    bool isActive = true;
    int unlockLevel = 90;
    int eventDuration = 1440;                   // minutes
    int cooldownDuration = 1440;                // not read
    std::vector<int> multipliers{1, 5, 10, 20, 100};        // of the tokens, by wins in a row
    int baseTokensPerWin = 1;
    std::vector<MilestoneData> milestones;
    std::vector<LeaderboardRewardData> leaderboardRewards;  // the first that holds a rank counts
    std::vector<std::string> botNames;

    void PopulateDefaults();                    // the built-in milestones, rewards and names
    void PopulateDefaultLeaderboardRewards();
};

}
