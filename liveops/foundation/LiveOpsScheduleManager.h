#pragma once
#include "app/startup/remote/EventRecords.h"
#include "engine/base/DateTime.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"

// Says on which weekdays (UTC) the race and the journey run; all other features run every day. The hub
// initialises it once; before that nothing is scheduled.
class LiveOpsScheduleManager {
public:
    static constexpr const char* RACE = "glimra_race";
    static constexpr const char* JOURNEY = "glimra_journey";

    static void Initialize(const std::string& json, std::string source);  // any text leaves a usable configuration
    static bool HasInitialized();
    static bool IsScheduleTimeReady() { return HasInitialized(); }
    static const LiveOpsRotationConfig& Config();
    static const std::string& LastLoadSource();  // for testers
    static PerRun<Event<>> OnScheduleUpdated;

    static bool IsFeatureScheduledNow(std::string_view feature);
    static int64_t GetCurrentScheduleWindowEndUnix(std::string_view feature);  // 0: not scheduled today
    static DayOfWeek GetCurrentUtcDayOfWeek();
    static std::string GetActiveFeatureNow();  // RACE, JOURNEY or "none"

    static bool IsFeatureScheduledOnDay(const LiveOpsRotationConfig* config, std::string_view feature, DayOfWeek day);
    static bool IsFeatureScheduledOnDay(std::string_view feature, DayOfWeek day) {
        return IsFeatureScheduledOnDay(&Config(), feature, day);
    }
    static int64_t GetScheduleWindowEndUnix(
        const LiveOpsRotationConfig* config, std::string_view feature, int64_t unixSeconds);

    // For testers: a clock of its own for the buttons of race and journey, so that another weekday can be looked
    // at. Lasts as long as the run.
    static bool CanUseJourneyRacePresentationQa();
    static bool IsJourneyRacePresentationSimulationActive();
    static int64_t JourneyRacePresentationOffsetSeconds();
    static bool TryAdjustJourneyRacePresentationOffset(int64_t seconds);
    static bool TryResetJourneyRacePresentationOffset();
    static void ResetJourneyRacePresentationForNewPlaySession();        // tells nobody
    static int64_t CalculatePresentationOffset(int64_t current, int64_t adjustment);
    static void NotifyJourneyRacePresentationChanged();  // only while the clock is moved
    static bool TryGetJourneyRacePresentationUnixNow(int64_t& unixSeconds);
    static bool IsJourneyScheduledAtPresentationTime();
    static int64_t GetJourneyPresentationScheduleWindowEndUnix();
    static PerRun<Event<>> OnJourneyRacePresentationChanged;
};
