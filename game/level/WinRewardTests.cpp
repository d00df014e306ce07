/*
 * Wins one level of each difficulty in the same game and checks the reward and the reported
 * finish.
 */
#include "app/startup/InitializeManager.h"
#include "game/flow/GameManager.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

TEST_CASE("a won level pays the coins of its difficulty") {
    using enum LevelData::Difficulty;
    TestGame game;
    for (const auto& [difficulty, coins] : {std::pair{Easy, 10}, {Medium, 20}, {Hard, 40}, {VeryHard, 80}}) {
        LevelData level{.name = "test"};
        LevelText::Read("R\nbelt Oval R20", level);
        level.difficulty = difficulty;
        StartLevel(game, std::move(level));
        // Fixed here so that the expected sums do not depend on the configured ones.
        InitializeManager::instance->levelRewards = {10, 20, 40, 80};
        InitializeManager::instance->remoteDifficultyOrder.enabled = false;
        // Money carries over from one round to the next, so only the difference is compared: 20
        // more after Medium, whatever Easy left.
        const int before = GameManager::instance->money;
        LevelManager::instance->Success();
        CHECK(GameManager::instance->money == before + coins);
        CHECK(game.Is("reported game_finish status true"));
    }
}
