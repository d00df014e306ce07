#include "game/level/LevelBounds.h"
#include "game/level/LevelData.h"
#include "tests/play/BoardWords.h"
#include "tests/play/MixedBoard.h"
#include <doctest/doctest.h>

static LevelData Draw(const std::string& text) {
    LevelData level{.name = "drawn"};
    LevelText::Read(text, level);
    return level;
}

// The board of most cases, and what a case adds to it.
static const std::string Four = "R G B Y\nbelt Oval R20 G20 B20 Y20\n",
                         Block =
                             "R G B\nY O P\nR R R\n"
                             "belt OvalLeftArm R20 G20 B20\nleft Y20 O20 P20 R60\n";

TEST_CASE("a published level that nobody can win is refused, and the log says why") {
    struct Case {
        std::string level;
        const char* reason;
    };
    for (const Case& c :
        {
            Case{". .\nbelt Oval R20", "no boxes"},
            {"R G\nbelt Oval R40", "Green boxes need 20 balls, but there are 0"},
            {"R R\nbelt Oval R20", "Red boxes need 40 balls, but there are 20"},
            {"R G\nbelt Oval R20 G20\nconveyorPointsCount 30", "places on the belts for 10 of 20"},
            {"R R\nbelt OvalLeftArm R20\nleft R20\nleftConveyorPointsCount 3", "places on the belts for 23 of 40"},
            {"R G\nbelt Oval R20 G20\nbucket 0 0 { \"isMultibox\": true, \"multiboxColor\": \"Blue\" }", "Blue boxes"},
            {"R G\nbelt Oval R20 G20\nboxAreas { \"row\": 1, \"column\": 0, \"nestedBallTypes\": [\"Red\"] }",
                "Red boxes"},
            {"R G\nbelt Oval R20 G20\nbucket 1 0 { \"tunnelDirection\": \"Forward\", \"nestedBallTypes\": [\"Red\"] }",
                "Red boxes"},
            {Four + R"(bucket 0 1 { "isLock": true, "lockColor": "Red" })",
                "The lock on cell 0 1 waits for Red keys. It counts 1, but only 0"},
            {Four + R"(bucket 0 1 { "isLock": true, "lockColor": "Red", "isKey": true, "keyColor": "Red" })",
                "Red keys"},
            {Four + R"(
                 bucket 0 1 { "isLock": true, "lockColor": "Red", "isKey": true, "keyColor": "Blue" }
                 bucket 0 2 { "isLock": true, "lockColor": "Blue", "isKey": true, "keyColor": "Red" })",
                "keys"},
            {Four + R"(
                 bucket 0 0 { "isKey": true, "keyColor": "Red" }
                 bucket 0 1 { "isMultipleLock": true, "multipleLockCount": 2, "multipleLockColor": "Red" })",
                "waits for Red keys. It counts 2, but only 1"},
            {Four + R"(
                 bucket 0 0 { "isKey": true, "keyColor": "Red" }
                 bucket 0 1 { "isLock": true, "lockColor": "Red" }
                 chains { "positions": [{ "x": 0, "y": 2 }, { "x": 0, "y": 3 }], "groupBallType": "Red" })",
                "wait for Red keys. They count 2, but there are only 1"},
            {Four + R"(chains { "positions": [{ "x": 0, "y": 2 }, { "x": 0, "y": 3 }], "groupBallType": "Red" })",
                "chain"},
            {Four + R"(curtains { "positions": [{ "x": 0, "y": 2 }, { "x": 0, "y": 3 }], "count": 3 })",
                "The curtain on cell 0 2 waits for boxes. It counts 3, but only 2"},
            {Four + R"(curtains { "positions": [{ "x": 0, "y": 2 }], "count": 0 })", "curtain on cell 0 2 never opens"},
            {Four + R"(bucket 0 1 { "isCrate": true, "crateCount": 4 })",
                "The crate on cell 0 1 waits for boxes. It counts 4, but only 3"},
            {Four + R"(bucket 0 1 { "isIce": true, "iceCount": 301 })", "ice"},
            {Block + R"(numberBoxes { "row": 1, "column": 1, "number": 6 })",
                "The number box on cell 1 1 waits for boxes. It counts 6, but only 5"},
            {Block + R"(numberBoxes { "row": 1, "column": 1 })", "The number box on cell 1 1 never opens"},
            {Block + R"(colorBoxes { "row": 1, "column": 1, "color": "Red", "count": 3 })",
                "waits for Red boxes. It counts 3, but only 2"},
            {"R G\nB Y\nO P\nbelt OvalLeftArm R20 G20 B20 Y20\nleft O20 P20\nboxCrates { \"row\": 1, \"column\": 0 }",
                "The box crate on cell 1 0 waits for boxes. It counts 3, but only 2"},
            {Four + R"(cages { "row": 0, "column": 1 })", "The cage without a path on cell 0 1 never opens"},
            {Four + R"(cages { "row": 0, "column": 1, "path": [{ "x": 7, "y": 7 }] })", "cage"},
        }) {
        CAPTURE(c.level);
        const std::string reason = LevelBounds::WhyUnwinnable(Draw(c.level));
        CAPTURE(reason);
        CHECK(reason.find(c.reason) != reason.npos);
    }
}

TEST_CASE("no level that can be won is refused, however odd") {
    for (const std::string& level : {
             std::string("R G\nbelt Oval R20 G20 B20"),
             std::string("R G\nbelt Oval R20 G20 B20\nconveyorPointsCount 40"),  // what has no place isn't needed
             std::string("R G\nbelt Oval R20 G20\nbucket 1 0 { \"tunnelDirection\": \"Back\", \"nestedBallTypes\": "
                         "[\"Red\"] }"),        // what waits before a wall, neither
             std::string("R R\nbelt Oval R20\nbucket 0 0 { \"isHalf\": true }\nbucket 0 1 { \"isHalf\": true, "
                         "\"halfValue\": true }"),
             std::string("R R\nbelt Oval R20\nbucket 0 0 { \"isLittle\": true }\nbucket 0 1 { \"isLittle\": true }"),
             Four + R"(
                 bucket 0 0 { "isSendBox": true, "sendBoxId": 3 }
                 bucket 0 1 { "isSendBoxTarget": true, "sendBoxTargetId": 3, "isLock": true, "lockColor": "Red" })",
             Four + R"(
                 curtains { "positions": [{ "x": 0, "y": 1 }], "count": 9 }
                 bucketConnections { "fromRow": 0, "fromColumn": 0, "toRow": 0, "toColumn": 1 })",
             Four + R"(
                 chains { "positions": [{ "x": 0, "y": 1 }, { "x": 0, "y": 1 }], "groupBallType": "Red" }
                 bucketConnections { "fromRow": 0, "fromColumn": 0, "toRow": 0, "toColumn": 1 })",
             Four + R"(
                 bucket 0 0 { "isKey": true, "keyColor": "Red" }
                 bucket 0 1 { "isLock": true, "lockColor": "Red", "isKey": true, "keyColor": "Red" }
                 bucket 0 2 { "isLock": true, "lockColor": "Red" })",
             Four + R"(curtains { "positions": [{ "x": 0, "y": 3 }], "count": 3 })",
             Four + R"(bucket 0 1 { "isCrate": true, "crateCount": 3 })",
             Four + R"(bucket 0 1 { "isIce": true, "iceCount": 300 })",
             Four + R"(numberBoxes { "row": 0, "column": 0, "number": 50 })",        // it isn't built on one row
             Four + R"(cages { "row": 0, "column": 1, "path": [{ "x": 0, "y": 0 }] })",
             Block + R"(numberBoxes { "row": 1, "column": 1, "number": 5 })",
             Block + R"(colorBoxes { "row": 1, "column": 1, "color": "Red", "count": 2 })",
         }) {
        CAPTURE(level);
        CHECK(LevelBounds::WhyUnwinnable(Draw(level)) == "");
        TestGame game;
        StartLevel(game, level);
        CHECK_NOTHROW(game.Do("solve within 120"));
    }
}

TEST_CASE("of boards by chance only those are refused that nobody wins") {
    for (int seed = 0, refused = 0; refused < 10 && seed < 200; seed++) {
        RandomStream chance(seed);
        const LevelData level = MixBoard(chance);
        const std::string reason = LevelBounds::WhyUnwinnable(level);
        if (reason.empty()) continue;
        refused++;
        CAPTURE(seed);
        CAPTURE(reason);
        TestGame game({.seed = uint64_t(seed) + 1});
        StartLevel(game, level);
        CHECK_NOTHROW(game.Do("solve within 200 or lose"));
        CHECK_FALSE(game.Is("won"));
    }
}
