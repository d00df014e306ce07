/*
 * Reports the journey's joining, milestones, rewards and end to the analytics service. Each Track
 * method first makes sure the service can be used, then gathers the shared parts of a report from
 * the manager's current state: level, run, date, streak and stage. Reports therefore have to be
 * sent while the manager still holds the state they are about, above all before a run is ended.
 * Stages are counted from 0 by the callers that pass an index and from 1 in what is reported. The
 * end of a run is remembered in the preferences, so that it is told once.
 */
#include "liveops/race_journey/journey/GlimraJourneyLiveOpsAnalytics.h"
#include "app/services/analytics/LiveOpsRecords.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/EventPayment.h"
#include "liveops/foundation/LiveOpsScheduleManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"

namespace GlimraJourney {
namespace {

constexpr const char* Name = GlimraJourneyManager::LIVE_OPS_NAME;

// Null without a manager as well, because the helpers below read the manager. Call them only after
// this has given a service.
PuzzleAnalytics* Service() { return GlimraJourneyManager::instance ? PuzzleAnalytics::Instance.Get() : nullptr; }

// Until its end is told a run keeps the date of its first day, also when that end is only noticed in other days.
DateTime RunDate() {
    const GlimraJourneyData& data = Journey().currentData;
    int64_t day = OfferPopupTime::UnixNowSeconds();
    // One second before the end still lies within the run. If a run ended at midnight and this is
    // noticed two days later, the search starts from its last day, not from today.
    if (data.isOptedIn && data.eventEndTime > 0) day = std::min(day, data.eventEndTime - 1);
    int64_t start = GlimraJourneyManager::WindowStart(LiveOpsScheduleManager::Config(), day);
    // Used when that day isn't a journey day by the schedule: the start is counted back from the
    // end by the configured length. The 64-bit factor keeps the seconds from overflowing an int.
    if (!start && data.eventEndTime > 0)
        start = data.eventEndTime - Journey().config.eventDurationMinutes * int64_t(60);
    return start > 0 ? DateTime::FromUnixSeconds(start) : DateTime::UtcNow();
}

PuzzleAnalytics::LOGeneral General() {
    // Without a game manager the level is given as 1.
    return {GameManager::instance ? GameManager::instance->level : 1,
        std::max(GlimraJourneyManager::ParticipateCount(), 0), RunDate()};
}

// The milestone is passed in, while the streak is read from the manager at the moment of the call.
// An empty stage number means no stage.
PuzzleAnalytics::LOProgression Progression(int milestoneLevel, std::optional<int> stageNumber) {
    return {Journey().currentData.currentStreakInStage, milestoneLevel, "Progression", "null", stageNumber};
}

PuzzleAnalytics::LOProgression Progression() {
    return Progression(Journey().currentData.currentStreakInStage, Journey().GetCurrentStage());
}

PuzzleAnalytics::LOCurrency Currency() { return {PuzzleAnalytics::Coins()}; }

void TrackMilestone(const char* eventStep, int milestoneLevel, int stageNumber) {
    if (Service())
        Service()->LiveOps_MilestoneCompleted(
            Name, General(), Progression(milestoneLevel, stageNumber), {}, Currency(), eventStep);
}

// Coins must match as a whole name, boosters may be part of a longer one, and case doesn't matter.
// An unknown name gives nothing, and the caller then skips the economy report.
std::optional<ItemIAP> EconomyItem(const std::string& name) {
    if (EqualsIgnoringCase(name, "coin") || EqualsIgnoringCase(name, "coins")) return ItemIAP::Coins;
    if (ContainsIgnoringCase(name, "extra_slot")) return ItemIAP::booster_1;
    if (ContainsIgnoringCase(name, "move_blocked")) return ItemIAP::booster_2;
    if (ContainsIgnoringCase(name, "fill_a_bucket") || ContainsIgnoringCase(name, "fill_a_box"))
        return ItemIAP::booster_3;
    return std::nullopt;
}

}

void GlimraJourneyLiveOpsAnalytics::TrackImpression(ImpressionTrigger trigger) {
    if (Service()) Service()->LiveOps_Impressions(Name, General(), Progression(), {}, Currency(), trigger);
}

void GlimraJourneyLiveOpsAnalytics::TrackEventJoined() {
    if (Service()) Service()->LiveOps_EventJoined(Name, General(), Progression(), {}, Currency(), "join");
    // Joining is also told as a milestone of level 0 in stage 1, besides the report of its own.
    TrackMilestone("join", 0, 1);
}

void GlimraJourneyLiveOpsAnalytics::TrackWinMilestone(int streakInStage, int stageIndex0Based) {
    // The level is the streak here: a third win in a row in stage index 1 is reported as level 3
    // of stage 2.
    TrackMilestone("achieved", streakInStage, stageIndex0Based + 1);
}

void GlimraJourneyLiveOpsAnalytics::TrackStageCompleteMilestone(int stageIndex0Based) {
    // The level is the stage's own number here, so completing stage index 1 gives level 2 of stage
    // 2.
    TrackMilestone("achieved", stageIndex0Based + 1, stageIndex0Based + 1);
}

void GlimraJourneyLiveOpsAnalytics::TrackItemTransaction(
    const std::string& itemName, int units, int stageIndex0Based, int milestoneLevel) {
    // The payer reports coins without checking the amount, so a reward without coins ends here
    // with 0 units.
    if (!Service() || units < 1 || itemName.empty()) return;
    Service()->LiveOps_ItemTransaction(Name, General(), milestoneLevel, itemName, "in", units, stageIndex0Based + 1);
    // A second report for the game's economy, made only for names it knows. The one above goes out
    // for every name.
    if (const std::optional<ItemIAP> item = EconomyItem(itemName))
        Service()->OnItemTransaction(*item, units, item == ItemIAP::Coins ? 1 : 0, Placement::glimra_journey,
            ItemIAP::Coins, GameManager::instance ? GameManager::instance->level - 1 : -1);
}

void GlimraJourneyLiveOpsAnalytics::TryTrackEventCompleted(int maxStageCompleted1Based, int maxMilestoneLevel) {
    if (!Service()) return;
    // The run's ID is part of the key, so each run has a mark of its own.
    const std::string marker = Format("glimra_journey_event_completed_{0}", General().runID());
    if (Preferences::GetInt(marker) == 1) return;
    // Set before the report and saved after it, so a later call for the same run returns early,
    // also after a restart.
    Preferences::SetInt(marker, 1);
    // With no completed stage the number is left out instead of being sent as 0.
    const auto stageNumber = maxStageCompleted1Based >= 1 ? std::optional(maxStageCompleted1Based) : std::nullopt;
    Service()->LiveOps_EventCompleted(Name, General(), Progression(maxMilestoneLevel, stageNumber), {}, Currency(),
        maxMilestoneLevel, GlimraJourneyManager::MaxWinStreakEver(), {}, maxStageCompleted1Based, {}, "finished");
    SaveOrLog();
}

std::string GlimraJourneyLiveOpsAnalytics::NormalizeBoosterItemName(const std::string& boosterTypeStr) {
    const int place = BoosterPlace(boosterTypeStr);
    // A type that matches no booster is reported under the name it came with.
    return place >= 0 ? EventPayment::ReportedName(BoosterRewardKind(place)) : boosterTypeStr;
}

int GlimraJourneyLiveOpsAnalytics::GetMaxStageCompleted1Based(const GlimraJourneyData& data) {
    // Searches from the last stage down and stops at the first that is completed or claimed. It
    // doesn't ask for the stages below it: with only index 1 completed, the answer is 2.
    int number = StageCount;
    while (number > 0 && !data.IsStageComplete(number - 1) && !data.IsStageRewardClaimed(number - 1)) number--;
    return number;
}

}
