/*
 * Translates the race setup between the server's form and GlimraRushConfig, in both directions.
 * TryMapTimedSnapshot works out the cycle length and passes it to TryMapSnapshot, which builds a
 * config and then puts it through TryExport, so that a setup is accepted only if it could also be
 * sent back. The server's milestones hold progress from the start and the game's hold single
 * segments, so reading subtracts and writing adds up. A failure answers false with a text in
 * error, and the caller's result is assigned only once everything has passed.
 */
#include "liveops/tournament/server/SorvanStreakTournamentConfigMigration.h"
#include "engine/base/Text.h"
#include "liveops/tournament/GlimraRushManager.h"
#include "liveops/tournament/server/RushRewardJournal.h"
#include <algorithm>
#include <climits>
#include <set>

namespace GlimraRush {

using namespace Nakama::StreakTournament;
using Migration = SorvanStreakTournamentConfigMigration;

// The highest rank that may have a reward, and the participant count that is exported. The error
// text in TryExportRanks spells out the 30 and has to change with it.
constexpr int Participants = 30;

static bool Fail(const char* message, std::string& error) {
    error = message;
    return false;
}

// ---- from the server

template <class Row> static bool TryReadRewards(const RewardsByName& rewards, Row& row) {
    // The amounts are gathered aside, so a failure leaves the row as it was. An unknown reward
    // name refuses the whole setup; skipping it would quietly take a reward from the players.
    EventReward amounts;
    for (const auto& [name, amount] : rewards) {
        const RewardName* known = FindRewardName(name);
        if (!known || amount < 0) return false;
        amounts.*known->amount = amount;
    }
    row = RowOf(amounts, row);
    return true;
}

// A missing tag and one that isn't a number both give 0, which TryMapSnapshot refuses because
// levels start at 1.
static int UnlockLevelOf(const StreakTournamentInfo& cycle) {
    const auto tag = cycle.tags.find("UnlockLevel");
    int level = 0;
    return tag != cycle.tags.end() && TryParseInt(tag->second, level) ? level : 0;
}

// The server counts from the start of the race, the game from the milestone before.
static bool TryMapMilestones(std::vector<StreakTournamentMilestone> milestones, std::vector<MilestoneData>& rows) {
    // Sorts its own copy, as the differences below are right only in milestone order. Thresholds
    // 10, 25 and 45 become segments of 10, 15 and 20. Two milestones with the same number get
    // through here if their thresholds rise, but TryExportMilestones refuses them.
    std::ranges::stable_sort(milestones, {}, &StreakTournamentMilestone::milestoneNum);
    int previous = 0;
    for (const StreakTournamentMilestone& milestone : milestones) {
        if (milestone.requiredProgress <= previous) return false;
        rows.push_back({milestone.milestoneNum, milestone.requiredProgress - previous});
        if (!TryReadRewards(milestone.rewards, rows.back())) return false;
        previous = milestone.requiredProgress;
    }
    return true;
}

bool Migration::TryMapSnapshot(
    const Snapshot& snapshot, int cycleDurationSeconds, GlimraRushConfig& config, std::string& error) {
    error.clear();
    const int unlockLevel = snapshot.currentCycleInfo ? UnlockLevelOf(*snapshot.currentCycleInfo) : 0;
    if (!snapshot.race || unlockLevel < 1) return Fail("Race snapshot or valid UnlockLevel tag is missing.", error);
    // The config keeps whole minutes, so 5400 seconds become 90, while 90 seconds would lose half
    // a minute and are refused.
    if (cycleDurationSeconds < 1 || cycleDurationSeconds % 60 != 0)
        return Fail("Cycle duration must be a positive whole number of minutes.", error);
    const StreakTournamentRaceData& race = *snapshot.race;
    // The key and the id inside must both be WinItem, since TryExport writes that one name in both
    // places.
    const auto win = race.progressItems.find(WinItem);
    if (win == race.progressItems.end() || win->second.itemId != WinItem || win->second.earnedScore < 1)
        return Fail("A valid level_win scoring rule is required.", error);

    GlimraRushConfig mapped{.unlockLevel = unlockLevel,
        .eventDuration = cycleDurationSeconds / 60,
        .cooldownDuration = 0,
        .multipliers = race.streakMultipliers,
        .baseTokensPerWin = win->second.earnedScore};
    if (!TryMapMilestones(race.milestones, mapped.milestones))
        return Fail("Milestone thresholds or reward keys are invalid.", error);
    for (const StreakTournamentLeaderboardRankReward& reward : race.leaderboardRewards) {
        // The server lists single ranks, so each becomes a range of one. Equal rewards for ranks 1
        // to 3 stay three rows.
        mapped.leaderboardRewards.push_back({reward.rank, reward.rank});
        if (!TryReadRewards(reward.rewards, mapped.leaderboardRewards.back()))
            return Fail("Leaderboard reward keys are invalid.", error);
    }
    // A trial run whose JSON is thrown away. It brings in the checks not made above, such as the
    // order of the multipliers, the highest rank and a rank that is listed twice.
    if (JsonValue exported; !TryExport(mapped, exported, error)) return false;
    config = std::move(mapped);
    return true;
}

bool Migration::TryMapTimedSnapshot(const Snapshot& snapshot, GlimraRushConfig& config, std::string& error) {
    const auto timing = snapshot.Timing();
    if (!timing || !snapshot.race || snapshot.race->cycleId != snapshot.currentCycleInfo->cycleId)
        return Fail("Matching race/cycle timing is required.", error);
    // Widened before subtracting, because the difference of two ints may not fit in one. A start
    // delta of 600 and an end delta of -3000 make 3600 seconds, which the config keeps as 60
    // minutes.
    const int64_t length = int64_t(timing->startDeltaSeconds) - timing->endDeltaSeconds;
    if (length < 1 || length > INT_MAX) return Fail("Cycle timing duration is invalid.", error);
    return TryMapSnapshot(snapshot, int(length), config, error);
}

// ---- to the server

static bool TryRewards(const EventReward& amounts, JsonValue& rewards) {
    rewards = JsonValue::Object();
    for (const RewardName& kind : RewardNames)
        if (amounts.*kind.amount > 0) rewards.Set(kind.name, amounts.*kind.amount);
    // The loop passes over negative amounts just as it does zeros, so they have to be looked for
    // separately.
    return !HasNegativeAmount(amounts);
}

static bool TryExportLadder(const GlimraRushConfig& source, JsonValue& list, std::string& error) {
    if (source.multipliers.empty()) return Fail("Multiplier ladder is missing.", error);
    // Starting at 1 refuses a first multiplier below 1. Equal neighbours are allowed: 1, 1, 2
    // passes and 1, 3, 2 fails.
    int previous = 1;
    for (const int value : source.multipliers) {
        // The score of one win must fit in an int. With a base of 1000, a multiplier of 3000000
        // would make 3000000000 and is refused.
        if (value < previous || int64_t(value) * source.baseTokensPerWin > INT_MAX)
            return Fail("Multiplier ladder must be positive, ordered and within the score limit.", error);
        list.Add(previous = value);
    }
    return true;
}

static bool TryExportMilestones(const GlimraRushConfig& source, JsonValue& list, std::string& error) {
    if (source.milestones.empty()) return Fail("Personal milestones are missing.", error);
    int previous = 0;
    int64_t sum = 0;
    for (const MilestoneData& row : source.milestones) {
        // The numbers may have gaps, as in 1, 3, 4, but may not repeat or go back.
        if (row.milestoneIndex <= previous || row.tokensRequired < 1)
            return Fail("Milestone IDs must increase and each segment must require positive progress.", error);
        previous = row.milestoneIndex;
        // Segments of 10, 15 and 20 are written as 10, 25 and 45. The sum is 64 bits wide, so it
        // can be tested after the addition without having overflowed.
        sum += row.tokensRequired;
        if (sum > INT_MAX) return Fail("Cumulative milestone progress exceeds the SDK limit.", error);
        JsonValue rewards;
        if (!TryRewards(RewardOf(row), rewards)) return Fail("Milestone rewards cannot be negative.", error);
        list.Add(JsonValue::Object({{"milestone_num", row.milestoneIndex}, {"required_progress", sum},
            {"rewards", rewards}, {"tags", JsonValue::Object()}}));
    }
    return true;
}

static bool TryExportRanks(const GlimraRushConfig& source, JsonValue& list, std::string& error) {
    std::set<int> written;
    for (const LeaderboardRewardData& row : source.leaderboardRewards) {
        if (row.minRank < 1 || row.minRank > row.maxRank || row.maxRank > Participants)
            return Fail("Leaderboard rank range must be inside 1–30.", error);
        JsonValue rewards;
        if (!TryRewards(RewardOf(row), rewards)) return Fail("Leaderboard rewards cannot be negative.", error);
        // A range is written out rank by rank: 4 to 10 makes seven entries with the same rewards.
        // A later row that also covers 10 fails at the insert.
        for (int rank = row.minRank; rank <= row.maxRank; rank++) {
            if (!written.insert(rank).second) return Fail("Leaderboard reward ranges overlap.", error);
            list.Add(JsonValue::Object({{"rank", rank}, {"rewards", rewards}}));
        }
    }
    return true;
}

bool Migration::TryExport(const GlimraRushConfig& source, JsonValue& config, std::string& error) {
    error.clear();
    if (source.unlockLevel < 1 || source.baseTokensPerWin < 1)
        return Fail("Unlock level and base score must be positive.", error);
    // Only ranks may end up without entries, so it has to start as a list. The other two refuse an
    // empty source and get at least one Add.
    JsonValue ladder, milestones, ranks = JsonValue::List();
    if (!TryExportLadder(source, ladder, error) || !TryExportMilestones(source, milestones, error) ||
        !TryExportRanks(source, ranks, error))
        return false;
    const JsonValue win = JsonValue::Object({{"item_id", WinItem}, {"earned_score", source.baseTokensPerWin}});
    // The cycle length is a constant here and eventDuration isn't read. The trial export therefore
    // says nothing about the duration, which TryMapSnapshot has to check itself.
    config = JsonValue::Object({{"cycle_duration_secs", 86400}, {"total_participants", Participants},
        {"streak_multipliers", ladder}, {"progress_items", JsonValue::Object({{WinItem, win}})},
        {"milestones", milestones}, {"leaderboard_rewards", ranks},
        {"tags", JsonValue::Object({{"UnlockLevel", std::to_string(source.unlockLevel)}})}});
    return true;
}

}
