/*
 * Shows testers the live state of the collection bar and lets them change its clock, tokens,
 * milestones and cycle. Build lays out the sections once per showing; the rows are functions that
 * read the manager again at each refresh. Buttons that may affect the cycle go through BarAction,
 * which has the manager work it out again before the rows are read. The rest use plain Action and
 * look after saving or refreshing themselves.
 */
#include "engine/base/Format.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "liveops/collection_bar/ui/CollectionBarWidget.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "qa/pages/GamePage.h"

namespace CollectionBar {
namespace {

// Needs a living manager, as do Data and Config below, which go through it. Build checks for one
// before it adds a row that uses them.
CollectionBarManager& Bar() { return *CollectionBarManager::instance.Get(); }
CollectionBarData& Data() { return Bar().currentData; }
const CollectionBarConfig& Config() { return Bar().config; }

// Negative time counts as 0. Under a day the text is a clock, so 3725 gives "01:02:05"; from a day
// on the units are spelled out, so 90061 gives "01d 01h 01m 01s".
std::string FormatRemain(int seconds) {
    const TimeSpan left = TimeSpan::FromSeconds(std::max(seconds, 0));
    if (left.Days() < 1) return Format("{0:D2}:{1:D2}:{2:D2}", left.Hours(), left.Minutes(), left.Seconds());
    return Format("{0:D2}d {1:D2}h {2:D2}m {3:D2}s", left.Days(), left.Hours(), left.Minutes(), left.Seconds());
}

std::string WindowText(bool isOn, int days) { return Format("{0} ({1}d)", isOn, days); }

// The testers' page of the collection bar: its calendar, its tokens, its milestones.
class CollectionBarDebugger : public GamePage {
public:
    CollectionBarDebugger() : GamePage("Collection Bar", 104, "collection_bar") {}

private:
    void Build() override {
        // Stands before the early return, so the page follows the clock even when it has just the
        // one row.
        FollowClock();
        // All sections below dereference the manager. A manager that appears later is noticed at
        // the next showing, since a refresh rereads rows but doesn't build them.
        if (!CollectionBarManager::instance)
            return Value("Status", [] { return "CollectionBarManager instance is missing"; });
        BuildStatus();
        BuildTimeSkip();
        BuildTokens();
        BuildSchedule();
        BuildSimulators();
        screen->OpenFoldout("Danger Zone", true);
        BarAction("<color=red>RESET ALL COLLECTION BAR DATA</color>", [] { Bar().DEBUG_ResetAllData(); });
        screen->CloseFoldout();
    }

    void BuildStatus() {
        screen->OpenFoldout("Status", true);
        Value("Config Source", [] { return *CollectionBarManager::LastLoadSourceDescription; });
        Value("Remote isActive", [] { return Config().isActive ? "true" : "false"; });
        Value("Unlock Level", [] { return Config().unlockLevel; });
        // GameManager is checked on its own: the bar's manager being there says nothing about it.
        Value(
            "Player Level", [] { return GameManager::instance ? std::to_string(GameManager::instance->level) : "-"; });
        Value("Locked By Level", [] { return Bar().IsLockedByLevel(); });
        Value("Feature Available", [] { return Bar().IsFeatureAvailable(); });
        Value("Event Active (schedule)", [] { return Bar().IsEventActive(); });
        Value("Run Id", [] { return Data().runId; });
        Value("Event Type", [] { return Data().eventType; });
        Value("Weekday Enabled", [] { return WindowText(Config().weekdayEventEnabled, Config().weekdayDurationDays); });
        Value("Weekend Enabled", [] { return WindowText(Config().weekendEventEnabled, Config().weekendDurationDays); });
        Value("Fixed Duration Enabled",
            [] { return WindowText(Config().fixedDurationEnabled, Config().fixedDurationDays); });
        Value("Cycle Start (UTC)", [] { return UtcText(Data().cycleStartUnix); });
        Value("Cycle End (UTC)", [] { return UtcText(Data().cycleEndUnix); });
        // The call reports through its return value whether there is a window at all, and fills
        // seconds if so. That keeps "Outside window" apart from a window with 0 seconds left.
        Value("Remaining Time", [] {
            int seconds = 0;
            return Bar().RemainTimeInSeconds(seconds) ? FormatRemain(seconds) : "Outside window";
        });
        Value("Tokens", [] { return Data().tokens; });
        Value("Granted Milestones",
            [] { return Data().grantedMilestones.empty() ? "none" : ListText(Data().grantedMilestones); });
        // A null milestone means that none is left to reach.
        Value("Next Milestone", [] {
            const Milestone* next = Bar().GetNextMilestone();
            return next ? Format("#{0} @ {1} tokens", next->milestoneIndex, next->tokensRequired) : "All complete";
        });
        Value("Participation Count", [] { return Data().participationCount; });
        Value("FTUE Seen", [] { return Data().hasSeenFtue ? "true" : "false"; });
        // Does nothing of its own, because BarAction already refreshes the cycle and then the
        // page.
        BarAction("Refresh Cycle + Widgets", [] {});
    }

    // These buttons move the clock that the live events share, so other events feel the skip as
    // well. Skips add up until the offset is reset.
    void BuildTimeSkip() {
        screen->OpenFoldout("Time Skip", true);
        DescribeClock();
        BarAction("+1 Minute", [] { OfferPopupTime::DebugSkipMinutes(1); });
        BarAction("+15 Minutes", [] { OfferPopupTime::DebugSkipMinutes(15); });
        BarAction("+1 Hour", [] { OfferPopupTime::DebugSkipHours(1); });
        BarAction("+6 Hours", [] { OfferPopupTime::DebugSkipHours(6); });
        BarAction("+12 Hours", [] { OfferPopupTime::DebugSkipHours(12); });
        BarAction("+1 Day", [] { OfferPopupTime::DebugSkipDays(1); });
        BarAction("+3 Days", [] { OfferPopupTime::DebugSkipDays(3); });
        // Typed minutes don't pass through BarAction, so the cycle is refreshed here. The function
        // is called just for 1 to 43200 minutes and while the QA clock may be used; MinutesInput
        // sees to both.
        MinutesInput([](int minutes) {
            OfferPopupTime::DebugSkipMinutes(minutes);
            Bar().DEBUG_ForceRefreshCycle();
        });
        BarAction("<color=red>Reset Time Offset</color>", [] { OfferPopupTime::DebugResetTimeOffset(); });
    }

    void BuildTokens() {
        screen->OpenFoldout("Tokens & Milestones", true);
        // The amount is captured by value, since the loop variable is gone by the time a button is
        // pressed.
        for (int amount : {10, 50, 100, 500})
            BarAction(Format("Add {0} Tokens", amount), [amount] { Bar().DEBUG_AddTokens(amount); });
        // The count offered as a placeholder is taken when the page is built; the "Tokens" row is
        // the one that keeps up.
        NumberInput("Set Tokens", std::to_string(Data().tokens), [](int amount) {
            Bar().DEBUG_SetTokens(amount);
            Bar().DEBUG_ForceRefreshCycle();
        });
        // Sets the total to 2059 instead of adding to it. The number stands in the label as well,
        // so the two have to change together.
        BarAction("<color=green>Complete All Milestones (2059 tokens)</color>", [] { Bar().DEBUG_SetTokens(2059); });
        BarAction("Clear Granted Milestones", [] { Bar().DEBUG_ClearGrantedMilestones(); });
    }

    void BuildSchedule() {
        screen->OpenFoldout("Schedule / Cycle", true);
        BarAction("<color=orange>Force End Current Cycle (hide widget)</color>", [] { Bar().DEBUG_ForceEndCycle(); });
        BarAction("Force EnsureCycle From Server Time", [] { Bar().EnsureCycleFromServerTime(); });
        // Writes the flag straight into the data, so it must also ask for the save. The cycle
        // doesn't depend on this button, hence Action and not BarAction.
        Action("Toggle FTUE Seen", [] {
            Data().hasSeenFtue = !Data().hasSeenFtue;
            Bar().SaveData();
        });
    }

    void BuildSimulators() {
        screen->OpenFoldout("Simulators", true);
        // Goes out over the game's bus, so whatever else listens for a finished level reacts too,
        // not just the bar.
        Action("Simulate Level Win", [] { BusSystem::CallOnLevelComplete(true); });
        Action("Simulate Level Lose", [] { BusSystem::CallOnLevelComplete(false); });
        Action("Refresh HUD Widgets", [] { CollectionBarWidget::RefreshAll(); });
    }

    // Afterwards the run is looked up anew.
    void BarAction(const std::string& label, Callback<void()> act) {
        // The order matters: act may move the clock or the tokens, the cycle is then worked out
        // from that, and Action refreshes the rows last. With "+1 Day" the rows thus show the
        // cycle of the new day.
        Action(label, [act] {
            act();
            Bar().DEBUG_ForceRefreshCycle();
        });
    }
};

// The class is local to this file, so this object is the one way by which the debugger can get at
// the page.
DebuggerPage<CollectionBarDebugger> page;

}
}
