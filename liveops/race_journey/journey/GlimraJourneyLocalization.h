#pragma once
#include "engine/base/DateTime.h"

namespace GlimraJourney {

// The journey's texts that code chooses or puts together. Their keys are the English texts; those that never change
// are bound in the templates.
class GlimraJourneyLocalization {
public:
    static constexpr const char* TableName = "GlimraJourney";
    static constexpr const char *KeyJoin = "Join", *KeyAmazing = "Amazing!";

    // Else the key.
    static std::string GetString(std::string_view entryKey, std::optional<std::string_view> fallback = {});
    static std::string DayUnit() { return GetString("d (Day)", "d"); }
    static std::string HourUnit() { return GetString("h (Hour)", "h"); }
    static std::string MinuteUnit() { return GetString("m (Minute)", "m"); }
    static std::string SecondUnit() { return GetString("s (Second)", "s"); }
    static std::string FormatTimer(TimeSpan span);  // "2d 5h", "5h 07m", "07m 05s"

    // Stages by their number, from 1; any other has no key.
    static int ClampStageNumber(int stageNumber);
    static std::string StageKey(int stageNumber);
    static std::string StageCompleteKey(int stageNumber);
    static std::string NextStageDescriptionKey(int completedStageIndex, int nextStageReqWins);
};

}
