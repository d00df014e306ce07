#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

// The cells whose bucket is held, row by row: "1,2 1,3"
static std::string Held() {
    std::string text;
    for (const Bucket* bucket : LevelBase::instance->buckets)
        if (bucket->isBlocedFromAFeature())
            text += (text.empty() ? "" : " ") + std::to_string(bucket->row) + "," + std::to_string(bucket->column);
    return text;
}

TEST_CASE("a candy bar frees its buckets from the far end, one for each cell beside it that is emptied") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y
        . O P K
        L L L L
        belt Oval R20 G20 B20 Y20
        bucket 2 0 { "isToggle": true }
        candyBoxes { "row": 1, "column": 0, "direction": 3, "candyNumber": 3 })");
    CHECK(Held() == "1,1 1,2 1,3");
    game.Do("tap 0 3");
    CHECK(Held() == "1,1 1,2");
    game.Do("tap 1 3");                         // beyond the new end
    CHECK(Held() == "1,1");
    game.Do("tap 0 2");                         // the bar has become too short to notice
    CHECK(Held() == "1,1");
    CHECK(game.Is("cell 1 0 wall"));
    game.Do("tap 0 0");
    CHECK(Held() == "");
    CHECK(game.RunUntil("cell 1 0 empty", 1));
    CHECK(game.Is("free 2 0"));                 // over the cell of the wrapper, though that still shrinks
    game.Wait(2);
    CHECK(game.Errors() == "");
}

TEST_CASE("a candy bar can lie in any direction") {
    const char* const held[] = {"0,1", "2,1", "1,2", "1,0"};
    for (int direction = 1; direction <= 4; direction++) {
        TestGame game;
        StartLevel(game,
            "R G B\nY O P\nL K W\nbelt Oval R20 G20 B20 Y20\ncandyBoxes { \"row\": 1, \"column\": 1, \"candyNumber\": 1, \"direction\": " +
                std::to_string(direction) + " }");
        const std::string bar = held[direction - 1];
        CHECK(Held() == (bar < "1,1" ? bar + " 1,1" : "1,1 " + bar));       // the one in the wrapper, too
    }
}

TEST_CASE("a tunnel that ends at a candy's wrapper waits until that has gone") {
    TestGame game;
    StartLevel(game, R"(
        R . G
        . . .
        belt Oval R20 G20 B20
        bucket 1 1 { "tunnelDirection": "Forward", "nestedBallTypes": ["Blue"] }
        candyBoxes { "row": 0, "column": 1, "direction": "Right", "candyNumber": 1 })");
    Grid* exit = LevelBase::instance->GridAt(0, 1);
    Tunnel::CheckForTunnelDispenseFromCarrier(exit, false);
    CHECK(!exit->bucket());
    game.Do("tap 0 0");
    game.Wait(2);
    Tunnel::CheckForTunnelDispenseFromCarrier(exit, false);
    CHECK(exit->bucket());
}

TEST_CASE("a candy box without a direction is left out") {
    TestGame game;
    StartLevel(game, "R G\nB .\nbelt Oval R20\ncandyBoxes { \"row\": 1, \"column\": 1, \"candyNumber\": 1 }");
    CHECK(Held() == "");
    CHECK(game.Errors().find("Candy box of (1, 1) needs a direction") != std::string::npos);
}
