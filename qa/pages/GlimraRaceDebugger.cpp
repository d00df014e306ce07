/*
 * Shows testers the state of the race and lets them drive it. Status and calendar rows read the
 * schedule, which is reached through static calls, and the race manager, which may not exist yet.
 * Race buttons pass through RaceAction, which checks for the manager on the tap, and popup buttons
 * also need the main panel to be found. The calendar part works on a projected time kept apart
 * from the race's own timer. The base page supplies the lifecycle section and the preview buttons.
 */
#include "engine/base/EnumName.h"
#include "liveops/foundation/LiveOpsScheduleManager.h"
#include "liveops/race_journey/race/GlimraRaceMainPanel.h"
#include "qa/pages/RotationPage.h"

namespace GlimraRace {
namespace {

using Schedule = LiveOpsScheduleManager;

// Null while there is no manager, so callers test it before they use it.
GlimraRaceManager* Race() { return GlimraRaceManager::instance; }
const char* YesNo(bool isSo) { return isSo ? "Yes" : "No"; }

// Gives days.hours:minutes:seconds, with "-" when there is no race or the race reports no
// remaining time. For example, 93784 seconds are 1 day, 2 hours, 3 minutes and 4 seconds and print
// as "1.02:03:04". A negative remainder is raised to 0, which prints as "0.00:00:00".
std::string DescribeRemainingTime() {
    int seconds = 0;
    if (!Race() || !Race()->RemainTimeInSeconds(seconds)) return "-";
    const TimeSpan left = TimeSpan::FromSeconds(std::max(seconds, 0));
    return Format("{0}.{1:D2}:{2:D2}:{3:D2}", left.Days(), left.Hours(), left.Minutes(), left.Seconds());
}

// The testers' page of the race: its days, its state, its popups.
class GlimraRaceDebugger : public RotationPage {
public:
    GlimraRaceDebugger() : RotationPage("Glimra Race", 101, "glimra_race") {}

private:
    void Build() override {
        AddStatus();
        AddCalendar();
        AddLifecycleSection();
        screen->Separator(10);
        AddRaceActions();
        AddPopupControls();
        screen->CloseFoldout();
    }

    void AddStatus() {
        screen->OpenFoldout("Ombrel / Local Race", true);
        Value("Configuration source", &Schedule::LastLoadSource);
        Value("Rotation enabled", [] { return YesNo(Schedule::Config().isRotationEnabled); });
        Value("Race UTC days", [] { return DaysText(Schedule::Config().glimraRaceDays); });
        Value("Journey UTC days", [] { return DaysText(Schedule::Config().glimraJourneyDays); });
        Value("UTC day now", [] { return EnumName(Schedule::GetCurrentUtcDayOfWeek()); });
        Value("Race scheduled now", [] { return YesNo(Schedule::IsFeatureScheduledNow(Schedule::RACE)); });
        // The null test comes first and short-circuits, so a missing race reads as "No" here and
        // in the other yes-or-no rows that ask the race.
        Value("Race available now", [] { return YesNo(Race() && Race()->IsAvailableNow()); });
        // The number is turned into a string so that both branches have a common type and a
        // missing race can show "-".
        Value("Unlock level", [] { return Race() ? std::to_string(Race()->UnlockLevel()) : "-"; });
        Value("Join eligible", [] { return YesNo(Race() && Race()->CanStart()); });
        Value("Active run", [] { return YesNo(Race() && Race()->currentData.isStarted); });
        // This row stays a plain number, so a missing race shows 0, the same as a run with no
        // steps done. "Total steps" and "Reward coins" do likewise; check "Unlock level", which
        // shows "-", to tell the cases apart.
        Value("Completed steps", [] { return Race() ? Race()->currentData.completedLevels : 0; });
        Value("Total steps", [] { return Race() ? Race()->TotalLevels() : 0; });
        Value("Last level result", [] { return Race() ? EnumName(Race()->LastLevelStatus()) : "-"; });
        Value("Timer", &DescribeRemainingTime);
        Value("Reward coins", [] { return Race() ? Race()->SharedRewardAmount() : 0; });
    }

    // Covers the projected clock of the calendar preview. The projected rows ask the presentation
    // variants of the availability checks, so they can differ from "Race scheduled now" and "Race
    // available now" above.
    void AddCalendar() {
        screen->OpenFoldout("Calendar QA (presentation preview)", true);
        Value("Controls", [] {
            return Schedule::CanUseJourneyRacePresentationQa() ? "Available while the debugger is enabled"
                                                               : "Requires the debugger to be enabled";
        });
        // The time is used only when the call returns true; its starting 0 is never shown as a
        // date.
        Value("Projected UTC", [] {
            int64_t time = 0;
            return Schedule::TryGetJourneyRacePresentationUnixNow(time) ? SortableText(DateTime::FromUnixSeconds(time))
                                                                        : "Schedule not initialized";
        });
        Value("Presentation offset", [] { return Format("{0}s", Schedule::JourneyRacePresentationOffsetSeconds()); });
        Value("Projected Race", [] { return YesNo(Race() && Race()->IsAvailableForJourneyRacePresentationPreview()); });
        Value("Projected Journey", [] { return YesNo(Schedule::IsJourneyScheduledAtPresentationTime()); });
        screen->Label(
            "Scope", std::string("Main-menu icon preview only; saved progress and gameplay timers do not change."));
        AddPreviewButtons();
    }

    // Looks the race up on the tap, which is why the lambdas passed in can dereference Race()
    // without a test of their own. Without a race the tap does nothing to it.
    void RaceAction(const std::string& label, void (*act)()) {
        Action(label, [act] {
            if (Race()) act();
        });
    }

    void AddRaceActions() {
        screen->OpenFoldout("Local Race QA", true);
        // Takes a typed number, so it can't use RaceAction and repeats the null check itself.
        NumberInput("Reduce Time (min)", "60", [](int minutes) {
            if (Race()) Race()->DEBUG_ShortenTime(minutes);
        });
        RaceAction("<color=green>Win Level</color>", [] { Race()->DEBUG_LevelComplete(true); });
        RaceAction("<color=red>Lose Level</color>", [] { Race()->DEBUG_LevelComplete(false); });
        RaceAction("Complete Race", [] { Race()->DEBUG_CompleteRace(); });
        RaceAction("<color=red>Reset Race</color>", [] { Race()->DEBUG_ResetRace(); });
        RaceAction("<color=red>Clear Race Data</color>", [] { Race()->DEBUG_ClearData(); });
    }

    void AddPopupControls() {
        using Hub = GlimraRaceMainPanel;
        // A new popup control needs just a row in this table: the label and the panel method it
        // calls. The methods must take no arguments and return nothing to fit the pair's type.
        constexpr std::pair<const char*, void (Hub::*)()> controls[] = {{"Open GlimraRace Panel", &Hub::DebugOpenPanel},
            {"Close GlimraRace Panel", &Hub::DebugClosePanel}, {"Open Start Popup", &Hub::DebugOpenStartPopup},
            {"Close Start Popup", &Hub::DebugCloseStartPopup},
            {"Open Introduction Popup", &Hub::DebugOpenIntroductionPopup},
            {"Close Introduction Popup", &Hub::DebugCloseIntroductionPopup},
            {"Open Progress Popup", &Hub::DebugOpenProgressPopup},
            {"Close Progress Popup", &Hub::DebugCloseProgressPopup}, {"Open Fail Popup", &Hub::DebugOpenFailPopup},
            {"Close Fail Popup", &Hub::DebugCloseFailPopup}, {"Open Cooldown Popup", &Hub::DebugOpenCooldownPopup},
            {"Close Cooldown Popup", &Hub::DebugCloseCooldownPopup},
            {"<color=red>Close All Race Popups</color>", &Hub::DebugCloseAllPopups}};
        screen->OpenFoldout("UI Popup Controls", true);
        for (const auto& control : controls)
            Action(control.first, [act = control.second] {
                // The method pointer was copied into the lambda because the loop's reference ends
                // with this method, long before a tap. The panel is searched for on each tap, so
                // one that appears later is still found. If either the panel or the race is
                // missing, nothing is called.
                if (Hub* hub = Hub::Find(); hub && Race()) (hub->*act)();
            });
    }
};

DebuggerPage<GlimraRaceDebugger> page;

}
}
