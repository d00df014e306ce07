#include "engine/scene/Object.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ArrowBox.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

static Object* Arrow() {
    return LevelBase::instance->arrowBoxes[0] ? LevelBase::instance->arrowBoxes[0]->object : nullptr;
}

TEST_CASE("an arrow box holds its bucket until the cell that it points at is left") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        belt Oval R20 G20 B20
        arrowBoxes { "row": 0, "column": 1, "direction": "Right" })");
    CHECK(game.Is("not free 0 1"));
    CHECK_FALSE(LevelBase::instance->GridAt(0, 1)->bucket()->canMovedByBooster());
    const Vector3 tip = Arrow()->Child(0)->Child(0)->PointToWorld({0, 0, 0.5f}) - Arrow()->Position();
    CHECK(tip.x > 0.4f);                        // to the right
    game.Do("tap 0 0");
    CHECK(game.Is("not free 0 1"));             // not what it waits for
    game.Do("tap 0 2");
    CHECK(game.Is("free 0 1"));
    game.Wait(0.3f);
    CHECK(Arrow() == nullptr);
    game.Do("tap 0 1");
    CHECK(game.RunUntil("won", 60));
    CHECK(game.Errors() == "");
}

TEST_CASE("an arrow at a closed cell waits until it opens") {
    TestGame game;
    StartLevel(game, R"(
        R . G B
        belt Oval R20 G20 B20
        arrowBoxes { "row": 0, "column": 0, "direction": "Right" })");
    game.Do("tap 0 2");
    CHECK(game.Is("not free 0 0"));             // a wall never opens by itself
    LevelBase::instance->GridAt(0, 1)->isWall = false;
    game.Frame();
    CHECK(game.Is("free 0 0"));
}

TEST_CASE("arrow boxes can be taken off the board at any moment") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        belt Oval R20 G20 B20
        arrowBoxes { "row": 0, "column": 0, "direction": "Up" }
        arrowBoxes { "row": 0, "column": 2, "direction": "Left" }
        arrowBoxes { "row": 7, "column": 7 })");
    CHECK(game.Is("not free 0 0"));             // it points off the board
    game.Do("tap 0 1");                         // the right one is shrinking now
    for (ArrowBox* box : LevelBase::instance->arrowBoxes) {
        box->ForceReleaseAndDestroy();
        box->ForceReleaseAndDestroy();
    }
    CHECK(game.Is("free 0 0"));
    CHECK(game.Is("free 0 2"));
    game.Wait(0.5f);
    for (ArrowBox* box : LevelBase::instance->arrowBoxes) CHECK(box == nullptr);
}

TEST_CASE("an arrow box goes with its bucket and points at what it still waits for") {
    TestGame game;
    StartLevel(game, R"(
        R G
        Y B
        belt Oval R20 G20 B20 Y20
        arrowBoxes { "row": 1, "column": 0, "direction": "Right" }
        carriers { "row": 1, "column": 0, "direction": "Forward" })");
    game.Do("tap 0 0");
    game.Wait(0.5f);
    CHECK(game.Is("cell 0 0 yellow"));
    CHECK(game.Is("not free 0 0"));
    const Vector3 tip =
        Arrow()->Child(0)->Child(0)->PointToWorld({0, 0, 0.5f}) - LevelBase::instance->GridAt(0, 0)->Position();
    CHECK(tip.x > 0.2f);                        // down to the right
    CHECK(tip.z < -0.2f);
    game.Do("tap 0 1");
    game.Do("tap 1 1");
    CHECK(game.Is("free 0 0"));
}

TEST_CASE("a loop that carries a bucket to where its arrow points frees it") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        Y P .
        belt OvalRightArm R20 G20 B20 Y20
        right P20
        arrowBoxes { "row": 0, "column": 0, "direction": "Right" }
        directions { "row": 0, "column": 0, "direction": "Right" }
        directions { "row": 0, "column": 1, "direction": "Back" }
        directions { "row": 1, "column": 1, "direction": "Left" }
        directions { "row": 1, "column": 0, "direction": "Forward" })");
    game.Do("tap 0 2");
    game.Wait(1);
    CHECK(game.Is("cell 0 1 red"));
    CHECK(game.Is("free 0 1"));
}

TEST_CASE("an arrow sees a cell that a light opens after the last move") {
    TestGame game;
    StartLevel(game, R"(
        . R
        B .
        belt Oval R20 B20
        arrowBoxes { "row": 1, "column": 0, "direction": "Up" }
        lights { "row": 0, "column": 0, "watchMask": 4 })");
    game.Do("tap 0 1");
    CHECK(game.RunUntil("free 1 0", 5));
    game.Do("tap 1 0");
    CHECK(game.RunUntil("won", 60));
}
