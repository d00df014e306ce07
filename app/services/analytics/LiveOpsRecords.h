// What every live event tells the analytics about itself. Each record keeps all its keys, also those without a value.
#pragma once
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/DateTime.h"
#include "engine/base/JsonValue.h"

struct PuzzleAnalytics::LOGeneral {
    int gameLevel = 0;
    int participationCount = 0;
    DateTime runDate = DateTime::Now();         // runs of one day share their id

    std::string runID() const;
    JsonValue ToEventContext() const;
};

struct PuzzleAnalytics::LOProgression {
    int currentWinStreak = 0;
    int milestoneLevel = 0;
    std::optional<std::string> milestoneType = {}, rewardTrackType = {};
    std::optional<int> stageNumber = {};

    JsonValue ToEventContext() const;
};

struct PuzzleAnalytics::LOMultipliers {
    int currentMultiplier = 0, maxMultiplier = 0;

    JsonValue ToEventContext() const;
};

struct PuzzleAnalytics::LOCurrency {
    int coinBalance = 0;
    std::optional<int> currencyBalance = {}, currencyCollected = {}, currencyUsed = {};     // the event's own tokens

    JsonValue ToEventContext() const;
};

template <class T> JsonValue ValueOrNull(const std::optional<T>& value) {
    return value ? JsonValue(*value) : JsonValue();
}

namespace DictionaryExtensions {
enum class DuplicateRule : int32_t { Throw, Skip, Replace };

// Copies the members of one object into another, in their order.
void AddRange(JsonValue& source, const JsonValue& collection, DuplicateRule rule = DuplicateRule::Throw);
}
