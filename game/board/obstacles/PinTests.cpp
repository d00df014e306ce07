/*
 * Plays small levels to check two kinds of pins: those that lie across cells and close them with
 * blocks, and those stuck through buckets that hold these in place. The cases build a board from
 * text, tap buckets or change cells directly, let game time pass and then look at blocks, cells
 * and buckets. Positions are row, then column, counted from 0. The order of taps matters, since a
 * pin gives way when one particular bucket has left.
 */
#include "game/board/buckets/Bucket.h"
#include "game/board/buckets/PinBox.h"
#include "game/board/obstacles/BoosterBlock.h"
#include "game/board/obstacles/PinBase.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

// A block that is gone counts as broken just like one that is switched off, so the checks hold
// whichever way it disappears.
static bool IsWhole(const BoosterBlock* block) { return block && block->object->IsActive(); }

TEST_CASE("a pin slides out once the bucket behind it has left; its cells open and the blocks break") {
    struct Case {
        std::string board, holder;
        // True for the two pins that lie along row 0, whose blocks break as the pin slides out.
        // False for the one that runs down column 0, whose blocks must outlast it.
        bool isBesideFreeSpace;
    };
    // Pins with two parts.
    const Case cases[] = {
        {"Y . . . O\nB R G G K\npins { \"row\": 0, \"column\": 1, \"direction\": \"Right\", \"pinNumber\": 2 }", "0 0",
            true},
        {"O . . . Y\nK G G R B\npins { \"row\": 0, \"column\": 3, \"direction\": \"Left\", \"pinNumber\": 2 }", "0 4",
            true},
        {"Y O\n. G\n. G\n. G\nB K\npins { \"row\": 1, \"column\": 0, \"direction\": \"Back\", \"pinNumber\": 2 }",
            "0 0", false},
    };
    for (const Case& test : cases) {
        INFO(test.board);
        TestGame game;
        StartLevel(game, test.board + "\nbelt Oval W20");
        const PinBase& pin = *LevelBase::instance->pins[0]->Get<PinBase>();
        REQUIRE(pin.boosterBlocks.size() == 2);
        REQUIRE(pin.pinPartGrids.size() == 2);
        CHECK(pin.blockedBuckets.size() >= 2);
        // Time alone must change nothing: a second later the blocks still stand and their cells
        // are still walls.
        game.Wait(1);
        for (const BoosterBlock* block : pin.boosterBlocks) CHECK(IsWhole(block));
        for (const Grid* cell : pin.pinPartGrids) CHECK(cell->isWall);
        game.Do("tap " + test.holder);
        // The tap by itself doesn't remove the pin. It is still there in the same moment and goes
        // within the next second.
        CHECK(pin.object->IsActive());
        game.Wait(1);
        CHECK_FALSE(pin.object->IsActive());
        // The != turns the flag into the expected state: beside free space a block must be broken,
        // elsewhere it must be whole.
        for (const BoosterBlock* block : pin.boosterBlocks) CHECK(IsWhole(block) != test.isBesideFreeSpace);
        // The cells open in both situations, even where the blocks are still standing.
        for (const Grid* cell : pin.pinPartGrids) CHECK(cell->IsEmpty());
        CHECK(game.Errors() == "");
    }
}

// The pin starts at 1 1 and points right, so its two parts lie on 1 2 and 1 3. The bucket behind
// it is the Y at 1 0.
TEST_CASE("blocks without a free side stay until a neighbour leaves, and then break in a row") {
    TestGame game;
    StartLevel(game, R"(
        O G B K
        Y . . .
        P R L S
        belt Oval W20
        pins { "row": 1, "column": 1, "direction": "Right", "pinNumber": 2 })");
    const PinBase& pin = *LevelBase::instance->pins[0]->Get<PinBase>();
    game.Do("tap 0 0");
    game.Do("tap 1 0");
    game.Wait(1.5f);
    CHECK_FALSE(pin.object->IsActive());
    // The pin has gone by now, but its blocks have not: sliding out and breaking are two separate
    // events.
    CHECK(IsWhole(pin.boosterBlocks[0]));
    CHECK(IsWhole(pin.boosterBlocks[1]));
    // Doctest runs the test case from its start once for each subcase, so both ways begin with a
    // fresh game and whole blocks.
    SUBCASE("by hand") { game.Do("tap 0 3"); }
    SUBCASE("or a bucket is brought to their cell") {
        Grid& from = *LevelBase::instance->GridAt(2, 0);
        Bucket* brought = from.bucket();
        // The old cell lets go first, so that the bucket never belongs to two cells at once.
        from.AssignBucket(nullptr);
        LevelBase::instance->GridAt(1, 2)->SetBucket(brought);
    }
    // The change touches one place, yet both blocks must be broken within 0.3 seconds.
    game.Wait(0.3f);
    CHECK_FALSE(IsWhole(pin.boosterBlocks[0]));
    CHECK_FALSE(IsWhole(pin.boosterBlocks[1]));
}

// Both pins have a single part, one step from their start: right from 1 1 and forward from 2 2.
// Both steps lead to 1 2.
TEST_CASE("where two pins cross, the second one to slide out opens the cell") {
    TestGame game;
    StartLevel(game, R"(
        R G B O
        Y . . P
        K L . R
        G B O P
        belt Oval W20
        pins { "row": 1, "column": 1, "direction": "Right", "pinNumber": 1 }
        pins { "row": 2, "column": 2, "direction": "Forward", "pinNumber": 1 })");
    const Grid* crossing = LevelBase::instance->GridAt(1, 2);
    game.Do("tap 0 0");
    game.Do("tap 1 0");
    game.Wait(1);
    // The first pin is out, but the second still lies on the cell, so it has to stay a wall.
    CHECK(crossing->isWall);
    // Takes away the bucket behind the second pin without a tap, so it needs no free way off the
    // board.
    LevelBase::instance->GridAt(3, 2)->AssignBucket(nullptr);
    game.Wait(1);
    CHECK(crossing->IsEmpty());
}

TEST_CASE("a pin through three buckets holds them until the one at its point has left") {
    struct Case {
        std::string board, target;
        // The cells whose buckets the pin holds. In the last case there are two, because the cell
        // behind the pinned bucket is empty.
        std::vector<Vector2Int> held;
    };
    const Case cases[] = {
        {"R\nB\nG\nY\nbucket 2 0 { \"isPinBucket\": true, \"pinBucketDirection\": \"Forward\" }", "0 0",
            {{1, 0}, {2, 0}, {3, 0}}},
        {"R B G Y\nbucket 0 2 { \"isPinBucket\": true, \"pinBucketDirection\": \"Left\" }", "0 0",
            {{0, 1}, {0, 2}, {0, 3}}},
        {"R . G Y O\nbucket 0 2 { \"isPinBucket\": true, \"pinBucketDirection\": \"Right\" }", "0 4", {{0, 2}, {0, 3}}},
    };
    for (const Case& test : cases) {
        INFO(test.board);
        TestGame game;
        StartLevel(game, test.board + "\nbelt Oval W20");
        const auto countHeld = [&] {
            int count = 0;
            for (Vector2Int cell : test.held) {
                const Bucket* bucket = LevelBase::instance->GridAt(cell.x, cell.y)->bucket();
                // A bucket counts as held only if it is blocked and boosters can't move it either.
                // The sum equals the size of the list when this is true of every cell in it.
                count += bucket->isBlocedFromAFeature() && !bucket->canMovedByBooster();
            }
            return count;
        };
        CHECK(countHeld() == int(test.held.size()));
        game.Do("tap " + test.target);
        // The hold outlasts the tap and ends a little later, within 0.6 seconds.
        CHECK(countHeld() == int(test.held.size()));
        game.Wait(0.6f);
        CHECK(countHeld() == 0);
        CHECK(game.Errors() == "");
    }
}

TEST_CASE("pins without a direction are told and left out") {
    TestGame game;
    StartLevel(game, R"(
        R B
        belt Oval R20 W20
        pins { "row": 0, "column": 0, "pinNumber": 2 }
        bucket 0 1 { "isPinBucket": true })");
    // Searches the errors instead of comparing them, so further messages don't make the check
    // fail.
    CHECK(
        game.Errors().find("This (None) Pin Direction is not implemented in PinBox feature yet!") != std::string::npos);
    CHECK(game.Is("free 0 1"));
    // The pin object still exists and can be asked for. It just has no blocks.
    CHECK(LevelBase::instance->pins[0]->Get<PinBase>()->boosterBlocks.empty());
}

// The pin points left from column 1, so it holds columns 0 and 2 and its point lies off the board.
// The rope ties the pinned bucket to the one in column 3, and tapping that one takes both away.
TEST_CASE("a pinned bucket that a rope pulls away lets go of those beside it") {
    TestGame game;
    StartLevel(game, R"(
        R B G Y
        belt Oval R20 B20 G20 Y20
        bucket 0 1 { "isPinBucket": true, "pinBucketDirection": "Left" }
        bucketConnections { "fromRow": 0, "fromColumn": 1, "toRow": 0, "toColumn": 3 })");
    CHECK(game.Is("not free 0 0"));
    CHECK(game.Is("not free 0 2"));
    game.Do("tap 0 3");
    // No time passes after the tap: the neighbours must be free as soon as the pinned bucket is
    // pulled off.
    CHECK(game.Is("free 0 0"));
    CHECK(game.Is("free 0 2"));
    CHECK(game.Errors() == "");
}
