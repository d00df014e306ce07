#include "app/startup/InitializeManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "tests/play/PassGame.h"

TEST_CASE("pass: its testers' page moves the clock by typed minutes only within bounds and with the switch on") {
    PassGame game;
    const auto type = [&](const std::string& minutes) {
        game.Do("debug \"Glimra Pass/Advance minutes (1-43200)\" \"" + minutes + "\"");
        return OfferPopupTime::DebugOffsetSecondsTotal();
    };
    InitializeManager::instance->isDebuggerActive = false;
    CHECK(type("60") == 0);
    InitializeManager::instance->isDebuggerActive = true;
    for (const char* refused : {"0", "43201", "soon"}) CHECK(type(refused) == 0);
    CHECK(type("43200") == 30 * PassGame::Day);
    CHECK(game.Print("debug \"Glimra Pass/Season index\"") == "2");
    CHECK(game.Print("debug \"Glimra Pass/Season end (UTC)\"") == "2026-02-16 08:00:00 UTC");

    game.Do("debug all \"Glimra Pass\"");
    game.Wait(1);
    CHECK(game.Errors() == "");
}
