#pragma once
#include "engine/base/JsonValue.h"
#include "liveops/season_pass/PassRewardTable.h"
#include <optional>

namespace GlimraPass {

// What the pass reports of itself. Joining and completing go out once a season.
class GlimraPassLiveOpsAnalytics {
public:
    static void TryTrackEventJoined();
    static void TrackImpressions(const std::string& trigger = "Manual");
    static void TrackMilestoneCompleted(int tier, bool isPremium);
    static void TrackIAPRewarded(const std::string& placement = "battle_pass");
    static void TrackItemTransaction(
        int tier, bool isPremium, PassRewardType type, int units, std::optional<int> claimedSeason = {});
    // Without a season, of the current one, if it has expired.
    static void TryTrackEventCompleted(std::optional<int> endedSeason = {});

    static JsonValue BuildSharedContext();
    static void EnsureLiveOpsContextKeys(JsonValue& payload);
    static void SendEvent(const std::string& name, JsonValue payload);
    static std::optional<std::string> GetRunId();  // "Run-20260105": the day on which the season began
    static std::optional<std::string> GetRunIdForSeason(int season);
    static const char* GetItemNameForLiveOps(PassRewardType type);  // none for what isn't reported
    static int GetDaysSinceInstall();

    // For testers.
    static std::string GetRunIdForDebug() { return GetRunId().value_or("Run-00000000"); }
    static bool WasEventJoinedTrackedForDebug();
    static bool WasEventCompletedTrackedForDebug();
};

struct GlimraPassOpenAnalytics {
    static void TrackGlimraPassOpen(const std::string&) {}  // openings are reported as impressions
};

}
