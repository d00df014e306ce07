#pragma once
#include "backend/liveops/streak_tournament/StreakTournamentData.h"
#include "liveops/tournament/server/RushRewardJournal.h"

namespace GlimraRush {

namespace Tournament = Nakama::StreakTournament;

// What the server's answers prove about the end of a cycle.
struct SorvanRushClaimRecovery {
    // A finished race that the server holds the player on. A negative cycle stands for any.
    static bool TryGetFinishedSnapshot(const Tournament::StreakTournamentSyncResult& result, int expectedCycle,
        Tournament::StreakTournamentDataPtr& snapshot);
    // The reward of the player's final rank; throws when the snapshot names none.
    static RushPendingReward CreateReceipt(
        const std::string& containerId, const std::string& userId, const Tournament::StreakTournamentDataPtr& snapshot);
    static bool CanAdvanceDeliveredCycle(const Tournament::StreakTournamentDataPtr& data, bool leaderboardDelivered);
    static bool IsCurrentRunningCycle(const Tournament::StreakTournamentClientSyncResult& answer, int cycle);
};

}
