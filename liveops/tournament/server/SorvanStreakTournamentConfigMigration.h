#pragma once
#include "backend/liveops/streak_tournament/StreakTournamentData.h"
#include "engine/base/JsonValue.h"
#include "liveops/tournament/GlimraRushConfig.h"

namespace GlimraRush {

// Translates between the server's rules of a tournament and the game's. What fails leaves config as it was, and says
// why in error. Rules are accepted only when they could also be written back.
struct SorvanStreakTournamentConfigMigration {
    using Snapshot = Nakama::StreakTournament::StreakTournamentData;
    static constexpr const char* WinItem = "level_win";

    static bool TryMapSnapshot(
        const Snapshot& snapshot, int cycleDurationSeconds, GlimraRushConfig& config, std::string& error);
    static bool TryMapTimedSnapshot(const Snapshot& snapshot, GlimraRushConfig& config, std::string& error);
    static bool TryExport(const GlimraRushConfig& source, JsonValue& config, std::string& error);
};

}
