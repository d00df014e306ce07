/*
 * Shows testers the journey event from several sides: the player's own run, the weekday schedule
 * it shares with the race, a calendar of the coming days and a preview for the main menu. The
 * helpers at the top turn clock and schedule into text; the page's rows call them again at each
 * refresh. Buttons that change the journey go through JourneyAction, which refreshes the config
 * and then the page. Everything that touches the journey's data needs its manager, which Build and
 * RefreshWidgets check for.
 */
#include "app/startup/InitializeManager.h"
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/LiveOpsScheduleManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/race_journey/journey/GlimraJourneyLocalization.h"
#include "liveops/race_journey/journey/ui/GlimraJourneyMainPanel.h"
#include "liveops/race_journey/journey/ui/StageTrackPanel.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include "qa/pages/RotationPage.h"

namespace GlimraJourney {
namespace {

using Schedule = LiveOpsScheduleManager;
using Words = GlimraJourneyLocalization;

// Said by both the window and the day rows as long as the schedule's time isn't ready.
constexpr const char* NoSchedule = "Unavailable - schedule is not initialized";

// Goes through the manager, so it may be used just in rows and buttons that Build adds after its
// check.
GlimraJourneyData& Data() { return Journey().currentData; }
const char* Lower(bool isTrue) { return isTrue ? "true" : "false"; }

// Below a day it reads like a clock, from a day on it uses the game's localized unit words: 183845
// seconds give 02, 03, 04 and 05, each followed by its unit. Negative time counts as 0.
std::string FormatRemain(int seconds) {
    const TimeSpan left = TimeSpan::FromSeconds(std::max(seconds, 0));
    if (left.Days() < 1) return Format("{0:D2}:{1:D2}:{2:D2}", left.Hours(), left.Minutes(), left.Seconds());
    return Format("{0:D2}{4} {1:D2}{5} {2:D2}{6} {3:D2}{7}", left.Days(), left.Hours(), left.Minutes(), left.Seconds(),
        Words::DayUnit(), Words::HourUnit(), Words::MinuteUnit(), Words::SecondUnit());
}

// One digit per stage, in order: true, false, true becomes "1,0,1". The word "none" marks a list
// without entries, which is not the same as a list of zeros.
std::string FormatBoolArray(const std::vector<bool>& flags) {
    std::vector<std::string> digits;
    for (bool flag : flags) digits.push_back(flag ? "1" : "0");
    return digits.empty() ? "none" : Join(digits, ",");
}

// Has no fallback, unlike CalendarDay, so that testers can tell whether trusted time has arrived.
std::string TrustedText() {
    int64_t now = 0;
    return OfferPopupTime::TryGetTrustedUnixNowSeconds(now) ? UtcText(now)
                                                            : "Unavailable - waiting for trusted server time";
}

// Midnight UTC of the day that lies fromToday days ahead, 0 being today. Without trusted time it
// falls back on the plain clock, so the calendar works offline as well.
DateTime CalendarDay(int fromToday) {
    int64_t now = 0;
    if (!OfferPopupTime::TryGetTrustedUnixNowSeconds(now)) now = OfferPopupTime::UnixNowSeconds();
    return DateTime::FromUnixSeconds(now).Date().AddDays(fromToday);
}

// Tries today and the seven days after it and stops at the first that has a window. One found
// today is "Current", one found later is "Next".
std::string DescribeWindow() {
    if (!Schedule::IsScheduleTimeReady()) return NoSchedule;
    for (int days = 0; days <= 7; days++) {
        const int64_t day = CalendarDay(days).UnixSeconds();
        // An end of 0 means that the day has no window, and the search goes on. The start is asked
        // for separately, because consecutive days form one window: on the second day of two, it
        // began the day before.
        if (const int64_t end = Schedule::GetScheduleWindowEndUnix(&Schedule::Config(), Schedule::JOURNEY, day))
            return (days ? "Next: " : "Current: ") +
                   UtcText(GlimraJourneyManager::WindowStart(Schedule::Config(), day)) + " – " + UtcText(end);
    }
    return "No Journey window in the next 7 days";
}

std::string DescribeDay(int fromToday) {
    if (!Schedule::IsScheduleTimeReady()) return NoSchedule;
    const DateTime day = CalendarDay(fromToday);
    // Just the weekday counts, not the date. The race is asked first below, so a day listed for
    // both events reads "Race", in line with the note under the calendar.
    const auto has = [&](const char* event) { return Schedule::IsFeatureScheduledOnDay(event, day.DayOfWeek()); };
    return day.ToText("ddd yyyy-MM-dd") + ": " +
           (has(Schedule::RACE)         ? "Race"
               : has(Schedule::JOURNEY) ? "Journey"
                                        : "Neither");
}

// An empty list gets its own sentence, as joining it would leave a gap after "weekdays:".
std::string DescribeRule() {
    const std::vector<std::string>& days = Schedule::Config().glimraJourneyDays;
    if (days.empty()) return "No Journey weekdays configured. Consecutive configured UTC days form one window.";
    return "Configured UTC weekdays: " + Join(days, ", ") +
           ". Consecutive days form one window; trusted time is preferred, device UTC is the offline fallback.";
}

void ForceLocalDefaults() {
    // Whether the event is active and from which level it opens are carried over from the config
    // in use; PopulateDefaults then fills in the rest. The copy has to be taken before that config
    // is overwritten.
    GlimraJourneyConfig defaults{.isActive = Journey().config.isActive, .unlockLevel = Journey().config.unlockLevel};
    defaults.PopulateDefaults();
    Journey().config = defaults;
    // The startup manager keeps a config of its own. Both hold the defaults by the time
    // JourneyAction calls RefreshConfig.
    if (InitializeManager::instance) *InitializeManager::instance->glimraJourney = defaults;
    // This is the text of the "Config Source" row, so testers see that the values no longer come
    // from a load.
    GlimraJourneyManager::LastLoadSourceDescription = std::string("Forced Local Defaults");
}

// The testers' page of the journey, and of the weekdays on which it takes turns with the race.
class GlimraJourneyDebugger : public RotationPage {
public:
    GlimraJourneyDebugger() : RotationPage("Glimra Journey", 105, "glimra_journey") {}

private:
    // The clock and the schedule can report a change after the manager is gone, and the rows would
    // then read through a null instance. FollowClock's subscription lands here too, as the method
    // is virtual; the buttons' own refresh goes straight to the screen.
    void RefreshWidgets() override {
        if (GlimraJourneyManager::instance) GamePage::RefreshWidgets();
    }

    void Build() override {
        FollowClock();
        // Build runs at each showing, so the old subscription is removed first; otherwise the page
        // would be refreshed once more for every time it was shown.
        Schedule::OnJourneyRacePresentationChanged->Remove(this, &GlimraJourneyDebugger::RefreshWidgets);
        Schedule::OnJourneyRacePresentationChanged->Add(this, &GlimraJourneyDebugger::RefreshWidgets);
        // The sections below read the manager without asking again.
        if (!GlimraJourneyManager::instance)
            return Value("Status", [] { return "GlimraJourneyManager instance is missing"; });
        AddStatus();
        AddSchedule();
        AddCalendar();
        AddStageProgress();
        AddPresentationPreview();
        AddLifecycleSection();
        AddActions();
        screen->CloseFoldout();
    }

    void AddStatus() {
        screen->OpenFoldout("Status", true);
        Value("Config Source", [] { return *GlimraJourneyManager::LastLoadSourceDescription; });
        Value("Remote isActive", [] { return Lower(Journey().config.isActive); });
        Value("Unlock Level", [] { return Journey().config.unlockLevel; });
        Value(
            "Player Level", [] { return GameManager::instance ? std::to_string(GameManager::instance->level) : "-"; });
        Value("Locked By Level", [] { return Journey().IsLockedByLevel(); });
        Value("Feature Available", [] { return Journey().IsFeatureAvailable(); });
        Value("Event Active", [] { return Journey().IsEventActive(); });
        Value("Can Opt In", [] { return Journey().CanOptIn(); });
        Value("Should Show Intro", [] { return Journey().ShouldShowIntroPopup(); });
        Value("Intro Seen Lifetime", [] { return Lower(Data().hasSeenFeatureIntroPopup); });
        Value("Intro Shown Today", [] { return Data().introPopupShownTodayCount; });
        Value("Wins Since Intro", [] { return Data().levelsWonSinceLastIntroPopup; });
        Value("Intro Interval/Cap", [] {
            return Format("{0} / {1}", Journey().config.introPopupLevelInterval, Journey().config.introPopupDailyCap);
        });
        Value("Opted In", [] { return Lower(Data().isOptedIn); });
        Value("Was Opted In", [] { return Lower(Data().wasOptedIn); });
        Value("Event Completed", [] { return Lower(Data().isEventCompleted); });
        // Handed over without a lambda: Value just calls what it gets, and this needs no object.
        Value("Participate Count", &GlimraJourneyManager::ParticipateCount);
        Value("Max Win Streak Ever", &GlimraJourneyManager::MaxWinStreakEver);
        Value("Event End (UTC)", [] { return UtcText(Data().eventEndTime); });
        // Three outcomes: the time left of the player's own run, "0" if the event is active but
        // gives no remaining time, and otherwise no window at all. "Schedule Remaining" below
        // counts for the calendar instead.
        Value("Remaining (personal)", [] {
            int seconds = 0;
            return Journey().RemainTimeInSeconds(seconds) ? FormatRemain(seconds)
                   : Journey().IsEventActive()            ? "0"
                                                          : "No personal window";
        });
        Value("Schedule Remaining", [] { return FormatRemain(Journey().GetScheduleRemainingSeconds()); });
    }

    void AddSchedule() {
        screen->OpenFoldout("LiveOps Schedule", true);
        Value("Schedule Initialized", &Schedule::HasInitialized);
        Value("Config Source", &Schedule::LastLoadSource);
        Value("Rotation Enabled", [] { return Lower(Schedule::Config().isRotationEnabled); });
        // Not the same question as "Schedule Initialized" above, which asks HasInitialized. This
        // is the check on which the "UTC Day" row, the window and the day previews depend.
        Value("Schedule initialized", &Schedule::IsScheduleTimeReady);
        Value("UTC Day", [] {
            return Schedule::IsScheduleTimeReady() ? EnumName(Schedule::GetCurrentUtcDayOfWeek())
                                                   : "Waiting for configuration";
        });
        // Asks the journey's manager, while "Journey Scheduled Now" further down asks the schedule
        // itself by the event's key.
        Value("Journey scheduled (Race wins overlaps)", [] { return Journey().IsScheduledNow(); });
        Value("UTC rule / UTC kuralı", &DescribeRule);
        Value("Trusted UTC / doğrulanmış UTC", &TrustedText);
        Value("Journey Scheduled Now", [] { return Schedule::IsFeatureScheduledNow(Schedule::JOURNEY); });
        Value("Active Rotation Feature", &Schedule::GetActiveFeatureNow);
        Value("Journey Days", [] { return DaysText(Schedule::Config().glimraJourneyDays); });
        Value("Race Days", [] { return DaysText(Schedule::Config().glimraRaceDays); });
        Value("Schedule Window End",
            [] { return UtcText(Schedule::GetCurrentScheduleWindowEndUnix(Schedule::JOURNEY)); });
    }

    void AddCalendar() {
        screen->OpenFoldout("QA Calendar Preview (SIMULATION / PREVIEW)", true);
        Value("Current / next Journey window (UTC)", &DescribeWindow);
        // The labels stay fixed at +0d to +6d, but the date behind each is worked out at every
        // refresh, so after midnight UTC or a time skip all seven rows move on together.
        for (int days = 0; days < 7; days++)
            Value(Format("Preview +{0}d (UTC)", days), [days] { return DescribeDay(days); });
        screen->Label(
            "Preview note", std::string("Read-only weekdays from Ombrel. Trusted UTC is preferred; offline play "
                                        "uses the device UTC clock. Saved data is unchanged."));
        screen->Label(
            "Race source / priority", std::string("Ombrel Race days. Race wins if both events list the same UTC day."));
    }

    void AddStageProgress() {
        screen->OpenFoldout("Stage Progress", true);
        Value("Stage", [] { return Format("{0} / {1}", Journey().GetCurrentStage(), StageCount); });
        Value("Streak In Stage",
            [] { return Format("{0} / {1}", Data().currentStreakInStage, Journey().GetCurrentStageTargetWins()); });
        Value("Stages Completed", [] { return FormatBoolArray(Data().stagesCompleted); });
        Value("Rewards Claimed", [] { return FormatBoolArray(Data().stageRewardsClaimed); });
        Value("Pending Mini-Game", [] { return Lower(Data().HasPendingMiniGame()); });
        // stageIndex counts from 0 and testers count from 1, so index 0 is shown as 1. Without a
        // mini-game state there is a dash.
        Value("Mini-Game Stage",
            [] { return Data().miniGameState ? std::to_string(Data().miniGameState->stageIndex + 1) : "-"; });
    }

    void AddPresentationPreview() {
        screen->OpenFoldout("Journey/Race Calendar Preview (session only)", true);
        Value("QA controls", [] {
            return Schedule::CanUseJourneyRacePresentationQa() ? "Enabled while the debugger is active"
                                                               : "Unavailable: debugger is not active";
        });
        Value("Trusted UTC", &TrustedText);
        // The call returns false when it has no time to give, and time must not be shown then.
        Value("Projected UTC", [] {
            int64_t time = 0;
            return Schedule::TryGetJourneyRacePresentationUnixNow(time) ? UtcText(time) : "Unavailable";
        });
        // The schedule's own offset for the preview, not the one OfferPopupTime adds up for time
        // skips.
        Value("Presentation offset", [] { return Format("{0}s", Schedule::JourneyRacePresentationOffsetSeconds()); });
        Value("Projected Journey schedule", &Schedule::IsJourneyScheduledAtPresentationTime);
        // Build has made sure of the journey's manager only, so the race's is checked here. Format
        // turns the bool into text because both outcomes must have one type.
        Value("Projected Race eligibility", [] {
            const GlimraRace::GlimraRaceManager* race = GlimraRace::GlimraRaceManager::instance;
            return race ? Format("{0}", race->IsAvailableForJourneyRacePresentationPreview()) : "Unavailable";
        });
        screen->Label("Preview scope",
            std::string(
                "Main-menu icons only; buttons disabled until reset. Rewards and gameplay timers are unchanged."));
        AddPreviewButtons();
    }

    // The config is refreshed after act and before Action redraws the rows, so these already show
    // what the change led to.
    void JourneyAction(const std::string& label, Callback<void()> act) {
        Action(label, [act] {
            act();
            Journey().RefreshConfig();
        });
    }

    void AddActions() {
        screen->OpenFoldout("Actions", true);
        JourneyAction("<color=green>Opt In</color>", [] { Journey().OptIn(); });
        JourneyAction("<color=green>Win Level</color>", [] { Journey().DEBUG_WinLevel(); });
        JourneyAction("<color=red>Lose Level</color>", [] { Journey().DEBUG_LoseLevel(); });
        // Without an open main panel nothing is played, and just the refresh that follows remains.
        JourneyAction("<color=cyan>Test Transition + MiniGame (No Save / J)</color>", [] {
            if (GlimraJourneyMainPanel* hub = GlimraJourneyMainPanel::Find())
                hub->GetCurrentStageTrackPanel()->DEBUG_PlayGateTransitionNoSave();
        });
        JourneyAction("Complete Current Stage", [] { Journey().DEBUG_CompleteCurrentStage(); });
        // The label counts from 1, the call from 0: "Open Mini-Game Stage 1" opens stage 0. The
        // number is captured by value, as the buttons outlast the loop.
        for (int stage = 0; stage < StageCount; stage++)
            JourneyAction(
                Format("Open Mini-Game Stage {0}", stage + 1), [stage] { Journey().DEBUG_OpenMiniGame(stage); });
        JourneyAction("Claim Mini-Game Reward", [] { Journey().ClaimMiniGameReward(); });
        // Needs no act, since the refresh is what JourneyAction does anyway.
        JourneyAction("Refresh Config", [] {});
        JourneyAction("Force Local Defaults", &ForceLocalDefaults);

        screen->OpenFoldout("Danger Zone", true);
        JourneyAction("<color=orange>Reset Event (end personal run)</color>", [] { Journey().DEBUG_ResetEvent(); });
        JourneyAction("<color=red>CLEAR ALL JOURNEY DATA</color>", [] { Journey().DEBUG_ClearData(); });
    }
};

// Nothing else refers to the class, so without this object the debugger would have no such page.
DebuggerPage<GlimraJourneyDebugger> page;

}
}
