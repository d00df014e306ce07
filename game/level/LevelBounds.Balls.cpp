// Whether a level has the balls that its boxes need, on places from which they come.
#include "game/level/LevelBounds.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "game/board/obstacles/ElevatorBase.h"
#include "game/level/LevelData.h"
#include <algorithm>
#include <map>

using Counts = std::map<BallTypes, int>;

// A full box takes 20 of its colour and a small one 10. A full multibox takes 20 of each of its
// two colours.
static constexpr int BallsOfBox = 20;

// Tunnels are kept as BucketData too, so both tests are needed: without the second, a tunnel would
// ask for balls of its own.
static bool IsBox(const BucketData& data) { return IsPlaced(data) && data.tunnelDirection == TunnelDirection::None; }
static bool IsSmall(const BucketData& data) { return data.isHalf || data.isLittle; }

// A tunnel may end at a wall; the level is won without what waits there. Where a box stands, one follows the other.
static bool IsServed(const LevelData& level, const BucketData& tunnel) {
    const Vector2Int exit = Vector2Int(tunnel.row, tunnel.column) + StepOf(tunnel.tunnelDirection);
    return std::ranges::any_of(level.buckets,
        [exit](const BucketData& data) { return IsBox(data) && Vector2Int(data.row, data.column) == exit; });
}

// Adds nothing for a lift that is inactive, has no cells or has a tunnel on one of them.
static void AddLift(const LevelData& level, const ElevatorData& lift, Counts& needed) {
    const auto isTunnel = [&lift](const BucketData& data) {
        return data.tunnelDirection != TunnelDirection::None &&
               std::ranges::find(lift.positions, Vector2Int(data.row, data.column)) != lift.positions.end();
    };
    if (!lift.isActive || lift.positions.empty() || std::ranges::any_of(level.buckets, isTunnel)) return;
    const Vector2Int size = ElevatorBase::SizeOf(lift);
    // The size sets how many boxes come, not the list. With a 2 by 2 lift and three listed
    // colours, the fourth box gets newBucketColor, 80 balls in all; surplus colours are ignored.
    for (size_t i = 0; i < size_t(size.x * size.y); i++)
        needed[i < lift.bucketColors.size() ? lift.bucketColors[i] : lift.newBucketColor] += BallsOfBox;
}

// At least; by colour.
static Counts BallsNeeded(const LevelData& level) {
    Counts needed;
    const auto addAll = [&needed](const std::vector<BallTypes>& waiting) {
        for (BallTypes color : waiting) needed[color] += BallsOfBox;
    };
    for (const BucketData& data : level.buckets) {
        if (IsBox(data)) needed[data.color] += IsSmall(data) ? BallsOfBox / 2 : BallsOfBox;
        if (IsBox(data) && data.isMultibox && !IsSmall(data)) needed[data.multiboxColor] += BallsOfBox;
        if (data.tunnelDirection != TunnelDirection::None && IsServed(level, data)) addAll(data.nestedBallTypes);
    }
    for (const BoxingBoxData& glove : level.boxingBoxes)
        if (glove.isActive) addAll(glove.nestedBallTypes);
    // A chest with a negative row or column counts as not placed, and so do the boxes in it.
    for (const BoxAreaData& chest : level.boxAreas)
        if (std::min(chest.row, chest.column) >= 0) addAll(chest.nestedBallTypes);
    for (const ElevatorData& lift : level.elevators) AddLift(level, lift, needed);
    // Entries without a colour were summed like the others. They must go before the comparison, or
    // the level would be refused for balls of no colour.
    needed.erase(BallTypes::None);
    return needed;
}

namespace {
struct Supply {
    Counts balls, placed;

    // The runs take the places in their order. With 40 places and runs of 30 and 25, the first is
    // placed whole and the second with 10, while balls still counts all 55. Once places is 0,
    // later runs place nothing.
    void Add(const std::vector<TypeCreator>& runs, int places) {
        for (const TypeCreator& run : runs) {
            const int fitting = std::clamp(places, 0, run.ballCount);
            balls[run.BallTypes] += run.ballCount;
            placed[run.BallTypes] += fitting;
            places -= fitting;
        }
    }
};
}

// Returns an empty string when nothing is missing, otherwise a message about the first colour, in
// the order of the enum, that falls short.
std::string LevelBounds::FindMissingBalls(const LevelData& level) {
    // Boxes of two sizes may trade their colours: then nobody knows how many of each are needed.
    const auto changesNeed = [](const BucketData& data) {
        return data.isSwitchColor && (IsSmall(data) || data.isMultibox);
    };
    if (std::ranges::any_of(level.buckets, changesNeed)) return "";
    Supply supply;
    // Each belt has its own places, so room left on one doesn't help the runs of another.
    supply.Add(level.typeCreators, level.conveyorPointsCount);
    supply.Add(level.leftTypeCreators, level.leftConveyorPointsCount);
    supply.Add(level.rightTypeCreators, level.rightConveyorPointsCount);
    for (const auto& [color, needed] : BallsNeeded(level)) {
        if (supply.placed[color] >= needed) continue;
        const std::string missing = Format("{0} boxes need {1} balls, but there are ", EnumName(color), needed);
        // Two messages for two causes. If 40 are needed and the runs hold 30, balls are missing;
        // if they hold 50 but 30 fit, places are.
        return supply.balls[color] < needed ? Format("{0}{1}", missing, supply.balls[color])
                                            : Format("{0}places on the belts for {1} of {2}", missing,
                                                  supply.placed[color], supply.balls[color]);
    }
    return "";
}
