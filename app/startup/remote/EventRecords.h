// Remote settings of the daily missions, and of the weekdays on which race and journey take turns.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct RemoteEnableQuest {
    int QuestID = 0;                            // of the missions that are on
};
struct RemoteQuest {
    std::string QuestDataJson;                  // text of a QuestData
};

enum class QuestRewardType : int32_t { Coin, ExtraSlot, MoveBlockedBucket, FillABucket };

struct QuestReward {
    QuestRewardType rewardType = QuestRewardType::Coin;
    int rewardAmount = 1;
};

struct Quest {
    std::string title;
    int levelWinsRequired = 1, levelWinsAchieved = 0;
    std::vector<QuestReward> rewards;
    bool IsClaim = false;

    bool IsCompleted() const { return levelWinsAchieved >= levelWinsRequired; }
    bool IsDue() const { return IsCompleted() && !IsClaim; }
};

// The prize for winning levels in a row.
struct Streak {
    int levelWinsRequired = 1, levelWinsAchieved = 0;
    std::vector<QuestReward> rewards;
    bool IsClaim = false;

    bool IsCompleted() const { return levelWinsAchieved >= levelWinsRequired; }
    bool IsDue() const { return IsCompleted() && !IsClaim; }
};

// The daily missions. Times are UTC by the device clock; a text that is no time gives 0, as if it had passed long ago.
struct QuestData {
    int returnToMainMenu = 16;                  // from this level on a win leads to the main menu
    bool IsQuestAvailable = false;
    int lockedByLevel = 20;
    std::string QuestName = "Daily Mission";
    int QuestID = 1;
    int64_t QuestIdDay = 0;                     // Unix seconds of the end of the mission day
    std::string QuestStartDate = "2026-01-01", QuestEndDate = "2026-01-30";
    std::string QuestStartTime = "00:00:00", QuestEndTime = "23:59:59";
    std::vector<Quest> Quests;
    struct Streak Streak;

    QuestData Clone() const { return *this; }   // with missions and a streak of its own
    static int64_t TimeStampUTCNow();
    static std::string DateFormatUTCNow();      // "2026-01-30"
    static std::string TimeFormatUTCNow();      // "23:59:59"
    static std::string DateTimeFormatUTCNow();
    int64_t QuestStartOfDayInSeconds() const;
    int64_t QuestEndOfDayInSeconds() const;     // tomorrow when the day's end lies before its start
    int64_t QuestEndDateInSeconds() const;
    int64_t QuestEndOfStoredDayInSeconds() const;
};

struct RemoteGlimraRushAB {
    bool isGroupB = false;                      // the tournament runs for this player
};
struct RemoteGlimraRushConfig {
    std::string jsonGlimraRushConfig;           // text of a GlimraRushConfig
};

struct RemoteWeeklyObjectivesStatus {           // wins over the same fields of the configuration
    bool isActive = true;
    int unlockLevel = 30;
};
struct RemoteWeeklyObjectivesConfig {
    std::string jsonWeeklyObjectivesConfig;     // text of a WeeklyObjectivesConfig
};

struct RemoteCollectionBarStatus {              // wins over the same fields of the configuration
    bool isActive = false;
    int unlockLevel = 80;
};
struct RemoteCollectionBarConfig {
    std::string jsonCollectionBarConfig;        // text of a CollectionBarConfig
};

struct RemoteGlimraJourneyStatus {  // wins over the same fields of the configuration
    bool isActive = false;
    int unlockLevel = 120;
};
struct RemoteGlimraJourneyConfig {
    std::string jsonGlimraJourneyConfig;  // text of a GlimraJourneyConfig
};

struct RemoteLiveOpsRotation {
    std::string jsonLiveOpsRotation;            // text of a LiveOpsRotationConfig
};

struct LiveOpsRotationConfig {
    bool isRotationEnabled = false;
    std::vector<std::string> glimraRaceDays{"Monday", "Tuesday", "Wednesday"};
    std::vector<std::string> glimraJourneyDays{"Friday", "Saturday", "Sunday"};

    void PopulateDefaults();                    // for lists that are empty
    bool IsDayConfiguredForRace(std::string_view day) const;            // "monday" is the same as " Monday "
    bool IsDayConfiguredForJourney(std::string_view day) const;
};
