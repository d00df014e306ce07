// What two elements of the board do to each other.
#include "engine/base/Text.h"
#include "engine/render/Camera.h"
#include "game/board/buckets/Bucket.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardCheck.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

namespace {
struct Case {
    std::string promise, level, steps;          // steps: words of a play, with semicolons between them
};

void PlayAll(const std::vector<Case>& cases) {
    TestGame game;
    for (const Case& each : cases) {
        INFO(each.promise);
        StartLevel(game, each.level);
        MoveWatch moves;
        for (const std::string& step : Split(each.steps, "; ")) {
            INFO(step);
            CHECK_NOTHROW(game.Do(step));
        }
        CHECK_NOTHROW(moves.Expect(game));
    }
    CHECK(game.Errors() == "");
}
}

TEST_CASE("a second tap on a bucket that has just left is no second move") {
    PlayAll({
        {"colours swap once",
            R"(R G B Y
               belt Oval W20
               bucket 0 2 { "isSwitchColor": true, "switchColorID": 1 }
               bucket 0 3 { "isSwitchColor": true, "switchColorID": 1 })",
            "tap 0 0; expect cell 0 2 yellow; tap 0 0; wait 1; expect cell 0 2 yellow"},
        {"a barrier rises once",
            R"(R . G
               . B .
               belt Oval R20 G20 B20
               barriers { "row": 0, "column": 1 })",
            "expect free 1 1; tap 0 2; tap 0 2; wait 1; expect not free 1 1"},
    });
}

TEST_CASE("both buckets of a rope leave, and neither gets lost") {
    PlayAll({
        {"both buckets of a rope leave, also when a tunnel refills the way and a zip flips",
            R"(R O B Y
               G P O O
               . O O O
               belt Oval W20
               bucket 2 0 { "tunnelDirection": "Forward", "nestedBallTypes": ["Red"] }
               bucket 0 3 { "isToggle": true }
               bucketConnections { "fromRow": 1, "fromColumn": 0, "toRow": 1, "toColumn": 1 })",
            "tap 0 0; wait 1; tap 1 0; wait 1; expect slot 1 green; expect slot 2 purple"},
        {"two roped halves while a fitting half already waits: no half may get lost",
            R"(R R R R
               belt Oval R40
               bucket 0 0 { "isHalf": true, "halfValue": true }
               bucket 0 1 { "isHalf": true }
               bucket 0 2 { "isHalf": true, "halfValue": true }
               bucket 0 3 { "isHalf": true }
               bucketConnections { "fromRow": 0, "fromColumn": 1, "toRow": 0, "toColumn": 2 })",
            "tap 0 0; wait 0.6; tap 0 1; wait 0.6; expect buckets 3; tap 0 3; until won within 60"},
        {"two roped little boxes while a third already waits: none may get lost",
            R"(R R R R
               belt Oval R40
               bucket 0 0 { "isLittle": true }
               bucket 0 1 { "isLittle": true }
               bucket 0 2 { "isLittle": true }
               bucket 0 3 { "isLittle": true }
               bucketConnections { "fromRow": 0, "fromColumn": 1, "toRow": 0, "toColumn": 2 })",
            "tap 0 0; wait 0.6; tap 0 1; wait 0.6; expect buckets 3; tap 0 3; until won within 60"},
        {"a bomb in its last move leaves on a rope and doesn't go off",
            R"(R G B Y
               belt Oval R20 G20 B20 Y20
               bucket 0 1 { "isBomb": true, "bombCount": 1 }
               bucketConnections { "fromRow": 0, "fromColumn": 0, "toRow": 0, "toColumn": 1 })",
            "tap 0 0; wait 1.5; expect not lost; expect slot 1 green"},
        {"a rope takes its partner along, also when that one has a closed zip",
            R"(R G B
               belt Oval W20
               bucket 0 1 { "isToggle": true, "switchState": true }
               bucketConnections { "fromRow": 0, "fromColumn": 0, "toRow": 0, "toColumn": 1 })",
            "tap 0 0; wait 1; expect slot 0 red; expect slot 1 green"},
        {"a rope takes a crated partner along, also when there is a zip elsewhere on the board",
            R"(R G B Y
               belt Oval W20
               bucket 0 1 { "isCrate": true, "crateCount": 5 }
               bucket 0 3 { "isToggle": true }
               bucketConnections { "fromRow": 0, "fromColumn": 0, "toRow": 0, "toColumn": 1 })",
            "tap 0 0; wait 1; expect slot 0 red; expect slot 1 green"},
    });
}

TEST_CASE("a block closes its cell before any other element finds it open") {
    PlayAll({
        {"a glove throws nothing onto a block",
            R"(R G
               . B
               belt Oval R20 G20 B20 P20
               bucket 0 0 { "isObstacle": true }
               boxingBoxes { "row": 1, "column": 0, "nestedBallTypes": ["Purple"] })",
            "tap 0 0; wait 3; expect cell 0 0 empty"},
        {"an arrow that points at a block keeps its bucket",
            R"(R B G
               belt Oval R20 B20 G20
               bucket 0 0 { "isObstacle": true }
               arrowBoxes { "row": 0, "column": 1, "direction": "Left" })",
            "tap 0 0; wait 2; expect not free 0 1"},
        {"a light that watches a block stays red",
            R"(R B G
               belt Oval R20 B20 G20
               bucket 0 0 { "isObstacle": true }
               lights { "row": 0, "column": 1, "groupId": 1, "watchMask": 8 })",
            "tap 0 0; wait 2; expect not free 0 1"},
        {"a block rises as its bucket leaves, so the carrier beside it has nowhere to push",
            R"(R B
               belt Oval R20 B20
               bucket 0 0 { "isObstacle": true }
               carriers { "row": 0, "column": 1, "direction": "Left" })",
            "tap 0 0; wait 1; expect cell 0 0 empty; expect cell 0 1 blue"},
        {"the cell of a risen block stays closed, whatever a slider does",
            R"(G R . O
               . B . .
               belt Oval G20 R20 O20 B20
               bucket 0 1 { "isObstacle": true }
               rainbowMoves { "row": 0, "column": 2 })",
            "tap 0 1; wait 2; expect not free 1 1; tap 0 0; wait 2; expect not free 1 1"},
        {"a bucket with wings does not fly out through the cell of a block",
            R"(R . G
               B . .
               belt Oval R20 G20 B20
               bucket 0 0 { "isObstacle": true }
               bucket 1 0 { "isAvailableBox": true })",
            "tap 0 0; wait 2; expect cell 1 0 blue"},
        {"only a tunnel's buckets go first",
            R"(R G
               . B
               belt Oval R20 G20 B20 P20
               bucket 0 0 { "isObstacle": true }
               bucket 1 0 { "tunnelDirection": "Forward", "nestedBallTypes": ["Purple"] })",
            "tap 0 0; wait 1.5; expect cell 0 0 purple; tap 0 0; wait 1; expect cell 0 0 empty"},
        {"a lift comes up under a block, which then closes the cell",
            R"(R G
               B .
               belt Oval R20 G20 B20 P20
               bucket 0 0 { "isObstacle": true }
               elevators { "positions": [{ "x": 0, "y": 0 }], "width": 1, "height": 1, "bucketColors": ["Purple"] })",
            "tap 0 0; until free 0 0 within 9; tap 0 0; wait 1; expect cell 0 0 empty; expect not free 1 0"},
    });
}

TEST_CASE("a bucket that a mover takes away is no longer held by what stayed behind") {
    const std::string board = R"(R B G
               Y O P
               belt Oval R20 B20 G20 Y20 O20 P20
               )",
                      carrier = board + R"(carriers { "row": 0, "column": 1, "direction": "Left" }
               )",
                      loop = board + R"(directions { "row": 0, "column": 0, "direction": "Right" }
               directions { "row": 0, "column": 1, "direction": "Left" }
               )",
                      pushed = "expect not free 0 1; tap 0 0; wait 1; expect cell 0 0 blue; expect free 0 0",
                      turned = "expect not free 0 1; tap 0 2; wait 1; expect cell 0 0 blue; expect free 0 0";
    PlayAll({
        {"by a cage", carrier + R"(cages { "row": 0, "column": 1 })", pushed},
        {"by a light", carrier + R"(lights { "row": 0, "column": 1, "watchMask": 2 })", pushed},
        {"by a neighbour's pin", carrier + R"(bucket 1 1 { "isPinBucket": true, "pinBucketDirection": "Forward" })",
            pushed + "; expect not free 1 1"},
        {"by its own pin, which lets go of the others, too",
            carrier + R"(bucket 0 1 { "isPinBucket": true, "pinBucketDirection": "Forward" })",
            pushed + "; expect free 1 1"},
        {"by a chain", loop + R"(chains { "positions": [{ "x": 0, "y": 1 }, { "x": 1, "y": 1 }] })",
            turned + "; expect not free 1 1"},
        {"by a curtain", loop + R"(curtains { "positions": [{ "x": 0, "y": 1 }], "count": 3 })", turned},
        {"by a compass",
            R"(R B G
               Y . O
               belt Oval R20 B20 G20 Y20 O20
               carriers { "row": 0, "column": 1, "direction": "Left" }
               compasses { "row": 1, "column": 1, "direction": "Forward" })",
            "tap 0 0; wait 1; expect cell 0 0 blue; expect free 0 0"},
        {"by a bar",
            R"(. R G
               . B .
               belt Oval R20 B20 G20
               carriers { "row": 1, "column": 1, "direction": "Forward" }
               candyBoxes { "row": 1, "column": 2, "direction": "Left", "candyNumber": 2 })",
            "tap 0 1; wait 1; expect cell 0 1 blue; expect free 0 1"},
    });
}

TEST_CASE("what holds or waits copes with what moves buckets") {
    PlayAll({
        {"a glove throws nothing below a box, also where a rope has emptied a cell there",
            R"(R G B
               Y O .
               P P P
               belt Oval R20 G20 B20 Y20 O20 P60
               boxCrates { "row": 0, "column": 0 }
               bucketConnections { "fromRow": 0, "fromColumn": 2, "toRow": 0, "toColumn": 1 }
               boxingBoxes { "row": 1, "column": 2, "nestedBallTypes": ["Purple", "Purple"] })",
            "tap 0 2; wait 4; expect cell 0 2 purple; expect cell 0 1 empty"},
        {"a tunnel serves the cell of a glove that has gone",
            R"(R . B
               G . Y
               belt Oval R20 B20 G20 Y20 O20 P20
               bucket 1 1 { "tunnelDirection": "Forward", "nestedBallTypes": ["Orange"] }
               boxingBoxes { "row": 0, "column": 1, "nestedBallTypes": ["Purple"] })",
            "tap 0 0; until cell 0 1 orange within 9; wait 1; expect free 0 1"},
        {"a barrier can't keep a lift down",
            R"(R G
               . B
               belt Oval R20 G20 B20 P40
               barriers { "row": 1, "column": 0 }
               elevators { "positions": [{ "x": 1, "y": 0 }, { "x": 1, "y": 1 }], "bucketColors": ["Purple", "Purple"] })",
            "solve within 90"},
        {"a lift comes up once the chest above it has gone",
            R"(R G .
               B Y O
               belt OvalRightArm R20 G20 B20 Y20
               right O20 P60
               elevators { "positions": [{ "x": 0, "y": 1 }, { "x": 0, "y": 2 }], "bucketColors": ["Purple", "Purple"] }
               boxAreas { "row": 0, "column": 2, "nestedBallTypes": ["Purple"], "checkArea": 128 })",
            "tap 0 1; wait 4; expect cell 0 2 wall; solve within 90"},
        {"a cage closes its empty cell also when a glove was open as it arrived",
            R"(R . B G O
               Y . . . .
               belt Oval R20 B20 G20 O20 Y20 P20
               cages { "row": 0, "column": 2, "path": [{ "x": 0, "y": 3 }, { "x": 0, "y": 0 }] }
               boxingBoxes { "row": 1, "column": 4, "nestedBallTypes": ["Purple"] })",
            "tap 0 0; wait 1; expect free 1 0; tap 0 4; wait 4; expect cell 0 4 purple; expect cell 0 0 empty; expect not free 1 0"},
        {"what a jelly hides does not stand unseen on an open cell",
            R"(R G Y
               B O P
               G Y R
               belt Oval R40 G40 Y40 B20 O20 P20
               carriers { "row": 1, "column": 0, "direction": "Forward" }
               colorBoxes { "row": 1, "column": 0, "color": "Green", "count": 1 })",
            "tap 0 0; wait 2; expect cell 0 0 empty"},
        {"a chest looks at its cells after a move, not when a carrier empties one later",
            R"(R B G
               Y O .
               belt Oval R20 B20 G20 Y20 O20 P20
               carriers { "row": 0, "column": 1, "direction": "Left" }
               carriers { "row": 0, "column": 2, "direction": "Left" }
               boxAreas { "row": 1, "column": 2, "nestedBallTypes": ["Purple"], "checkArea": 2 })",
            "tap 0 0; wait 3; expect cell 0 0 blue; expect cell 0 1 green; expect cell 0 2 empty"},
        {"a chest opens without a move when none can be made",
            R"(R B G
               . . .
               belt Oval R20 B20 G20 P20
               bucket 0 1 { "isIce": true, "iceCount": 150 }
               bucket 0 2 { "isIce": true, "iceCount": 150 }
               carriers { "row": 0, "column": 1, "direction": "Left" }
               carriers { "row": 0, "column": 2, "direction": "Left" }
               boxAreas { "row": 1, "column": 2, "nestedBallTypes": ["Purple"], "checkArea": 2 })",
            "tap 0 0; wait 1; expect cell 0 2 empty; until cell 0 2 purple within 30; solve within 90"},
        {"a level is lost although a belt points at a glove, on whatever that stands",
            R"(R G B Y O P
               . . . . . .
               belt Oval W20
               carriers { "row": 0, "column": 5, "direction": "Back" }
               boxingBoxes { "row": 1, "column": 5, "nestedBallTypes": ["Purple"] }
               lines { "row": 1, "column": 5 })",
            "tap 0 0; tap 0 1; tap 0 2; tap 0 3; until lost within 20"},
        {"a loop turns once a glove is done with its cells",
            R"(R B G
               Y O .
               belt Oval R20 B20 G20 Y20 O20 P20
               directions { "row": 0, "column": 1, "direction": "Right" }
               directions { "row": 0, "column": 2, "direction": "Left" }
               boxingBoxes { "row": 1, "column": 2, "nestedBallTypes": ["Purple"] })",
            "tap 0 2; wait 3; expect cell 0 1 purple; expect cell 0 2 blue"},
    });
}

TEST_CASE("a painted slot is there for any colour as soon as its paint has dried") {
    const std::string board = R"(R G B Y O
               . . . . R
               . . . . G
               . . . . B
               . . . . Y
               belt Oval R40 O20 G20 B20 Y20
               bucket 0 0 { "isPaint": true, "paintCount": 1 }
               bucket 0 1 { "isHalf": true }
               bucket 0 2 { "isHalf": true }
               bucket 0 3 { "isHalf": true }
               bucket 2 4 { "isHalf": true, "halfValue": true }
               bucket 3 4 { "isHalf": true, "halfValue": true }
               bucket 4 4 { "isHalf": true, "halfValue": true })";
    const std::string fillSlots = "tap 0 0; tap 0 1; tap 0 2; tap 0 3; until buckets 8 within 60; expect not lost; ";
    PlayAll({
        {"for the player", board, fillSlots + "tap 0 4; expect cell 0 4 empty; solve within 90"},
        {"for a bucket with wings", board + "\nbucket 0 4 { \"isAvailableBox\": true }",
            fillSlots + "wait 0.1; expect cell 0 4 empty"},
    });
}

TEST_CASE("two bombs that go off together leave camera and buckets as they stood") {
    TestGame game;
    StartLevel(game, R"(R B G
                        belt Oval R20 B20 G20
                        bucket 0 1 { "isBomb": true, "bombCount": 1 }
                        bucket 0 2 { "isBomb": true, "bombCount": 1 })");
    game.Wait(1);
    const Vector3 camera = Camera::Main()->Position();
    game.Do("tap 0 0");
    game.Wait(2);
    CHECK(Camera::Main()->Position() == camera);
    CHECK(LevelBase::instance->GridAt(0, 1)->bucket()->object->LocalRotation() == Quaternion(1, 0, 0, 0));
}
