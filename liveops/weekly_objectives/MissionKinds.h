// The kinds of missions, in groups that count the same thing. Tables may use any name of a group; names are
// compared exactly.
#pragma once
#include <algorithm>
#include <span>
#include <string_view>
#include <vector>

namespace WeeklyObjectives {

using Kinds = std::span<const std::string_view>;

namespace MissionKinds {
inline constexpr std::string_view Login[] = {"LOGIN"};
inline constexpr std::string_view Play[] = {"PLAY_LEVELS", "PLAY X LEVELS"};
inline constexpr std::string_view Win[] = {"WIN_LEVELS", "WIN X LEVELS"};
inline constexpr std::string_view Row[] = {"WIN_ROW", "WIN X LEVELS IN A ROW"};
inline constexpr std::string_view Hard[] = {"WIN_HARD_LEVELS", "WIN X HARD LEVELS"};
inline constexpr std::string_view VeryHard[] = {
    "WIN_SUPER_HARD", "WIN X VERY HARD LEVELS", "WIN_VERY_HARD_LEVELS", "WIN_VERY_HARD"};
inline constexpr std::string_view AnyBooster[] = {"USE_BOOSTERS", "USE ANY BOOSTER"};
// By place in the booster bar.
inline constexpr std::string_view BoosterAt[3][2] = {
    {"USE_ADD_SLOT", "USE X BOOSTER 1"}, {"USE_MOVE_BOX", "USE X BOOSTER 2"}, {"USE_FILL_BOX", "USE X BOOSTER 3"}};
inline constexpr std::string_view Earn[] = {"EARN_COINS", "EARN X COINS"};
inline constexpr std::string_view Spend[] = {"SPEND_COINS", "SPEND X COINS"};
inline constexpr std::string_view Purchase[] = {"MAKE_PURCHASE", "MAKE A PURCHASE"};
inline constexpr std::string_view Video[] = {"WATCH_RV", "WATCH RV"};
inline constexpr std::string_view Multiply[] = {"MULTIPLY_COINS"};
}

inline bool IsOneOf(std::string_view type, Kinds kinds) { return std::ranges::count(kinds, type) > 0; }

// The groups that a level's result counts for. A very hard level is no hard one.
inline std::vector<Kinds> KindsAdvancedBy(bool won, bool isHard, bool isVeryHard) {
    if (!won) return {MissionKinds::Play};
    std::vector<Kinds> groups{MissionKinds::Play, MissionKinds::Win, MissionKinds::Row};
    if (isHard) groups.push_back(MissionKinds::Hard);
    if (isVeryHard) groups.push_back(MissionKinds::VeryHard);
    return groups;
}

}
