/*
 * Decides on which UTC days the race and the journey run, from a rotation config that arrives as
 * JSON. Initialize replaces the config and tells listeners; until then the questions about "now"
 * answer false, 0 or "none". The rules themselves take config, feature and day or time as
 * arguments, and the methods for the present feed them the offer clock. A second set of methods
 * asks the same rules at a time shifted by an offset for testers, which leaves the normal answers
 * untouched.
 */
#include "liveops/foundation/LiveOpsScheduleManager.h"

#include "engine/base/EnumName.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "liveops/foundation/OfferPopupTime.h"

PerRun<Event<>> LiveOpsScheduleManager::OnScheduleUpdated;
PerRun<Event<>> LiveOpsScheduleManager::OnJourneyRacePresentationChanged;

namespace {

struct Schedule {
    LiveOpsRotationConfig config;
    std::string source = "Not Initialized";
    bool isInitialized = false;
    // Added to the offer clock for the presentation methods, and only while the testers' tools are
    // allowed.
    int64_t presentationOffset = 0;             // seconds
};
PerRun<Schedule> schedule;

bool IsOneOf(std::string_view feature, std::initializer_list<std::string_view> names) {
    // Case is ignored, so "GlimraRace" matches "glimrarace".
    for (std::string_view name : names)
        if (EqualsIgnoringCase(feature, name)) return true;
    return false;
}

DayOfWeek DayOf(int64_t unixSeconds) { return DateTime::FromUnixSeconds(unixSeconds).DayOfWeek(); }

}

// What can't be read leaves the defaults, and the source says so.
static void ReadConfig(const std::string& json, std::string& source) {
    LiveOpsRotationConfig& config = schedule->config;
    try {
        // Valid JSON that isn't an object, such as null or a list, changes nothing but the source.
        if (!JsonValue::Parse(json).IsObject()) source = "Local Defaults (Parse Null)";
        else FromJsonOverwrite(json, config);
        config.PopulateDefaults();
        LogInfo(
            "[LiveOpsScheduleManager] Config yüklendi ({0}): RotationEnabled={1}, RaceDays=[{2}], JourneyDays=[{3}]",
            source, config.isRotationEnabled, Join(config.glimraRaceDays, ", "), Join(config.glimraJourneyDays, ", "));
    } catch (const std::exception& error) {
        LogError("[LiveOpsScheduleManager] jsonLiveOpsRotation parse hatası: {0}", error.what());
        // The overwrite may have filled some fields before it failed, so the config starts afresh
        // rather than staying half read.
        config = {};
        source = "Local Fallback (Parse Error)";
    }
}

// The source is taken by value, because a fallback replaces the caller's text with its own.
void LiveOpsScheduleManager::Initialize(const std::string& json, std::string source) {
    Schedule& state = schedule.Get();
    state.isInitialized = true;
    // A later call starts from defaults too, so that a field absent from the new JSON doesn't keep
    // its value from the previous one.
    state.config = {};
    if (json.empty()) {
        source = "Local Defaults (JSON Empty)";
        LogInfo("[LiveOpsScheduleManager] {0} kullanılıyor.", source);
    } else ReadConfig(json, source);
    state.source = source;
    // Raised last, when config, source and the initialized flag are all in place. An empty or
    // broken JSON raises it as well.
    OnScheduleUpdated->Raise();
}

bool LiveOpsScheduleManager::HasInitialized() { return schedule->isInitialized; }
const LiveOpsRotationConfig& LiveOpsScheduleManager::Config() { return schedule->config; }
const std::string& LiveOpsScheduleManager::LastLoadSource() { return schedule->source; }

// ---- the rules

bool LiveOpsScheduleManager::IsFeatureScheduledOnDay(
    const LiveOpsRotationConfig* config, std::string_view feature, DayOfWeek day) {
    const bool isRace = IsOneOf(feature, {RACE, "glimrarace", "ruvo_dazar"});
    const bool isJourney = IsOneOf(feature, {JOURNEY, "glimrajourney"});
    // Any other feature isn't part of the rotation and counts as scheduled each day.
    if (!isRace && !isJourney) return true;
    // Without a rotation the race runs daily and the journey not at all.
    if (!config || !config->isRotationEnabled) return isRace;
    const bool isRaceDay = config->IsDayConfiguredForRace(EnumName(day));       // which wins when both name it
    // If both lists name Monday, the race has it and the journey doesn't, so the two never share a
    // day.
    return isRace ? isRaceDay : !isRaceDay && config->IsDayConfiguredForJourney(EnumName(day));
}

int64_t LiveOpsScheduleManager::GetScheduleWindowEndUnix(
    const LiveOpsRotationConfig* config, std::string_view feature, int64_t unixSeconds) {
    const DateTime today = DateTime::FromUnixSeconds(unixSeconds).Date();
    // 0 means that the feature isn't scheduled on the day asked about.
    if (!IsFeatureScheduledOnDay(config, feature, today.DayOfWeek())) return 0;
    // Today counts as the first day. With Monday and Tuesday configured, a question on Monday at
    // 15:00 reaches 2 days and gives Wednesday 00:00 UTC. The loop stops at 7, because a feature
    // scheduled on all weekdays would otherwise never end it.
    int days = 1;
    while (days < 7 && IsFeatureScheduledOnDay(config, feature, today.AddDays(days).DayOfWeek())) days++;
    return today.AddDays(days).UnixSeconds();
}

bool LiveOpsScheduleManager::IsFeatureScheduledNow(std::string_view feature) {
    // Started before the clock is read, here and in the two methods below.
    OfferPopupTime::EnsureServerSyncStarted();
    return schedule->isInitialized && IsFeatureScheduledOnDay(feature, DayOf(OfferPopupTime::OfferUnixNowSeconds()));
}
int64_t LiveOpsScheduleManager::GetCurrentScheduleWindowEndUnix(std::string_view feature) {
    OfferPopupTime::EnsureServerSyncStarted();
    return schedule->isInitialized ? GetScheduleWindowEndUnix(&Config(), feature, OfferPopupTime::OfferUnixNowSeconds())
                                   : 0;
}
// Needs no config, so it answers before Initialize too.
DayOfWeek LiveOpsScheduleManager::GetCurrentUtcDayOfWeek() {
    OfferPopupTime::EnsureServerSyncStarted();
    return DayOf(OfferPopupTime::OfferUnixNowSeconds());
}
// Gives "none" before Initialize, and on a day that belongs to neither.
std::string LiveOpsScheduleManager::GetActiveFeatureNow() {
    for (const char* feature : {RACE, JOURNEY})
        if (IsFeatureScheduledNow(feature)) return feature;
    return "none";
}

// ---- testers

bool LiveOpsScheduleManager::CanUseJourneyRacePresentationQa() { return OfferPopupTime::CanUseLiveOpsQaTime(); }
// A leftover offset has no effect once the testers' tools aren't allowed.
bool LiveOpsScheduleManager::IsJourneyRacePresentationSimulationActive() {
    return schedule->presentationOffset && CanUseJourneyRacePresentationQa();
}
// The raw offset, even while the simulation isn't active.
int64_t LiveOpsScheduleManager::JourneyRacePresentationOffsetSeconds() { return schedule->presentationOffset; }

bool LiveOpsScheduleManager::TryAdjustJourneyRacePresentationOffset(int64_t seconds) {
    if (!CanUseJourneyRacePresentationQa()) return false;
    // The seconds add to the present offset: 3600 twice gives two hours.
    schedule->presentationOffset = CalculatePresentationOffset(schedule->presentationOffset, seconds);
    OnJourneyRacePresentationChanged->Raise();
    return true;
}
int64_t LiveOpsScheduleManager::CalculatePresentationOffset(int64_t current, int64_t adjustment) {
    return OfferPopupTime::AddSaturated(current, adjustment);
}
// Silent, unlike the method below, which raises the event after the same reset.
void LiveOpsScheduleManager::ResetJourneyRacePresentationForNewPlaySession() { schedule->presentationOffset = 0; }
// Needs no permission, since going back to an offset of 0 just restores the normal time.
bool LiveOpsScheduleManager::TryResetJourneyRacePresentationOffset() {
    ResetJourneyRacePresentationForNewPlaySession();
    OnJourneyRacePresentationChanged->Raise();
    return true;
}
void LiveOpsScheduleManager::NotifyJourneyRacePresentationChanged() {
    // Without an active simulation, listeners aren't woken.
    if (IsJourneyRacePresentationSimulationActive()) OnJourneyRacePresentationChanged->Raise();
}

// On false the time is 0. Otherwise it is the offer clock, shifted while the simulation is active.
bool LiveOpsScheduleManager::TryGetJourneyRacePresentationUnixNow(int64_t& unixSeconds) {
    unixSeconds = 0;
    if (!schedule->isInitialized) return false;
    unixSeconds = OfferPopupTime::CalculateQaAdjustedUnixSeconds(OfferPopupTime::OfferUnixNowSeconds(),
        IsJourneyRacePresentationSimulationActive() ? schedule->presentationOffset : 0);
    return true;
}
bool LiveOpsScheduleManager::IsJourneyScheduledAtPresentationTime() {
    // Has no value until the call below sets it, which it does in both outcomes.
    int64_t now;
    return TryGetJourneyRacePresentationUnixNow(now) && IsFeatureScheduledOnDay(JOURNEY, DayOf(now));
}
int64_t LiveOpsScheduleManager::GetJourneyPresentationScheduleWindowEndUnix() {
    int64_t now;
    // 0 stands both for a schedule not yet initialized and for a shifted day without the journey.
    return TryGetJourneyRacePresentationUnixNow(now) ? GetScheduleWindowEndUnix(&Config(), JOURNEY, now) : 0;
}
