/*
 * Plays levels with the two boxes that throw buckets, the chest (a box area) and the cardboard one
 * (a boxing box). The cases tap buckets away or open and close cells by hand, and then check where
 * the thrown buckets land, what stays inside and when the box gives up its cell. Colours in
 * nestedBallTypes come out in the order in which they are listed. Most waits have an upper limit,
 * so a throw that never comes fails the test.
 */
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BoxArea.h"
#include "game/board/obstacles/BoxingBox.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

static Grid* CellAt(int row, int column) { return LevelBase::instance->GridAt(row, column); }
// Takes the first one in the level, so it may be used only while that box still stands: a box that
// has gone is no longer in the list.
static BoxArea* Chest() { return LevelBase::instance->boxAreas[0]; }
static BoxingBox* Cardboard() { return LevelBase::instance->boxingBoxes[0]; }

TEST_CASE("a chest throws a bucket onto each watched cell that is free, keeps the others, and goes when it is empty") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        Y . O
        P P P
        belt Oval R20 G20 B20 Y20
        boxAreas { "row": 1, "column": 1, "nestedBallTypes": [9, 10], "checkArea": 10 })");
    game.Do("tap 0 0");  // the cell is none of its own: it watches the one before and the one to the left
    game.Wait(2);
    CHECK(game.Is("cell 0 0 empty"));
    CHECK(!Chest()->IsTriggered());
    game.Do("tap 0 1");
    // The cell is reserved as soon as it has been tapped free, before any bucket has left the
    // chest.
    CHECK(Chest()->IsInReserveGrid(CellAt(0, 1)));
    // A reference, so the checks below see the new text each time. It is last read while the chest
    // still exists.
    const std::string& count = Chest()->object->GetInChildren<WorldText>()->text;
    CHECK(count == "2");
    CHECK(game.RunUntil("cell 0 1 lightblue", 1));
    CHECK(count == "1");
    CHECK(game.Is("free 0 1"));
    // Two more seconds bring no second throw, as no other watched cell is free. With one bucket
    // left inside, the chest keeps its own cell shut.
    game.Wait(2);
    CHECK(game.Is("cell 1 1 wall"));
    game.Do("tap 1 0");
    CHECK(game.RunUntil("cell 1 0 pink", 1));
    CHECK(game.RunUntil("cell 1 1 empty", 2));
    CHECK(LevelBase::instance->boxAreas.empty());
    CHECK(game.Errors() == "");
}

// When G leaves 0 1, both the rings at 0 2 and the chest at 1 1 could fill the place. The rings
// don't enter a cell that a box watches, so the bucket has to win.
TEST_CASE("rings leave the cells of a chest to its buckets") {
    TestGame game;
    StartLevel(game, R"(
        R G . Y
        P . O K
        belt Oval R20 G20 B20 Y20
        boxAreas { "row": 1, "column": 1, "nestedBallTypes": [9], "checkArea": 2 }
        rainbowMoves { "row": 0, "column": 2 })");
    game.Do("tap 0 1");
    CHECK(game.RunUntil("cell 0 1 lightblue", 2));
}

// The chest stands at 1 1 with a single bucket, and G is on the cell it watches.
static constexpr const char* chestBehindGreen = R"(
        R G B
        Y . O
        belt Oval R20 G20 B20 Y20
        boxAreas { "row": 1, "column": 1, "nestedBallTypes": [9], "checkArea": 2 })";

TEST_CASE("a chest stays shut while its only free cell is closed, and throws as soon as that opens") {
    TestGame game;
    StartLevel(game, chestBehindGreen);
    // Closed before the tap, so the cell is never open and empty at the same time.
    CellAt(0, 1)->isLightBlocked = true;
    game.Do("tap 0 1");
    for (int frame = 0; frame < 120; frame++) {
        game.Frame();
        // Looks at every frame, because a chest that opened briefly and shut again would go
        // unnoticed at the end.
        REQUIRE(!Chest()->IsTriggered());
    }
    // Only the flag changes and nothing is called, so the chest has to notice the open cell by
    // itself.
    CellAt(0, 1)->isLightBlocked = false;
    CHECK(game.RunUntil("cell 0 1 lightblue", 1));
}

TEST_CASE("a bucket stays in its chest when the cell closes before the throw") {
    TestGame game;
    StartLevel(game, chestBehindGreen);
    game.Do("tap 0 1");
    // The chest must have opened already, or closing the cell would test the same as the case
    // before.
    REQUIRE(Chest()->IsTriggered());
    CellAt(0, 1)->canAcceptBucket = false;
    game.Wait(2);
    CHECK(game.Is("cell 0 1 empty"));
    CHECK(!Chest()->IsTriggered());
    // The bucket that couldn't be thrown is still the next one and comes out when the cell opens
    // again.
    CellAt(0, 1)->canAcceptBucket = true;
    CHECK(game.RunUntil("cell 0 1 lightblue", 1));
}

TEST_CASE("a boxing box answers only a bucket right beside it, and throws onto the nearest free cells of the board") {
    TestGame game;
    StartLevel(game, R"(
        R G B O
        Y . P K
        belt Oval R20 G20 B20 Y20
        boxingBoxes { "row": 1, "column": 1, "nestedBallTypes": [9, 1, 2, 3] })");
    game.Do("tap 0 0");
    game.Do("tap 0 3");
    game.Wait(2);
    CHECK(game.Is("cell 0 0 empty"));  // both are only diagonal or far
    game.Do("tap 0 1");
    CHECK(game.Is("cell 0 1 empty"));
    // Three cells are free and all get reserved at once, even the farthest. By steps from the box
    // they are 0 1, 0 0 and 0 3, which is also the order of the landings.
    CHECK(Cardboard()->IsInReserveGrid(CellAt(0, 3)));
    CHECK(game.RunUntil("cell 0 1 lightblue", 2));
    CHECK(game.RunUntil("cell 0 0 red", 1));
    CHECK(game.RunUntil("cell 0 3 blue", 1));
    game.Wait(1);
    CHECK(game.Is("cell 1 1 wall"));  // one is left
    CHECK(!Cardboard()->IsTriggered());
    // The tapped bucket is the one thrown there before. Its leaving sets off the box again, and
    // the last bucket takes its place.
    game.Do("tap 0 1");
    CHECK(game.RunUntil("cell 0 1 green", 2));
    CHECK(game.RunUntil("cell 1 1 empty", 2));
    CHECK(LevelBase::instance->boxingBoxes.empty());
    CHECK(game.Errors() == "");
}

// Nothing beside it is left that could set it off; without this the level couldn't be won.
TEST_CASE("a boxing box with nobody beside it goes on by itself") {
    TestGame game;
    StartLevel(game, R"(
        R .
        . .
        belt Oval R20 G20 B20 Y20
        boxingBoxes { "row": 1, "column": 1, "nestedBallTypes": [2, 3, 4] })");
    // This bucket is only diagonal to the box, so its leaving doesn't set the box off.
    game.Do("tap 0 0");
    game.Do("solve within 60");
}

TEST_CASE("an empty box shows what is hidden beside it") {
    TestGame game;
    StartLevel(game, R"(
        R G
        . B
        belt Oval R20 G20 B20 Y20
        boxAreas { "row": 1, "column": 0, "nestedBallTypes": [4], "checkArea": 2 }
        bucket 1 1 { "isHidden": true })");
    game.Do("tap 0 0");
    REQUIRE(game.RunUntil("cell 1 0 empty", 3));
    // The hidden bucket was never tapped; the box beside it has revealed it on its way out.
    CHECK(!CellAt(1, 1)->bucket()->hidden.isHidden);
}

// Four boxes stand around the column in the middle, so several of them want the same cells. Their
// colours differ by box, and each has three buckets, more than one tap can make room for.
TEST_CASE("launchers beside the same free cells never send two buckets to one") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        . Y .
        . O .
        P K P
        belt Oval R20 G20 B20 Y20
        boxAreas { "row": 1, "column": 0, "nestedBallTypes": [9, 9, 9] }
        boxAreas { "row": 1, "column": 2, "nestedBallTypes": [8, 8, 8] }
        boxingBoxes { "row": 2, "column": 0, "nestedBallTypes": [1, 1, 1] }
        boxingBoxes { "row": 2, "column": 2, "nestedBallTypes": [3, 3, 3] })");
    for (const char* tap : {"tap 0 1", "tap 0 0", "tap 1 1", "tap 0 2"}) {
        game.Do(tap);
        // Short pauses, so that throws set off by one tap may still be under way when the next
        // cell opens.
        game.Wait(0.4f);
    }
    game.Wait(5);  // each frame checks the board
    CHECK(game.Errors() == "");
}

// The chest and the cage are set on the same cell. The cage must not open it early, and it must
// not keep it shut after the chest has gone.
TEST_CASE("a chest closes its cell until it has gone, whatever else stands there") {
    TestGame game;
    StartLevel(game, R"(
        R .
        belt Oval R20 G20
        boxAreas { "row": 0, "column": 1, "nestedBallTypes": ["Green"], "checkArea": "LeftMiddle" }
        cages { "row": 0, "column": 1 })");
    CHECK(game.Is("cell 0 1 wall"));
    game.Do("tap 0 0");
    CHECK(game.RunUntil("cell 0 1 empty", 5));
}
