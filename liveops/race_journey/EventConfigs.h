// Remote settings of the race and of the journey, which take turns by weekday.
#pragma once
#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

constexpr int MostWinsAskedFor = 100;  // by a stage or a race; each has a lid on its track

namespace GlimraRace {

struct GlimraRaceConfig {
    bool isActive = true;
    std::vector<int> minWin{70, 50, 36, 26, 20, 16, 12, 8, 6, 5};  // players left after each win, at least …
    std::vector<int> maxWin{90, 70, 55, 43, 33, 26, 20, 16, 12, 10};  // … and at most
    int totalParticipants = 100;
    int rewardAmount = 3000;  // coins that all who finish share
    int eventDuration = 1440;  // minutes from joining
    int failureCooldownDuration = 30;  // minutes until the next try
    int totalLevels = 10;  // wins in a row
    int unlockLevel = 100;
    int returnToMenu = 16;  // not read

    int TotalParticipants() const { return std::max(1, totalParticipants); }
    int RewardAmount() const { return std::max(0, rewardAmount); }
    int TotalLevels() const { return std::clamp(totalLevels, 0, MostWinsAskedFor); }
};

}

namespace GlimraJourney {

struct RewardItem {
    int coins = 0;
    std::string boosterType;
    int boosterAmount = 0;

    bool HasBooster() const { return !boosterType.empty() && boosterAmount > 0; }
};
struct StageRewardConfig {
    RewardItem lowReward, midReward, highReward;  // by the cards that match

    RewardItem Of(int symbol) const { return symbol == 2 ? highReward : symbol == 1 ? midReward : lowReward; }
};

int BoosterPlace(std::string_view boosterType);  // in the booster bar, from 0; −1: the name means none

struct GlimraJourneyConfig {
    bool isActive = false;
    int unlockLevel = 120;
    int eventDurationMinutes = 2880;
    std::vector<int> stageRequiredWins{4, 7, 10};  // won at the first try, in a row
    float probHigh = 10, probMid = 30, probLow = 60;  // weights of the cards
    int maxHighCards = 3, maxMidCards = 5, maxLowCards = 4;
    std::vector<StageRewardConfig> stageRewards;
    int introPopupLevelInterval = 5;  // wins before it asks again
    int introPopupDailyCap = 1;

    int TotalStages() const { return int(stageRequiredWins.size()); }
    int GetRequiredWinsForStage(int stage) const;
    StageRewardConfig GetStageReward(int stage) const;
    void PopulateDefaults();  // for whatever is missing or makes no sense
};

}
