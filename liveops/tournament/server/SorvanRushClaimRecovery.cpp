/*
 * Judges, without any state of its own, what an answer of the server proves: that a race is over
 * and still unclaimed, what its final rank earns, and whether a later cycle may take its place.
 * The bridge keeps a proven race on display and leaves it only once it is paid and the new cycle
 * is seen running. Whatever is incomplete counts as no proof and gives false, or an exception
 * where a reward would have to be guessed.
 */
#include "liveops/tournament/server/SorvanRushClaimRecovery.h"
#include "engine/base/Exceptions.h"
#include <algorithm>

namespace GlimraRush {

using namespace Nakama::StreakTournament;

static bool IsFinishedRace(const StreakTournamentDataPtr& data) { return data && data->race && data->IsFinished(); }

bool SorvanRushClaimRecovery::TryGetFinishedSnapshot(
    const StreakTournamentSyncResult& result, int expectedCycle, StreakTournamentDataPtr& snapshot) {
    // With cycle 7 expected, a blocked answer about 7 is proof and one about 6 is not.
    const bool isProof = result.ReachedServer() && result.status == StreakTournamentSyncStatus::BlockedUnclaimed &&
                         IsFinishedRace(result.data) && result.data->race->cycleId >= 0 &&
                         (expectedCycle < 0 || expectedCycle == result.data->race->cycleId);
    // A refusal sets the caller's pointer to null, which is why TakeAnswer passes a local one and
    // not finishedSnapshot.
    snapshot = isProof ? result.data : nullptr;
    return isProof;
}

RushPendingReward SorvanRushClaimRecovery::CreateReceipt(
    const std::string& containerId, const std::string& userId, const StreakTournamentDataPtr& snapshot) {
    if (userId.empty() || !IsFinishedRace(snapshot))
        throw InvalidOperationException("A server-confirmed finished race is required.");
    const StreakTournamentRaceData& race = *snapshot->race;
    // Two rows could carry two ranks, so neither is chosen.
    if (std::ranges::count(race.leaderboard, userId, &Nakama::PlayerData::id) > 1)
        throw InvalidOperationException("Duplicate player in final leaderboard.");
    const auto player = std::ranges::find(race.leaderboard, userId, &Nakama::PlayerData::id);
    // A player missing from the leaderboard gets rank 0, which is refused below.
    const int rank = player == race.leaderboard.end() ? 0 : player->positionInRanking;
    const auto reward = std::ranges::find(race.leaderboardRewards, rank, &StreakTournamentLeaderboardRankReward::rank);
    if (rank < 1 || reward == race.leaderboardRewards.end())
        throw InvalidOperationException("Final server rank/reward is unavailable.");

    RushPendingReward receipt = RushPendingReward::Create(containerId, race.cycleId, 1, reward->rewards);
    receipt.kind = RushPendingReward::LeaderboardKind;
    receipt.leaderboardRank = rank;
    return receipt;
}

bool SorvanRushClaimRecovery::CanAdvanceDeliveredCycle(const StreakTournamentDataPtr& data, bool leaderboardDelivered) {
    // Race 7 may be left once the current cycle is 8, but not while it is still 7.
    return leaderboardDelivered && IsFinishedRace(data) && data->currentCycleInfo &&
           data->race->cycleId < data->currentCycleInfo->cycleId;
}

bool SorvanRushClaimRecovery::IsCurrentRunningCycle(const StreakTournamentClientSyncResult& answer, int cycle) {
    const StreakTournamentDataPtr& data = answer.data;
    // Both ids must match, as the race and the cycle info could name different cycles.
    return answer.status == StreakTournamentSyncStatus::Ok && data && data->race && data->currentCycleInfo &&
           data->status == StreakTournamentRaceStatus::Running && data->race->cycleId == cycle &&
           data->currentCycleInfo->cycleId == cycle;
}

}
