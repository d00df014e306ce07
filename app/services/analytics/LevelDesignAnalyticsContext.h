#pragma once
#include <string_view>
#include <vector>

class JsonValue;
struct LevelData;

// What reports of a level tell about its design: how many colours, and which mechanics. The level may be none.
class LevelDesignAnalyticsContext {
public:
    static JsonValue Build(const LevelData* level);
    static void MergeInto(JsonValue& target, const LevelData* level);       // overwrites

    static int CountDistinctPlayColors(const LevelData& level);
    static std::vector<std::string_view> CollectMechanics(const LevelData& level);      // one for each instance
};
