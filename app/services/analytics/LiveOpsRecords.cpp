/*
 * Turns the records that describe a live event into JSON objects and joins such objects under a
 * rule for keys they share. The records write their keys in a fixed order, which the tests compare
 * as text, so moving a key changes the output. An optional without a value becomes null instead of
 * dropping its key.
 */
#include "app/services/analytics/LiveOpsRecords.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"

// 7 March 2025 gives Run-20250307.
std::string PuzzleAnalytics::LOGeneral::runID() const { return Format("Run-{0}", runDate.ToText("yyyyMMdd")); }

JsonValue PuzzleAnalytics::LOGeneral::ToEventContext() const {
    return JsonValue::Object(
        {{"game_level", gameLevel}, {"participation_count", participationCount}, {"run_id", runID()}});
}

JsonValue PuzzleAnalytics::LOProgression::ToEventContext() const {
    return JsonValue::Object({{"current_win_streak", currentWinStreak}, {"milestone_level", milestoneLevel},
        {"milestone_type", ValueOrNull(milestoneType)}, {"reward_track_type", ValueOrNull(rewardTrackType)},
        {"stage_number", ValueOrNull(stageNumber)}});
}

JsonValue PuzzleAnalytics::LOMultipliers::ToEventContext() const {
    return JsonValue::Object({{"current_multiplier", currentMultiplier}, {"max_multiplier", maxMultiplier}});
}

JsonValue PuzzleAnalytics::LOCurrency::ToEventContext() const {
    return JsonValue::Object(
        {{"game_coin_balance", coinBalance}, {"liveops_currency_balance", ValueOrNull(currencyBalance)},
            {"liveops_currency_collected", ValueOrNull(currencyCollected)},
            {"liveops_currency_used", ValueOrNull(currencyUsed)}});
}

// An empty collection changes nothing, but null is an error. Members are copied one by one, so
// when Throw meets a shared key, those before it are already in the source.
void DictionaryExtensions::AddRange(JsonValue& source, const JsonValue& collection, DuplicateRule rule) {
    if (collection.IsNull()) throw MissingReference("Collection dictionary is null!");
    for (const auto& [key, value] : collection.Members()) {
        if (!source.Find(key) || rule == DuplicateRule::Replace) source.Set(key, value);
        else if (rule == DuplicateRule::Throw) throw ArgumentException("There are duplicate keys!");
        else if (rule != DuplicateRule::Skip) LogWarning("This duplicate rule is not implemented yet!");
    }
}
