#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/Content.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

TEST_CASE("a patient player wins every level that was drawn by hand") {
    for (const std::string& file : Content::List("levels", ".json")) {
        const std::string name = file.substr(7, file.size() - 12);          // without folder and ending
        if (name.starts_with("Mixed_")) continue;                           // these have their stored solutions
        INFO(name);
        TestGame game;
        game.Do("level " + name);
        const int moves = PuzzleAnalytics::Instance->movesLeft;
        CHECK_NOTHROW(game.Do("solve within 300"));
        CHECK(game.Is("won"));
        CHECK(PuzzleAnalytics::Instance->movesUsed == moves);   // else a loss near the end would be called won
        CHECK(game.Errors() == "");
    }
}
