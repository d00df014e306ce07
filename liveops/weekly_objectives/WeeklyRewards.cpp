/*
 * Turns the settings of missions and chests into rewards, adds up what a week still owes, and
 * defines how a pending reward is stored. GetUnclaimedRewards goes through a table and sums what
 * RewardOf makes of each open mission and chest. The converters at the end accept older spellings
 * of a date but write a single one, so records are brought into that form when they are saved
 * again.
 */
#include "liveops/weekly_objectives/WeeklyRewards.h"
#include "engine/base/JsonValue.h"
#include "engine/base/StoredJson.h"
#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"
#include <algorithm>

// The quoted names are those in the saved records and differ from the fields, as "Lives" does from
// lifeMinutes. With a changed name, values saved earlier would no longer be found.
RECORD_TABLE(WeeklyObjectives::WeeklyPendingReward, FIELD_WITH(id, "Id", WeeklyObjectives::NullWhenEmpty),
    FIELD_AS(coins, "Coins"), FIELD_AS(lifeMinutes, "Lives"), FIELD_AS(booster1, "AddSlot"),
    FIELD_AS(booster2, "MoveBox"), FIELD_AS(booster3, "FillBox"),
    FIELD_WITH(cycleStartUtc, "CycleStartUtc", WeeklyObjectives::WeeklyRewardCycleStartUtcConverter),
    FIELD_AS(participationCount, "ParticipationCount"), FIELD_AS(totalTokens, "TotalTokens"),
    FIELD_AS(maxMilestone, "MaxMilestone"), FIELD_AS(delivery, "Delivery"),
    FIELD_WITH(deliveryToken, "DeliveryToken", WeeklyObjectives::NullWhenEmpty));

namespace WeeklyObjectives {

std::optional<EventRewardKind> RewardKindOf(std::string_view rewardType) {
    const auto found = std::ranges::find(RewardTypes, rewardType);
    if (found == std::end(RewardTypes)) return std::nullopt;
    // The position in RewardTypes is the value of the enum, so the two must keep the same order.
    return EventRewardKind(found - RewardTypes);
}

EventReward RewardOf(const WeeklyMissionConfigData& mission) {
    EventReward reward;
    // An unknown type adds nothing to the reward and raises no error.
    if (const auto kind = RewardKindOf(mission.rewardType)) reward.Of(*kind) = mission.rewardAmount;
    return reward;
}

EventReward RewardOf(const WeeklyMilestoneConfigData& chest) {
    // Filled by position: the order here must follow the fields of EventReward.
    return {chest.coins, chest.lives, chest.addSlot, chest.moveBox, chest.fillBox};
}

EventReward GetUnclaimedRewards(const WeeklyObjectivesData& week, const WeeklyObjectivesConfig& table) {
    EventReward owed;
    for (int day = 1; day <= int(table.days.size()); day++)
        for (const WeeklyMissionConfigData& mission : table.days[size_t(day - 1)].missions) {
            // Days count from 1, the vector from 0. A mission without a record owes nothing.
            const MissionProgressData* record = FindProgress(week.missionProgress, day, mission.missionIndex);
            if (record && record->IsClaimable(mission)) owed.Add(RewardOf(mission));
        }
    // Only tokens already credited count; those of the unclaimed missions above are not added
    // first.
    for (const WeeklyMilestoneConfigData& chest : table.milestones)
        if (chest.tokensRequired <= week.totalTokens && !week.HasClaimed(chest.milestoneIndex))
            owed.Add(RewardOf(chest));
    return owed;
}

int GetMaxMilestone(const WeeklyObjectivesConfig& table, int totalTokens) {
    int reached = 0;
    for (const WeeklyMilestoneConfigData& chest : table.milestones)
        if (chest.tokensRequired <= totalTokens) reached = chest.milestoneIndex;
    return reached;
}

// ---- stored forms

DateTime WeeklyRewardCycleStartUtcConverter::AsUtc(const DateTime& time) {
    // A local time is shifted to UTC; any other keeps its digits and is only marked as UTC.
    return time.Kind() == DateKind::Local ? time.ToUtc() : time.As(DateKind::Utc);
}

DateTime WeeklyRewardCycleStartUtcConverter::ReadJson(const JsonValue& json) {
    if (json.IsNull()) return {};
    std::optional<DateTime> time = DateTime::TryParseIso(json.AsText());
    // Later patterns are tried only while nothing has fitted.
    for (const char* pattern :
        {"yyyy-MM-dd HH:mm:ss", "yyyy-MM-dd HH:mm:ss.FFFFFFF", "dd.MM.yyyy H:mm:ss", "M/d/yyyy h:mm:ss tt"})
        if (!time) time = DateTime::TryParseExact(json.AsText(), pattern);
    if (time) return AsUtc(*time);
    throw JsonSerializationException(
        "Weekly reward CycleStartUtc must be an ISO date, dd.MM.yyyy H:mm:ss, or M/d/yyyy h:mm:ss tt.");
}

JsonValue WeeklyRewardCycleStartUtcConverter::WriteJson(const DateTime& time) { return AsUtc(time).ToText(); }

std::string NullWhenEmpty::ReadJson(const JsonValue& json) {
    return json.IsNull() ? "" : FromStoredJson<std::string>(json);
}
JsonValue NullWhenEmpty::WriteJson(const std::string& text) { return text.empty() ? JsonValue() : JsonValue(text); }

// Stricter than the converter: it reads ISO dates only, and answers nullopt instead of throwing.
std::optional<DateTime> ParseCycleStart(std::string_view text) {
    const std::optional<DateTime> time = DateTime::TryParseIso(text);
    if (!time) return std::nullopt;
    return WeeklyRewardCycleStartUtcConverter::AsUtc(*time);
}

}
