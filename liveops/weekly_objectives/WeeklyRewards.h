// What missions and chests pay.
#pragma once
#include "engine/base/DateTime.h"
#include "liveops/foundation/ui/EventReward.h"
#include "liveops/weekly_objectives/WeeklyObjectivesData.h"

class JsonValue;

namespace WeeklyObjectives {

struct WeeklyMilestoneConfigData;
struct WeeklyObjectivesConfig;

// As tables name them, in the order of EventRewardKind, which is the order in which they are paid.
inline constexpr const char* RewardTypes[] = {"Coins", "Life", "AddSlot", "MoveBox", "FillBox"};
std::optional<EventRewardKind> RewardKindOf(std::string_view rewardType);       // none for "None" and unknown ones

inline const char* RewardTypeOf(EventRewardKind kind) { return RewardTypes[int(kind)]; }
EventReward RewardOf(const WeeklyMissionConfigData& mission);
EventReward RewardOf(const WeeklyMilestoneConfigData& chest);

// Done missions and reached chests that weren't claimed. The tokens of such missions count for nothing.
EventReward GetUnclaimedRewards(const WeeklyObjectivesData& week, const WeeklyObjectivesConfig& table);
int GetMaxMilestone(const WeeklyObjectivesConfig& table, int totalTokens);      // 0: none is reached

// A reward with the week that it comes from: an entry of the journal that a server keeps.
struct WeeklyPendingReward final : OwedReward, EventReward {
    std::string id;                             // the week's instance, or one claim
    DateTime cycleStartUtc;
    int participationCount = 0, totalTokens = 0, maxMilestone = 0;
};

// Reads every form in which a build has ever stored a week's start; none is shifted by the device's zone.
struct WeeklyRewardCycleStartUtcConverter {
    static DateTime ReadJson(const JsonValue& json);        // throws JsonSerializationException
    static JsonValue WriteJson(const DateTime& time);
    static DateTime AsUtc(const DateTime& time);
};

// For stored texts that are null while they aren't set.
struct NullWhenEmpty {
    static std::string ReadJson(const JsonValue& json);
    static JsonValue WriteJson(const std::string& text);
};

std::optional<DateTime> ParseCycleStart(std::string_view text);                 // in UTC

}
