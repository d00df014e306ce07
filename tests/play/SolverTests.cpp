#include "engine/base/Content.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

TEST_CASE("a patient player wins every authored level") {
    for (const std::string& file : Content::List("levels", ".json")) {
        const std::string name = file.substr(7, file.size() - 12);          // without folder and ending
        INFO(name);
        TestGame game;
        game.Do("level " + name);
        CHECK_NOTHROW(game.Do("solve within 300"));
        CHECK(game.Is("won"));
        CHECK(game.Errors() == "");
    }
}
