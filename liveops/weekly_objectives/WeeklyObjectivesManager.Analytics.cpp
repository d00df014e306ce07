// What the weekly missions report. A report that fails undoes nothing.
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "app/services/analytics/LiveOpsRecords.h"
#include "engine/base/Log.h"
#include "engine/platform/SaveOrLog.h"
#include "liveops/foundation/EventPayment.h"

namespace WeeklyObjectives {

namespace {

constexpr const char* FeatureName = "weekly_missions";

PuzzleAnalytics::LOGeneral General(const WeeklyObjectivesData& week) {
    return {WeeklyObjectivesManager::PlayerLevel(), week.participationCount,
        ParseCycleStart(week.cycleStartDateStr).value_or(DateTime())};
}
PuzzleAnalytics::LOProgression Progression(int milestone, const char* track = "null") {
    return {0, milestone, "Progression", track};
}
PuzzleAnalytics::LOCurrency Currency(const WeeklyObjectivesData& week) {
    return {PuzzleAnalytics::Coins(), week.totalTokens, 0, 0};
}

template <class Send> void Report(const char* subject, Send send) {
    if (!PuzzleAnalytics::Instance) return;
    try {
        send(*PuzzleAnalytics::Instance.Get());
    } catch (const std::exception& error) {
        LogWarning("[WeeklyObjectivesManager] {0} analytics failed: {1}", subject, error.what());
    }
}

}

void WeeklyObjectivesManager::TrackEventJoined() const {
    Report("Weekly join", [&](PuzzleAnalytics& analytics) {
        analytics.LiveOps_EventJoined(FeatureName, General(currentData), Progression(0), {1, 1}, Currency(currentData));
    });
}

void WeeklyObjectivesManager::TrackEventCompleted(
    const WeeklyObjectivesData& finished, const WeeklyObjectivesConfig& table) {
    if (!finished.isStarted) return;
    const int reached = GetMaxMilestone(table, finished.totalTokens);
    Report("Weekly completion", [&](PuzzleAnalytics& analytics) {
        analytics.LiveOps_EventCompleted(FeatureName, General(finished), Progression(reached), {1, 1},
            Currency(finished), reached, 0, PuzzleAnalytics::TrackStatus::Free);
    });
    SaveOrLog();                                // the next week is saved before, and the report waits for a save
}

void WeeklyObjectivesManager::TrackMilestoneCompleted(int milestoneIndex) const {
    Report("Weekly milestone", [&](PuzzleAnalytics& analytics) {
        analytics.LiveOps_MilestoneCompleted(
            FeatureName, General(currentData), Progression(milestoneIndex, "Free"), {1, 1}, Currency(currentData));
    });
}

void WeeklyObjectivesManager::TriggerImpression(OpenedBy trigger) const {
    if (!currentData.isStarted) return;
    Report("Weekly impression", [&](PuzzleAnalytics& analytics) {
        analytics.LiveOps_Impressions(FeatureName, General(currentData),
            Progression(GetMaxMilestone(*config, currentData.totalTokens)), {1, 1}, Currency(currentData),
            PuzzleAnalytics::ImpressionTrigger(trigger));
    });
}

void WeeklyObjectivesManager::TrackReward(
    EventRewardKind kind, int amount, const WeeklyPendingReward* historicalReward) const {
    constexpr ItemIAP items[] = {
        ItemIAP::Coins, ItemIAP::Other, ItemIAP::booster_1, ItemIAP::booster_2, ItemIAP::booster_3};
    PuzzleAnalytics::LOGeneral general = General(currentData);
    int milestone = GetMaxMilestone(*config, currentData.totalTokens);
    if (historicalReward) {
        general.participationCount = historicalReward->participationCount;
        if (historicalReward->cycleStartUtc != DateTime()) general.runDate = historicalReward->cycleStartUtc;
        milestone = historicalReward->maxMilestone;
    }
    Report("Reward", [&](PuzzleAnalytics& analytics) {
        if (kind != EventRewardKind::EndlessLives)
            analytics.OnItemTransaction(items[int(kind)], amount, 0, Placement::weekly_missions, ItemIAP::Coins);
        if (historicalReward || currentData.isStarted)
            analytics.LiveOps_ItemTransaction(
                FeatureName, general, milestone, EventPayment::ReportedName(kind), "in", amount);
    });
}

}
