/*
 * Plays a game whose clock is moved 43200 minutes, or 30 days, through the page's own input, and
 * expects the rows to show season 2 and its end.
 */
#include "app/startup/InitializeManager.h"
#include "tests/play/PassGame.h"

TEST_CASE("pass: who moves the clock on its testers' page reads there of the next season") {
    PassGame game;
    InitializeManager::instance->isDebuggerActive = true;
    game.Do("debug \"Glimra Pass/Advance minutes (1-43200)\" \"43200\"");
    CHECK(game.Print("debug \"Glimra Pass/Season index\"") == "2");
    CHECK(game.Print("debug \"Glimra Pass/Season end (UTC)\"") == "2026-02-16 08:00:00 UTC");

    game.Do("debug all \"Glimra Pass\"");
    game.Wait(1);
    CHECK(game.Errors() == "");
}
