/*
 * Carries out what the game's debugger pages share: setting up a page, wiring its buttons and
 * inputs, and following the QA clock, along with a few texts. SetupScreen runs first and stores
 * the screen that the other methods rely on.
 */
#include "qa/pages/GamePage.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Text.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "qa/pages/CustomDebuggerIcons.h"

void GamePage::SetupScreen(Screen& newScreen) {
    // Must come before Build, whose rows and buttons are added through this pointer.
    screen = &newScreen;
    CustomDebuggerIcons::Apply(newScreen, iconKey);
    Build();
}

void GamePage::Action(const std::string& label, Callback<void()> act) {
    screen->Button(label, [this, act] {
        act();
        screen->RefreshWidgets();
    });
}

void GamePage::NumberInput(const std::string& label, const std::string& placeholder, Callback<void(int)> act) {
    screen->ButtonWithInput(label, placeholder, [this, act](const std::string& typed) {
        int number = 0;
        // Text that isn't a number ends here, before act and before the refresh.
        if (!TryParseInt(typed, number)) return;
        act(number);
        screen->RefreshWidgets();
    });
}

void GamePage::MinutesInput(Callback<void(int)> skip) {
    NumberInput("Advance minutes (1-43200)", "60", [skip](int minutes) {
        // Checked at the press, so flipping the switch takes effect without rebuilding the page.
        // 43200 minutes are 30 days.
        if (minutes >= 1 && minutes <= 43200 && OfferPopupTime::CanUseLiveOpsQaTime()) skip(minutes);
    });
}

void GamePage::DescribeClock() {
    Value("Shared QA offset", [] { return Format("{0}s", OfferPopupTime::DebugOffsetSecondsTotal()); });
    screen->Label("Time skip scope",
        std::string(
            "Advances all LiveOps and can change saved season progress. Resetting the offset does not restore progress."));
}

void GamePage::FollowClock() {
    // Pages are built at each showing, so without Remove one change of the clock would refresh a
    // page several times. RefreshWidgets is virtual, so a page's own version is the one called.
    for (Event<>* news : {&*OfferPopupTime::OnDebugTimeChanged, &*OfferPopupTime::OnServerTimeResynced}) {
        news->Remove(this, &GamePage::RefreshWidgets);          // from an earlier build in this run
        news->Add(this, &GamePage::RefreshWidgets);
    }
}

int MainLevelCount() {
    return InitializeManager::instance ? int(InitializeManager::instance->remoteLevelsList.levels.size()) : 0;
}
std::string UtcText(int64_t unixSeconds) {
    // Zero and negative values both stand for no time.
    return unixSeconds < 1 ? "-" : DateTime::FromUnixSeconds(unixSeconds).ToText("yyyy-MM-dd HH:mm:ss 'UTC'");
}
// Runs from year down to second at fixed width, so sorting the text sorts the times.
std::string SortableText(const DateTime& utc) { return utc.ToText("yyyy-MM-dd HH:mm:ss") + "Z"; }
