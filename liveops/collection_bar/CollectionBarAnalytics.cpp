/*
 * Reports what happens in the collection bar event to PuzzleAnalytics. Each Track method first
 * passes a guard, then has small helpers build the parts of the record from the manager's current
 * data, and sends them under one event name. If the guard fails, the call does nothing. The
 * completion report also leaves a mark in the preferences, so that a run is reported once.
 */
#include "liveops/collection_bar/CollectionBarAnalytics.h"
#include "app/services/analytics/LiveOpsRecords.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "game/flow/GameManager.h"
#include "liveops/collection_bar/CollectionBarManager.h"
#include <algorithm>

namespace CollectionBar {
namespace {

constexpr const char* Name = "collection_bar";
constexpr PuzzleAnalytics::LOMultipliers NoMultiplier{1, 1};

const CollectionBarData& Data() { return CollectionBarManager::instance->currentData; }
// Must hold before Data() is used, which follows the manager's pointer without a check. HasJoined
// keeps that order through its short circuit.
bool CanReport() { return PuzzleAnalytics::Instance && CollectionBarManager::instance; }
bool HasJoined() { return CanReport() && Data().isJoined; }

// Takes the start time if it is set, else the eight digits after "Run-" in the id, else the
// present time, also when the digits don't parse.
DateTime RunDate(const CollectionBarData& run) {
    if (run.cycleStartUnix >= 1) return DateTime::FromUnixSeconds(run.cycleStartUnix);
    std::optional<DateTime> named;
    if (run.runId.starts_with("Run-")) named = DateTime::TryParseExact(run.runId.substr(4), "yyyyMMdd");
    return named.value_or(DateTime::UtcNow());
}

// Goes by tokens, not by grants, and gives 0 if none is reached. With 45 tokens and milestones 1,
// 2, 3 at 10, 30, 60 it gives 2, in whatever order they are listed.
int HighestReachedMilestone() {
    int highest = 0;
    for (const Milestone& milestone : CollectionBarManager::instance->config.milestones)
        if (milestone.tokensRequired <= Data().tokens) highest = std::max(highest, milestone.milestoneIndex);
    return highest;
}

// Granted milestones take precedence; tokens count only while nothing is granted.
int CurrentMilestone() {
    return Data().grantedMilestones.empty() ? HighestReachedMilestone() : std::ranges::max(Data().grantedMilestones);
}

PuzzleAnalytics::LOGeneral General(const CollectionBarData& run, int participationCount) {
    return {GameManager::PlayerLevel(), std::max(participationCount, 0), RunDate(run)};
}
PuzzleAnalytics::LOGeneral General(const CollectionBarData& run = Data()) {
    return General(run, run.participationCount);
}

PuzzleAnalytics::LOProgression Progression(int milestoneLevel) { return {0, milestoneLevel, "Progression", "Free"}; }

PuzzleAnalytics::LOCurrency Currency() { return {PuzzleAnalytics::Coins(), Data().tokens}; }

}

void CollectionBarAnalytics::TrackImpression(ImpressionTrigger trigger) {
    if (!HasJoined()) return;
    PuzzleAnalytics::Instance->LiveOps_Impressions(
        Name, General(), Progression(CurrentMilestone()), NoMultiplier, Currency(), trigger);
}

void CollectionBarAnalytics::TrackEventJoined(int participationCount) {
    // Asks less than HasJoined, so the report doesn't depend on isJoined being set yet; the count
    // comes from the caller.
    if (!CanReport()) return;
    PuzzleAnalytics::Instance->LiveOps_EventJoined(
        Name, General(Data(), participationCount), Progression(CurrentMilestone()), NoMultiplier, Currency());
}

void CollectionBarAnalytics::TrackMilestoneCompleted(const std::string& eventStep, int milestoneLevel) {
    if (!HasJoined()) return;
    PuzzleAnalytics::Instance->LiveOps_MilestoneCompleted(
        Name, General(), Progression(milestoneLevel), NoMultiplier, Currency(), eventStep);
}

void CollectionBarAnalytics::TrackItemTransaction(
    const CollectionBarData& run, const std::string& itemName, int units, int milestoneLevel) {
    // The date and participation come from the run passed in, which need not be the current one.
    if (!CanReport() || units < 1 || itemName.empty()) return;
    PuzzleAnalytics::Instance->LiveOps_ItemTransaction(Name, General(run), milestoneLevel, itemName, "in", units);
}

void CollectionBarAnalytics::TryTrackEventCompleted() {
    // Without an id, different runs would share one key.
    if (!HasJoined() || Data().runId.empty()) return;
    const std::string key = "CollectionBar_LiveOps_EventCompleted_" + Data().runId;
    if (Preferences::GetInt(key) == 1) return;
    Preferences::SetInt(key, 1);
    PuzzleAnalytics* analytics = PuzzleAnalytics::Instance;
    const int reached = HighestReachedMilestone();
    analytics->LiveOps_EventCompleted(Name, General(), Progression(reached), NoMultiplier, Currency(), reached,
        analytics->max_win_streak(), PuzzleAnalytics::TrackStatus::Free);
    SaveOrLog();
}

}
