#pragma once
#include "app/services/analytics/PuzzleAnalytics.h"

namespace GlimraJourney {

struct GlimraJourneyData;
using ImpressionTrigger = PuzzleAnalytics::ImpressionTrigger;

// What the journey reports. It reads the manager and never changes it; without analytics it says nothing.
class GlimraJourneyLiveOpsAnalytics {
public:
    static void TrackImpression(ImpressionTrigger trigger);
    static void TrackEventJoined();
    static void TrackWinMilestone(int streakInStage, int stageIndex0Based);
    static void TrackStageCompleteMilestone(int stageIndex0Based);
    static void TrackItemTransaction(const std::string& itemName, int units, int stageIndex0Based, int milestoneLevel);
    static void TryTrackEventCompleted(int maxStageCompleted1Based, int maxMilestoneLevel);  // once for each run
    static std::string NormalizeBoosterItemName(const std::string& boosterTypeStr);
    static int GetMaxStageCompleted1Based(const GlimraJourneyData& data);  // 0: none
};

}
