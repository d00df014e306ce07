#pragma once
#include "app/services/analytics/PuzzleAnalytics.h"

namespace CollectionBar {

struct CollectionBarData;
using ImpressionTrigger = PuzzleAnalytics::ImpressionTrigger;

// What the collection bar reports. Impressions, milestones and the end count only for a player who has joined the run.
class CollectionBarAnalytics {
public:
    static void TrackImpression(ImpressionTrigger trigger);
    static void TrackEventJoined(int participationCount);
    static void TrackMilestoneCompleted(const std::string& eventStep, int milestoneLevel);
    static void TrackItemTransaction(
        const CollectionBarData& run, const std::string& itemName, int units, int milestoneLevel);
    static void TryTrackEventCompleted();  // at most once a run
};

}
