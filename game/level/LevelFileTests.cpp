/*
 * Checks the level files that ship with the game against each other, without a scene or a display.
 * One case adds up the balls of each level's belts and compares them with the belt lengths and
 * with what the buckets need; the other compares the catalogue with the list of difficulties,
 * entry by entry.
 */
#include "engine/base/Content.h"
#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Run.h"
#include "game/level/DifficultyOrder.h"
#include "game/level/LevelBounds.h"
#include "game/level/LevelConfig.h"
#include "game/level/LevelData.h"
#include "tests/play/MixedBoard.h"
#include <doctest/doctest.h>
#include <map>

static std::vector<const LevelData*> AuthoredLevels() {
    std::vector<const LevelData*> levels;
    for (const std::string& file : Content::List("levels", ".json")) {
        const std::string name = file.substr(file.rfind('/') + 1);
        // Assets are asked for by bare name, so the folder and the five characters of ".json" are
        // cut off.
        levels.push_back(LoadAsset<LevelData>(name.substr(0, name.size() - 5)));
        REQUIRE(levels.back());
    }
    return levels;
}

// Returns the sum of this belt alone but adds to the colours in balls, which the caller passes on
// from belt to belt.
static int CountBalls(const std::vector<TypeCreator>& runs, std::map<BallTypes, int>& balls) {
    int count = 0;
    for (const TypeCreator& run : runs) {
        CHECK(run.ballCount > 0);
        count += run.ballCount;
        balls[run.BallTypes] += run.ballCount;
    }
    return count;
}

// Otherwise the belt never reports that it is ready, or a bucket never gets full.
TEST_CASE("every authored level fills its belts to the last point and each bucket to the rim, and lets go of all") {
    Run run({.firstScene = "", .isHeadless = true});
    const std::vector<const LevelData*> levels = AuthoredLevels();
    REQUIRE(levels.size() >= 10);
    for (const LevelData* level : levels) {
        INFO(level->name);
        std::map<BallTypes, int> balls;
        CHECK(CountBalls(level->typeCreators, balls) == level->conveyorPointsCount);
        CHECK(CountBalls(level->leftTypeCreators, balls) == level->leftConveyorPointsCount);
        CHECK(CountBalls(level->rightTypeCreators, balls) == level->rightConveyorPointsCount);
        // Valid only after all three counts above, since a bucket may be filled from any of the
        // belts.
        CHECK(balls == BallsFor(*level));
        // The answer is a reason in words; an empty one means that none was found.
        CHECK(LevelBounds::WhyUnwinnable(*level) == "");
    }
}

TEST_CASE("the catalogue of levels names files that exist, in the order of play, and how hard each is") {
    Run run({.firstScene = "", .isHeadless = true});
    const auto* config = LoadAsset<LevelConfig>("MainLevels");
    REQUIRE(config);
    REQUIRE(config->levels.size() >= 10);
    CHECK(config->levels[0] == LoadAsset<LevelData>("Level_1"));
    const auto* order = LoadAsset<DifficultyOrder>("DifficultyOrder");
    REQUIRE(order);
    // The loop below uses one index for both lists, so unequal lengths must stop the case here.
    REQUIRE(order->difficulties.size() == config->levels.size());
    for (size_t i = 0; i < config->levels.size(); i++) {
        REQUIRE(config->levels[i]);
        CHECK(config->levels[i]->difficulty == order->difficulties[i]);
        CHECK(config->levels[i]->IsFixedForceToJson == config->levels[i].IsFixedForceToJson());
    }
}
