/*
 * Picks the one running week out of the server's instance list and turns its JSON into a table
 * that the game can play. TryResolve selects the container, finds the config that belongs to it
 * and hands the text to TryParse, which checks the raw JSON before it fills the typed table. Each
 * refusal goes through Fail, so the first problem found becomes the error text and nothing is
 * repaired or guessed.
 */
#include "liveops/weekly_objectives/server/WeeklyObjectivesSorvanConfig.h"
#include "engine/base/Format.h"
#include "engine/base/Json.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Text.h"
#include "liveops/weekly_objectives/MissionKinds.h"
#include "liveops/weekly_objectives/WeeklyRewards.h"

namespace WeeklyObjectives {

namespace {

bool Fail(std::string message, std::string& error) {
    error = std::move(message);
    return false;
}

// No rule takes a negative number, so what is missing, too large or no integer is one.
int Integer(const JsonValue& object, const char* member) {
    // A target written as the string "5" also ends at -1. As a missing number differs from zero
    // here, a mission may give 0 tokens but may not leave them out.
    return object[member].GetKind() == JsonValue::Kind::Integer ? object[member].AsInt(-1) : -1;
}
bool IsListOf(const JsonValue& value, int count) { return value.IsList() && value.Count() == count; }

bool IsKnownKind(std::string_view type) {
    using namespace MissionKinds;
    const Kinds groups[] = {Login, Play, Win, Row, Hard, VeryHard, AnyBooster, BoosterAt[0], BoosterAt[1], BoosterAt[2],
        Earn, Spend, Purchase, Video, Multiply};
    // One mission of a type outside these groups refuses the whole table.
    return std::ranges::any_of(groups, [&](Kinds kinds) { return IsOneOf(type, kinds); });
}

bool IsMission(const JsonValue& mission, int slot) {
    const std::string& reward = mission["rewardType"].AsText();
    // The index must equal the place in the list, so indexes run from 1 to 5 without gaps or
    // duplicates. A target of 0 is refused, as such a mission would be done before it began.
    return Integer(mission, "missionIndex") == slot && IsKnownKind(mission["type"].AsText()) &&
           Integer(mission, "target") > 0 && Integer(mission, "tokens") >= 0 &&
           (reward == "None" || RewardKindOf(reward)) && Integer(mission, "rewardAmount") >= 0;
}

bool IsMilestone(const JsonValue& chest, int slot, int tokensBefore) {
    for (const char* amount : {"coins", "lives", "addSlot", "moveBox", "fillBox"})
        if (Integer(chest, amount) < 0) return false;
    // Requirements must rise strictly, starting above 0. With 10, 20, 20 the third chest fails,
    // because 20 isn't greater than the 20 carried over from the second.
    return Integer(chest, "milestoneIndex") == slot && Integer(chest, "tokensRequired") > tokensBefore;
}

bool Validate(const JsonValue& table, std::string& error) {
    if (Integer(table, "schemaVersion") != 1) return Fail("Unsupported or missing schemaVersion.", error);
    if (Integer(table, "unlockLevel") <= 0) return Fail("unlockLevel must be positive.", error);
    if (!IsListOf(table["days"], 7) || !IsListOf(table["milestones"], 4))
        return Fail("Expected exactly seven days and four milestones.", error);
    for (int number = 1; number <= 7; number++) {
        // Days count from 1 and the list from 0, hence the shift.
        const JsonValue& day = table["days"][number - 1];
        if (Integer(day, "dayIndex") != number || !IsListOf(day["missions"], 5))
            return Fail("Days must be ordered 1–7 with five missions each.", error);
        for (int slot = 1; slot <= 5; slot++)
            if (!IsMission(day["missions"][slot - 1], slot))
                return Fail(Format("Invalid mission at day {0}, slot {1}.", number, slot), error);
    }
    for (int slot = 1, tokensBefore = 0; slot <= 4; slot++) {
        const JsonValue& chest = table["milestones"][slot - 1];
        if (!IsMilestone(chest, slot, tokensBefore)) return Fail(Format("Invalid milestone at slot {0}.", slot), error);
        tokensBefore = Integer(chest, "tokensRequired");
    }
    return true;
}

}

bool WeeklyObjectivesSorvanConfig::TryParse(std::string_view json, WeeklyObjectivesConfig& config, std::string& error) {
    // Emptied first, so that a caller who ignores the result isn't left with the table of an
    // earlier call.
    config = {};
    error.clear();
    if (IsBlank(json)) return Fail("Config JSON is empty.", error);
    try {
        const JsonValue table = JsonValue::Parse(json);
        // Thrown inside the try, so it gets the same "Invalid config JSON" wording as a text that
        // can't be parsed.
        if (!table.IsObject()) throw FormatException("The table is no object.");
        if (!Validate(table, error)) return false;
        const std::optional<WeeklyObjectivesConfig> read = FromJson<WeeklyObjectivesConfig>(json);
        if (!read) return Fail("Config could not be deserialized.", error);
        config = *read;
    } catch (const FormatException& problem) {
        return Fail("Invalid config JSON: " + problem.Message(), error);
    }
    // Set last and whatever the JSON says about it: a table is active because it passed the
    // checks.
    config.isActive = true;
    return true;
}

bool WeeklyObjectivesSorvanResolution::TrySelectRunning(
    const Nakama::FeatureInstanceList& list, Container& container, std::string& error) {
    container = {};
    error.clear();
    Nakama::ContainerEntries running = Nakama::FeatureInstanceContainerFilter::Enumerate(list, SorvanFeatureId);
    // A permanent container has no end and so can't be a week.
    std::erase_if(running,
        [](const Container& entry) { return entry.isPermanent || entry.stateKind != Nakama::FeatureState::Running; });
    if (running.empty()) return Fail("No running, timed Weekly Objectives container is assigned.", error);
    container = running.front();
    // Two running weeks are an error rather than a choice. The container is already filled at this
    // point, so it counts only when the result is true.
    if (running.size() > 1) return Fail("More than one running Weekly Objectives instance was assigned.", error);
    if (container.instanceId.empty() || container.configVersion.empty())
        return Fail("The assigned Weekly Objectives instance has no instance ID or config version.", error);
    return true;
}

bool WeeklyObjectivesSorvanResolution::TryResolve(const Nakama::FeatureInstanceList& list, const RemoteConfigs& configs,
    Container& container, WeeklyObjectivesConfig& config, std::string& error) {
    config = {};
    // Selects again from the list it is given, so container and config are matched within one
    // call.
    if (!TrySelectRunning(list, container, error)) return false;
    RemoteConfigs own = configs;
    std::erase_if(own, [&](const auto& entry) {
        return entry.instanceId != container.instanceId || entry.name != SorvanFeatureId || entry.id.empty();
    });
    // Neither none nor several will do: with two entries left for the instance there is no rule
    // for which one counts.
    if (own.size() != 1)
        return Fail(
            Format("Expected one config for instance {0}; found {1}.", container.instanceId, own.size()), error);
    return WeeklyObjectivesSorvanConfig::TryParse(own.front().value, config, error);
}

}
