/*
 * Looks up the journey's texts by their keys, builds the keys that depend on a stage, and puts
 * countdowns together from translated units.
 */
#include "liveops/race_journey/journey/GlimraJourneyLocalization.h"
#include "engine/base/Format.h"
#include "engine/ui/Texts.h"
#include "liveops/race_journey/journey/GlimraJourneyData.h"
#include <algorithm>

namespace GlimraJourney {

std::string GlimraJourneyLocalization::GetString(std::string_view entryKey, std::optional<std::string_view> fallback) {
    // An empty key is never looked up, which lets the stage keys below return one for "no text".
    if (entryKey.empty()) return std::string(fallback.value_or(""));
    return Texts::Find(TableName, entryKey, fallback.value_or(entryKey));
}

std::string GlimraJourneyLocalization::FormatTimer(TimeSpan span) {
    // Shows the two largest units and drops the rest: 26 hours and 5 minutes become "1d 2h".
    if (span.Days() >= 1) return Format("{0}{1} {2}{3}", span.Days(), DayUnit(), span.Hours(), HourUnit());
    if (span.Hours() >= 1) return Format("{0}{1} {2:D2}{3}", span.Hours(), HourUnit(), span.Minutes(), MinuteUnit());
    return Format("{0:D2}{1} {2:D2}{3}", span.Minutes(), MinuteUnit(), span.Seconds(), SecondUnit());
}

int GlimraJourneyLocalization::ClampStageNumber(int stageNumber) { return std::clamp(stageNumber, 1, StageCount); }

std::string GlimraJourneyLocalization::StageKey(int stageNumber) {
    // Clamping leaves only 1 to 3 unchanged, so 0 or 4 gives an empty key.
    return stageNumber == ClampStageNumber(stageNumber) ? Format("Stage {0}", stageNumber) : "";
}

std::string GlimraJourneyLocalization::StageCompleteKey(int stageNumber) {
    return stageNumber == ClampStageNumber(stageNumber) ? Format("Stage {0} Complete!", stageNumber) : "";
}

std::string GlimraJourneyLocalization::NextStageDescriptionKey(int completedStageIndex, int nextStageReqWins) {
    // Checked first, so a next stage that needs 4 wins gets this text whichever stage was
    // completed.
    if (nextStageReqWins == 4) return "Beat 4 levels to complete the challenge!";
    if (completedStageIndex < 1) return "Win rewards and proceed to the next journey!";
    return completedStageIndex == 1 ? "Complete the adventure!" : "You completed a Journey!";
}

}
