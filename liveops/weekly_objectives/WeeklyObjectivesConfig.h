#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace WeeklyObjectives {

struct WeeklyMissionConfigData {
    int missionIndex = 0;                       // from 1, its place in the day
    std::string type;                           // "WIN_LEVELS", "USE_BOOSTERS", …
    int target = 0;
    int tokens = 0;                             // towards the chests
    std::string rewardType;                     // "None", "Coins", "Life", "AddSlot", "MoveBox", "FillBox"
    int rewardAmount = 0;                       // pieces, or minutes of endless lives

    bool operator==(const WeeklyMissionConfigData&) const = default;
};
struct WeeklyDayConfigData {
    int dayIndex = 0;                           // 1 is Monday
    std::vector<WeeklyMissionConfigData> missions;

    bool operator==(const WeeklyDayConfigData&) const = default;
};
struct WeeklyMilestoneConfigData {
    int milestoneIndex = 0;
    int tokensRequired = 0;                     // in all since Monday
    int coins = 0;
    int lives = 0;                              // minutes of endless ones
    int addSlot = 0, moveBox = 0, fillBox = 0;  // boosters, by place in the booster bar

    bool operator==(const WeeklyMilestoneConfigData&) const = default;
};

// The weekly missions: seven days of five, and four chests.
struct WeeklyObjectivesConfig {
    bool isActive = true;
    int unlockLevel = 30;
    std::vector<WeeklyDayConfigData> days;      // a day's place is its number
    std::vector<WeeklyMilestoneConfigData> milestones;

    void PopulateDefaults();                    // the built-in days and chests
    const WeeklyMissionConfigData* FindMission(int day, int missionIndex) const;  // the day's place, from 1; or none
};

}
