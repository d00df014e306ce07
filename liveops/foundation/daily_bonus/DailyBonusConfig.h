#pragma once
#include <string>
#include <vector>

// Rules of the daily bonus: one card a day, picked from a grid.
struct DailyBonusConfig {
    bool isEnabled = false;
    int unlockLevel = 10;
    int gridSize = 9;
    bool isRevealAll = true;                    // the other cards turn after the pick
    std::vector<std::string> rewards{"l_30", "l_10", "l_10", "c_50", "c_50", "b1_1", "b1_1", "b2_1",
        "b3_1"};   // KIND_AMOUNT: l lives, il minutes of endless ones, c coins, b1 to b3 boosters
    bool isReroll = true;                       // another layout at each opening
    int popupPriority = 100;                    // not read
};
