/*
 * Reads a level's data and turns it into three text values for the reports: the number of its
 * colours, the number of its mechanics and the names of those mechanics. Both counts go through
 * the same filter for runs of balls, so an empty run adds neither a colour nor a mechanic. Nothing
 * is kept between calls.
 */
#include "app/services/analytics/LevelDesignAnalyticsContext.h"
#include "engine/base/JsonValue.h"
#include "game/level/LevelData.h"
#include <set>

// Gathers the runs of all three belts and leaves out those without balls.
static std::vector<TypeCreator> RunsOfBalls(const LevelData& level) {
    std::vector<TypeCreator> runs;
    for (const auto* belt : {&level.typeCreators, &level.rightTypeCreators, &level.leftTypeCreators})
        for (const TypeCreator& run : *belt)
            if (run.ballCount > 0) runs.push_back(run);
    return runs;
}

// A set takes each colour once, however many sources name it. The colours of lock, key, elevator
// and multibox count only while their flag is set, because the field holds some value even when
// the bucket has no such part.
int LevelDesignAnalyticsContext::CountDistinctPlayColors(const LevelData& level) {
    std::set<BallTypes> colors;
    for (const ColorCount& balls : level.colorCounts)
        if (balls.count > 0) colors.insert(balls.color);
    for (const BucketData& bucket : level.buckets) {
        colors.insert(bucket.color);
        if (bucket.isLock) colors.insert(bucket.lockColor);
        if (bucket.isKey) colors.insert(bucket.keyColor);
        if (bucket.isElevator) colors.insert(bucket.elevatorColor);
        if (bucket.isMultibox) colors.insert(bucket.multiboxColor);
        colors.insert(bucket.nestedBallTypes.begin(), bucket.nestedBallTypes.end());
    }
    for (const TypeCreator& run : RunsOfBalls(level)) colors.insert(run.BallTypes);
    // These two are values of the enum but no colours to play. Taking them out at the end covers
    // every source above at once.
    colors.erase(BallTypes::None);
    colors.erase(BallTypes::Hidden);
    return int(colors.size());
}

std::vector<std::string_view> LevelDesignAnalyticsContext::CollectMechanics(const LevelData& level) {
    std::vector<std::string_view> mechanics;
    // Adds the name as often as the count says. A flag converts to 0 or 1, so the calls for
    // buckets add one entry or none.
    const auto add = [&](std::string_view name, size_t count) { mechanics.insert(mechanics.end(), count, name); };
    add("pin", level.pins.size());
    add("curtain", level.curtains.size());
    add("chain", level.chains.size());
    add("boxing_box", level.boxingBoxes.size());
    add("elevator", level.elevators.size());
    add("carrier", level.carriers.size());
    add("direction", level.directions.size());
    add("barrier", level.barriers.size());
    add("light", level.lights.size());
    add("box_area", level.boxAreas.size());
    add("compass", level.compasses.size());
    add("arrow_box", level.arrowBoxes.size());
    add("rainbow_move", level.rainbowMoves.size());
    add("chain_box", level.chainBoxes.size());
    add("bucket_connection", level.bucketConnections.size());
    add("cage", level.cages.size());
    for (const BucketData& bucket : level.buckets) {
        add("tunnel", bucket.tunnelDirection != TunnelDirection::None);
        add("lock", bucket.isLock);
        add("key", bucket.isKey);
        add("ice", bucket.isIce);
        add("bomb", bucket.isBomb);
        add("crate", bucket.isCrate);
        add("hidden_ball", bucket.isHidden);
        add("switch_box", bucket.isToggle);
        add("switch_color", bucket.isSwitchColor);
        add("multibox", bucket.isMultibox);
        add("paint", bucket.isPaint);
        add("little_box", bucket.isLittle);
        add("available_box", bucket.isAvailableBox);
        add("obstacle", bucket.isObstacle);
        add("half", bucket.isHalf);
        add("chain_bucket", bucket.isChain);
        add("elevator_bucket", bucket.isElevator);
    }
    // Hidden runs share their name with hidden buckets, so the two are counted together.
    for (const TypeCreator& run : RunsOfBalls(level)) add("hidden_ball", run.isHidden);
    return mechanics;
}

JsonValue LevelDesignAnalyticsContext::Build(const LevelData* level) {
    // A level with three pins and two icy buckets gives five entries here, and five is what
    // number_of_mechanics tells.
    const auto mechanics = level ? CollectMechanics(*level) : std::vector<std::string_view>();
    JsonValue names = JsonValue::List();
    // The set drops repeats and sorts the names, so the list doesn't depend on the order of the
    // checks: ["ice","pin"].
    for (std::string_view name : std::set(mechanics.begin(), mechanics.end())) names.Add(name);
    // All three values are text; the list is JSON written into a string.
    return JsonValue::Object({{"number_of_colors", std::to_string(level ? CountDistinctPlayColors(*level) : 0)},
        {"number_of_mechanics", std::to_string(mechanics.size())}, {"mechanics", names.ToText()}});
}

void LevelDesignAnalyticsContext::MergeInto(JsonValue& target, const LevelData* level) {
    const JsonValue design = Build(level);
    for (const auto& [key, value] : design.Members()) target.Set(key, value);
}
