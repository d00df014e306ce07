/*
 * Drives the race and journey pages by debugger commands in a played game. The tests check that
 * the two clocks stay apart, that a replayed transition does not touch saved progress, and that
 * pressing the widgets raises no errors.
 */
#include "app/startup/InitializeManager.h"
#include "engine/platform/Preferences.h"
#include "liveops/race_journey/journey/ui/GlimraJourneyMainPanel.h"
#include "tests/play/JourneyTest.h"

TEST_CASE("race page: its preview moves only the buttons, its other clock everything, and both need the switch") {
    JourneyTest game;
    const auto shows = [&](const std::string& label) { return game.Print("debug \"Glimra Race/" + label + "\""); };
    // Off comes first, in the same game: had a refused press moved a clock, the totals of the
    // second round would be wrong.
    for (bool isOn : {false, true}) {
        InitializeManager::instance->isDebuggerActive = isOn;
        // One above the range, so it is refused; the 60 minutes after it alone make up the
        // expected 3600s.
        game.Do(R"x(debug "Glimra Race/Advance minutes (1-43200)" 43201)x");
        game.Do(R"x(debug "Glimra Race/Advance minutes (1-43200)" 60)x");
        for (int days = 0; days < 5; days++) game.Do(R"(debug "Glimra Race/+1 day")");
        CHECK(shows("QA offset") == (isOn ? "3600s" : "0s"));
        CHECK(shows("Projected Race") == (isOn ? "Yes" : "No"));
        // The preview is five days ahead, but the real clock has moved just an hour, so the race
        // is projected and not yet available.
        CHECK(shows("Race available now") == "No");
        CHECK(game.Sees("JourneyButton") == !isOn);
    }
    // The preview still stands at five days here, so this expects a reset of the shared clock to
    // clear it too.
    game.Do(R"(debug "Glimra Race/Reset shared QA time offset")");
    CHECK(shows("Presentation offset") == "0s");
}

TEST_CASE("journey page: a replay of the gate leaves the saved journey as it was, and saving goes on") {
    JourneyTest game;
    game.Join();
    game.Win();
    CHECK(game.Print(R"x(debug "Glimra Journey/Current / next Journey window (UTC)")x") ==
          "Current: 2026-01-05 00:00:00 UTC – 2026-01-08 00:00:00 UTC");
    game.Do(R"x(debug "Glimra Journey/Test Transition + MiniGame (No Save / J)")x");
    game.Do("debug close");
    REQUIRE(game.Sees("MiniGame/close_btn", 5));
    game.Press("MiniGame/close_btn");
    game.Win();
    // Reads the progress back from the save: one win before the replay and one after make 2.
    game.KillAndReopen();
    CHECK(game.Data().currentStreakInStage == 2);
    CHECK_FALSE(game.Data().miniGameState);
}

TEST_CASE("race and journey pages: every widget can be pressed, in the menu and in a level") {
    JourneyTest game;
    InitializeManager::instance->isDebuggerActive = true;
    const auto pressAll = [&] {
        game.Do(R"(debug all "Glimra Journey" 5)");
        game.SkipDays(5);
        game.Do(R"(debug all "Glimra Race" 5)");
        // With the five days before, this makes a week, so apart from what the clock buttons add,
        // the second round starts on the same weekday.
        game.SkipDays(2);
    };
    pressAll();
    game.EnterLevel();
    pressAll();
    CHECK(game.Errors() == "");
}
