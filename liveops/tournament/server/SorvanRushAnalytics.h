#pragma once
#include <string>

namespace GlimraRush {

// Hands the events of the server's tournament on to the game's analytics.
struct SorvanRushAnalytics {
    static constexpr const char* LiveOpsName = "streak_tournament";
    static void EnsureRegistered();  // once with each registry
    static void TrackImpression(const std::string& containerId, bool manual);
};

}
