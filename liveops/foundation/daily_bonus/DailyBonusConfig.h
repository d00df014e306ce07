#pragma once
#include <string>
#include <vector>

// Rules of the daily bonus, one card a day picked from a grid, and whether today's is taken. The hub keeps the one in
// use.
struct DailyBonusConfig {
    static constexpr const char* LIVE_OPS_NAME = "daily_bonus";
    static constexpr const char* PARTICIPATE_COUNT_SAVE_NAME = "DailyBonusParticipateCount";
    static constexpr const char* LAST_PRIZE_DATE_SAVE_NAME = "DailyBonusLastPrizeDate";

    bool isEnabled = false;
    int unlockLevel = 10;
    int gridSize = 9;
    bool isRevealAll = true;  // the other cards turn after the pick
    // KIND_AMOUNT: l lives, il minutes of endless ones, c coins, b1 to b3 boosters
    std::vector<std::string> rewards{"l_30", "l_10", "l_10", "c_50", "c_50", "b1_1", "b1_1", "b2_1", "b3_1"};
    bool isReroll = true;  // another layout at each opening
    int popupPriority = 100;  // not read

    static const DailyBonusConfig* InUse();  // none before the start-up has applied it
    bool HasBoxes() const { return gridSize > 0 && !rewards.empty(); }
    std::vector<std::string> Deal() const;  // the rewards in the order of the cards
    bool IsLockedByLevel() const;

    static int ParticipateCount();  // picks so far
    static std::string LastPrizeDate();
    static bool IsTodayPrizeTaken();  // false while the clock isn't trusted
    static void PrizeTaken();
    static void DEBUG_ClearPrizeTaken();
};
