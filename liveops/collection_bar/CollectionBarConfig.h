#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace CollectionBar {

// Tokens for a won level of one kind.
struct CollectionBarMissionConfigData {
    int missionIndex = 0;
    std::string type;                           // "WIN_EASY", "WIN_HARD", "WIN_VERY_HARD"
    int tokenReward = 0;
    std::string eventType;                      // not read
};
struct CollectionBarMilestoneConfigData {
    int milestoneIndex = 0;
    int tokensRequired = 0;                     // in all since the start of the run
    int coins = 0;
    int lives = 0;                              // minutes of endless ones
    int booster1 = 0, booster2 = 0, booster3 = 0;           // by place in the booster bar
    bool isGrandPrize = false;
};

// Rules of the collection bar: when it runs, what gives tokens, what they bring.
struct CollectionBarConfig {
    bool isActive = false;
    int unlockLevel = 80;
    bool weekdayEventEnabled = true, weekendEventEnabled = false;
    bool fixedDurationEnabled = true;           // windows of one length instead of weekdays and weekends
    int weekdayDurationDays = 3, weekendDurationDays = 2, fixedDurationDays = 4;
    int tokensEasyLevel = 4, tokensHardLevel = 8, tokensVeryHardLevel = 12;     // where no mission says it
    std::vector<CollectionBarMissionConfigData> missions;
    std::vector<CollectionBarMilestoneConfigData> milestones;

    void PopulateDefaults();                    // the built-in calendar, missions and milestones
    int GetTokensForWinMission(int difficulty) const;       // 0 easy, 1 medium, 2 hard, 3 very hard
    int GetTokensForDifficulty(int difficulty) const;
    int GetTokensForDifficulty(std::string_view difficulty) const;  // "easy", "hard", "very_hard" and their short forms
};

}
