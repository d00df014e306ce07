/*
 * Lets the solver play the level files that are outside the campaign or carry a lesson, each in a
 * game of its own. A level must be won within its moves and leave no errors.
 */
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/Content.h"
#include "engine/scene/Assets.h"
#include "game/level/LevelConfig.h"
#include "game/level/LevelData.h"
#include "tests/play/TestGame.h"
#include <algorithm>
#include <doctest/doctest.h>

TEST_CASE("a patient player wins every lesson, and every board that isn't in the campaign") {
    const std::vector<CatalogueLevel>& campaign = LoadAsset<LevelConfig>("MainLevels")->levels;
    for (const std::string& file : Content::List("levels", ".json")) {
        // "levels/" has 7 characters and ".json" 5, so 12 go: "levels/abc.json" gives "abc".
        const std::string name = file.substr(7, file.size() - 12);          // without folder and ending
        const auto isIt = [&name](const CatalogueLevel& level) { return level.Name() == name; };
        const auto level = std::find_if(campaign.begin(), campaign.end(), isIt);
        if (level != campaign.end() && (*level)->lesson.empty()) continue;  // it has its stored solution
        INFO(name);
        TestGame game;
        game.Do("level " + name);
        // Must be read after the level has loaded and before the solver spends moves.
        const int moves = PuzzleAnalytics::Instance->movesLeft;
        // A failed CHECK doesn't end the test, so the remaining checks still run.
        CHECK_NOTHROW(game.Do("solve within 300"));
        CHECK(game.Is("won"));
        CHECK(PuzzleAnalytics::Instance->movesUsed == moves);   // else a loss near the end would be called won
        CHECK(game.Errors() == "");
    }
}
