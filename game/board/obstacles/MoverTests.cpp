// Elements that move buckets by themselves: carriers, tunnels, direction loops, rainbow sliders and lifts.
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/board/obstacles/Carrier.h"
#include "game/board/obstacles/ElevatorBase.h"
#include "game/board/obstacles/RainbowMove.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

// "R G / B ." once nothing moves any more.
static std::string BoardAfter(TestGame& game, float seconds) {
    // The wait comes first because moves take time; the row breaks then become " / ", so a whole
    // board compares as one line, such as "R / #".
    game.Wait(seconds);
    const std::string rows(Trim(LevelText::Write(**LevelBase::instance)));
    return Replace(rows, "\n", " / ");
}
// Expects a bucket on the cell: callers read the result at once, so a test must only ask for cells
// that are taken by then.
static Bucket* BucketAt(int row, int column) { return LevelBase::instance->GridAt(row, column)->bucket(); }
static float HeightAt(int row, int column) { return BucketAt(row, column)->Position().y; }

TEST_CASE("a line of carriers brings its buckets on, one cell each, as soon as the first has left") {
    TestGame game;
    // Row 0 is the front. Each of the three carriers faces the cell before it, so one bucket
    // leaving at 0 0 moves B, G and Y on in turn and leaves row 3 empty.
    StartLevel(game, R"(
        R O
        B O
        G O
        Y O
        belt Oval R20 B20 G20 Y20
        carriers { "row": 1, "column": 0, "direction": "Forward" }
        carriers { "row": 2, "column": 0, "direction": "Forward" }
        carriers { "row": 3, "column": 0, "direction": "Forward" }
        bucket 3 1 { "isHidden": true })");
    // A bucket on a carrier stands 0.1 higher than one on a plain cell; the later height checks
    // use this to tell that B has come down to 0 0 and G has stepped onto a carrier.
    CHECK(HeightAt(1, 0) == doctest::Approx(0.1f));
    game.Do("tap 0 0");
    // Checked before any time passes: Y still stands at 3 0, so its hidden neighbour has no empty
    // cell beside it yet.
    CHECK(BucketAt(3, 1)->hidden.isHidden);
    CHECK(BoardAfter(game, 0.6f) == "B O / G O / Y O / . O");
    CHECK_FALSE(BucketAt(3, 1)->hidden.isHidden);           // the cell beside it has been left
    CHECK(HeightAt(0, 0) == doctest::Approx(0));
    CHECK(HeightAt(1, 0) == doctest::Approx(0.1f));
    game.Do("tap 0 0");
    game.Do("tap 0 1");                         // beside the line: nothing changes there
    // B and the front O are gone. Column 0 has moved on again, while column 1 has no carriers and
    // keeps its gap in row 0.
    CHECK(BoardAfter(game, 1) == "G . / Y O / . O / . O");
    CHECK(game.Errors() == "");
}

TEST_CASE("a belt that brings a bucket on takes along what holds it") {
    // Each element names the bucket by its starting cell, 1 0. In positions, x is the row and y
    // the column.
    const std::pair<const char*, const char*> holders[] = {
        {"a ring", R"(chainBoxes { "ringRow": 1, "ringColumn": 0, "linkedPositions": [{ "x": 1, "y": 1 }] })"},
        {"the hand that will send it", R"(bucket 1 0 { "isSendBoxTarget": true, "sendBoxTargetId": 3 }
            bucket 1 1 { "isSendBox": true, "sendBoxId": 3, "sendBoxDirection": "Right" })"},
        {"an arrow", R"(arrowBoxes { "row": 1, "column": 0, "direction": "Right" })"},
    };
    for (const auto& [holder, element] : holders) {
        CAPTURE(holder);
        TestGame game;
        StartLevel(game, R"(
            R O
            B O
            belt Oval W20
            carriers { "row": 1, "column": 0, "direction": "Forward" }
            )" + std::string(element));
        game.Do("tap 0 0");
        CHECK(BoardAfter(game, 0.6f) == "B O / . O");
        // B now stands in the front row with nothing before it, so only the holder that came along
        // can still keep it from being free.
        CHECK(game.Is("not free 0 0"));
    }
}

TEST_CASE("a push shows the hidden buckets on all sides of the cell that it has left") {
    // The cell ahead of the centre, as row and column, for each direction: Forward is one row
    // less, Right one column more.
    const std::pair<const char*, Vector2Int> ways[] = {
        {"Forward", {0, 1}}, {"Back", {2, 1}}, {"Left", {1, 0}}, {"Right", {1, 2}}};
    for (const auto& [way, ahead] : ways) {
        INFO(way);
        TestGame game;
        std::string text =
            "O R O\nR B R\nO R O\nbelt Oval W20\ncarriers { \"row\": 1, \"column\": 1, \"direction\": \"" +
            std::string(way) + "\" }";
        for (const auto& [other, side] : ways)
            if (side != ahead) text += Format("\nbucket {0} {1} {{ \"isHidden\": true }}", side.x, side.y);
        StartLevel(game, text);
        // Emptied by hand, without a tap, so the same test works for all four sides; the carriers
        // are then asked to look explicitly.
        LevelBase::instance->GridAt(ahead.x, ahead.y)->AssignBucket(nullptr);
        LevelBase::instance->CheckAllCarriersForMovement();
        game.Wait(1);
        // This includes the cell ahead, where the pushed B stands by now; had the push failed,
        // there would be no bucket there to read.
        for (const auto& [other, side] : ways) CHECK_FALSE(BucketAt(side.x, side.y)->hidden.isHidden);
    }
}

TEST_CASE("carriers never push two buckets to one cell, nor through walls or to one another for ever") {
    struct Case {
        const char *board, *carriers, *taps, *after;
    };
    // First, both outer carriers want the middle cell: G gets it and B stays. Second, 0 1 is a
    // wall, written back as #, so B stays below it. Third, the carriers face each other: once B
    // has gone, O stays at 1 1 although 1 0 is empty, as it would only be sent back and forth.
    const Case cases[] = {
        {"G R B", "0 0 Right / 0 2 Left", "0 1", ". G B"},
        {"R . / G B", "1 1 Forward", "0 0", ". # / G B"},
        {"R G / B O", "1 0 Right / 1 1 Left", "0 0 / 1 0", ". G / . O"},
    };
    for (const Case& test : cases) {
        INFO(test.board);
        TestGame game;
        // Boards are given in the form that BoardAfter returns, so start and expected end can be
        // read side by side.
        std::string text = Replace(test.board, " / ", "\n") + "\nbelt Oval R20 B20 G20 O20";
        for (const std::string& line : Split(test.carriers, " / ")) {
            // The words are row, column and direction: "0 2 Left" is a carrier at row 0, column 2
            // that pushes to column 1.
            const std::vector<std::string> words = Split(line, " ");
            text += "\ncarriers { \"row\": " + words[0] + ", \"column\": " + words[1] + ", \"direction\": \"" +
                    words[2] + "\" }";
        }
        StartLevel(game, text);
        // The taps follow each other without a wait, so in the third case B is tapped as soon as R
        // has been sent off.
        for (const std::string& cell : Split(test.taps, " / ")) game.Do("tap " + cell);
        CHECK(BoardAfter(game, 1) == test.after);
        CHECK(game.Errors() == "");
    }
}

TEST_CASE("a tunnel sends its buckets out in their order, each when the exit has been left") {
    TestGame game;
    StartLevel(game, R"(
        G
        .
        belt Oval G20 R20 B20
        bucket 1 0 { "tunnelDirection": "Forward", "nestedBallTypes": ["Red", "Blue"] })");
    const Tunnel* tunnel = LevelBase::instance->tunnels[0];
    // Only the nested Red and Blue count; the G before the exit does not. The number falls as a
    // bucket comes out, not when that one is tapped.
    CHECK(tunnel->bucketCountText->text == "2");
    game.Do("tap 0 0");
    CHECK(BoardAfter(game, 1) == "R / #");
    CHECK(tunnel->bucketCountText->text == "1");
    game.Do("tap 0 0");
    CHECK(BoardAfter(game, 1) == "B / #");
    // Blue was the last one inside, so the next tap leaves the exit empty.
    CHECK_FALSE(tunnel->HasBuckets());
    game.Do("tap 0 0");
    CHECK(BoardAfter(game, 1) == ". / #");
    CHECK(game.RunUntil("won", 60));            // not before the last one
    CHECK(game.Errors() == "");
}

TEST_CASE("what lies in a tunnel that can never open keeps nobody from winning") {
    TestGame game;
    // Back from row 1 would lead to row 2, which this board does not have, so the nested Red can
    // never come out. Clearing G alone must be enough to win.
    StartLevel(game, R"(
        G
        .
        belt Oval G20 R20
        bucket 1 0 { "tunnelDirection": "Back", "nestedBallTypes": ["Red"] })");
    game.Do("tap 0 0");
    CHECK(game.RunUntil("won", 10));
}

TEST_CASE("a tunnel fills the cell that a carrier empties before the carrier behind does") {
    TestGame game;
    // Three things meet at 0 1: its own carrier takes R to 0 0, the tunnel below opens onto it,
    // and the carrier at 0 2 pushes into it.
    StartLevel(game, R"(
        O R G
        Y . P
        belt Oval O20 R20 B20 G20
        carriers { "row": 0, "column": 1, "direction": "Left" }
        carriers { "row": 0, "column": 2, "direction": "Left" }
        bucket 1 1 { "tunnelDirection": "Forward", "nestedBallTypes": ["Blue"] })");
    game.Do("tap 0 0");
    // Blue from the tunnel has filled 0 1, so G had to wait at 0 2. The height below shows that a
    // bucket out of a tunnel is set on the carrier properly.
    CHECK(BoardAfter(game, 0.8f) == "R B G / Y # P");
    CHECK(HeightAt(0, 1) == doctest::Approx(0.1f));
    game.Do("tap 0 0");
    // The tunnel is empty now, so this time G gets the cell that B has left.
    CHECK(BoardAfter(game, 0.8f) == "B G . / Y # P");
    CHECK(game.Errors() == "");
}

TEST_CASE("a direction loop takes all its buckets and its empty places one cell on with every move") {
    // The four arrows form a ring over columns 0 and 1: 0 0, 0 1, 1 1, 1 0 and back to 0 0. Column
    // 2 lies outside.
    const std::string loop = R"(
        belt Oval O20 R20 B20 G20
        directions { "row": 0, "column": 0, "direction": "Right" }
        directions { "row": 0, "column": 1, "direction": "Back" }
        directions { "row": 1, "column": 1, "direction": "Left" }
        directions { "row": 1, "column": 0, "direction": "Forward" })";
    TestGame game;
    StartLevel(game, "R G O\nB Y P" + loop + "\nbucket 0 0 { \"isHidden\": true }");
    game.Do("tap 0 2");                         // outside it
    // One move on: R goes to 0 1, G to 1 1, Y to 1 0 and B to 0 0. The hidden R is shown in its
    // new place, next to the cell that O has left.
    CHECK(BoardAfter(game, 0.5f) == "B R . / Y G P");
    CHECK_FALSE(BucketAt(0, 1)->hidden.isHidden);
    game.Do("tap 0 0");                         // in it, and at once another one
    game.Do("tap 1 2");
    // Two moves, one for each tap. Without B the first gives "Y . / G R" in the ring; the second,
    // for P, gives "G Y / R .". The empty place travels along like a bucket.
    CHECK(BoardAfter(game, 0.8f) == "G Y . / R . .");
    CHECK(game.Errors() == "");

    StartLevel(
        game, "R G O\nB Y P" + loop + "\nchains { \"positions\": [{ \"x\": 0, \"y\": 0 }, { \"x\": 1, \"y\": 0 }] }");
    game.Do("tap 0 2");
    CHECK(BoardAfter(game, 0.5f) == "R G . / B Y P");       // its first bucket is chained

    // The arrow at 1 0 is left out, so the ring is open. That has to be reported, and the buckets
    // then stay where they are.
    StartLevel(game, R"(
        R G O
        B Y P
        belt Oval O20 R20 B20 G20
        directions { "row": 0, "column": 0, "direction": "Right" }
        directions { "row": 0, "column": 1, "direction": "Back" }
        directions { "row": 1, "column": 1, "direction": "Left" })");
    CHECK(game.Errors().find("Directions must complete a circle!") != std::string::npos);
    game.Do("tap 0 2");
    CHECK(BoardAfter(game, 0.5f) == "R G . / B Y P");
}

TEST_CASE("a rainbow slider follows a bucket that leaves beside it, crosses carriers but never rests on one") {
    TestGame game;
    StartLevel(game, R"(
        R G . Y B
        P O K L S
        belt Oval O20 R20 B20 G20
        carriers { "row": 0, "column": 0, "direction": "Left" }
        rainbowMoves { "row": 0, "column": 2 })");
    // Only the x distance counts, as the slider stays in its row. The cell must also refuse
    // buckets, so a slider that has arrived without closing its cell does not pass.
    const auto standsAt = [](int column) {
        const Vector3 away =
            LevelBase::instance->rainbowMoves[0]->Position() - LevelBase::instance->GridAt(0, column)->Position();
        return std::abs(away.x) < 0.01f && !LevelBase::instance->GridAt(0, column)->canAcceptBucket;
    };
    CHECK(standsAt(2));
    CHECK(game.Is("not free 1 2"));             // it closes the way
    game.Do("tap 0 0");                         // not beside it
    game.Wait(1);
    CHECK(standsAt(2));
    game.Do("tap 0 1");
    game.Wait(1);
    // G left from beside it, so it moved one cell. The empty 0 0 lies further on, but a carrier is
    // there and the slider may not rest on it.
    CHECK(standsAt(1));                         // the next cell is a carrier's
    CHECK(game.Is("free 1 2"));
    game.Do("tap 0 3");                         // no neighbour any more
    game.Wait(1);
    // Y stood beside the slider's first cell, 0 2, but is two cells from where it stands now.
    CHECK(standsAt(1));
    CHECK(game.Errors() == "");
}

TEST_CASE("rings can be taken off the board while they tumble, and leave no closed cell behind") {
    TestGame game;
    StartLevel(game, R"(
        R G B . Y
        belt Oval O20 R20 B20 G20
        rainbowMoves { "row": 0, "column": 3 })");
    RainbowMove& slider = **LevelBase::instance->rainbowMoves.begin();
    // Read before the first move: each move turns the stack over, so the first and last ring
    // change heights.
    const float lowest = slider.circles.front()->LocalPosition().y, highest = slider.circles.back()->LocalPosition().y;
    game.Do("tap 0 2");
    game.Wait(1);                               // the stack stands on its head now
    CHECK(slider.circles.front()->LocalPosition().y == doctest::Approx(highest));
    CHECK(slider.circles.back()->LocalPosition().y == doctest::Approx(lowest));
    game.Do("tap 0 1");
    game.Wait(0.2f);
    // Makes sure that the slider is between two cells when it is removed; otherwise the test would
    // only cover one at rest.
    CHECK(slider.IsMoving());
    // The cells are released before the object goes, and the slider is not used after Destroy.
    slider.ReleaseGridBlockImmediate();
    slider.object->Destroy();
    game.Wait(0.2f);
    CHECK(LevelBase::instance->rainbowMoves.empty());
    // Looks at the whole row, so neither the cell it was leaving nor the one it was heading for
    // can stay closed.
    for (int column = 0; column < 5; column++) {
        const Grid* cell = LevelBase::instance->GridAt(0, column);
        CHECK(cell->canAcceptBucket);
        CHECK_FALSE(cell->isBarrier);
    }
    CHECK(game.Errors() == "");
}

TEST_CASE("an elevator rises once, when all its cells are empty, and that takes no level") {
    TestGame game;
    StartLevel(game, R"(
        R G
        belt Oval B20 Y20
        elevators { "positions": [{ "x": 0, "y": 0 }, { "x": 0, "y": 1 }], "width": 2, "height": 1, "bucketColors": ["Blue"], "newBucketColor": "Yellow" })");
    CHECK(game.Is("free 0 0"));
    game.Do("tap 0 0");
    // One of its two cells is empty, and the elevator still waits for G.
    CHECK(BoardAfter(game, 1) == ". G");
    game.Do("tap 0 1");                         // no ball for either of them on the belt, and no bucket to tap yet
    // The board already lists the new buckets while they are deep below it, so being on a cell
    // does not yet mean that they can be tapped.
    CHECK(BoardAfter(game, 0.5f) == "B Y");
    CHECK(game.Is("not free 0 0"));
    CHECK(HeightAt(0, 0) < -0.5f);
    CHECK(game.RunUntil("free 0 0", 4));
    // For a while no bucket could be tapped; that must not count as a lost level.
    CHECK(game.Is("not lost"));
    CHECK(HeightAt(0, 0) == doctest::Approx(0));
    game.Do("tap 0 0");
    game.Do("tap 0 1");
    // The cells are empty for the second time and stay so: the elevator does not rise again.
    CHECK(BoardAfter(game, 1) == ". .");
    CHECK(game.Errors() == "");
}

TEST_CASE("what is on its way to a cell reserves it, for all but itself") {
    TestGame game;
    StartLevel(game, R"(
        R . G
        B O Y
        belt Oval R20 B20
        rainbowMoves { "row": 0, "column": 1 }
        carriers { "row": 1, "column": 2, "direction": "Forward" })");
    // The slider at 0 1 will head for this cell as soon as R has left it.
    const Grid* cell = LevelBase::instance->GridAt(0, 0);
    CHECK_FALSE(BucketPathfinder::IsReserved(cell));
    game.Do("tap 0 0");
    // No wait after the tap: the reservation must stand at once, or another element could choose
    // the same cell.
    CHECK(BucketPathfinder::IsReserved(cell));
    // Passing the slider leaves out its own claim, so its own target does not look taken to it.
    CHECK_FALSE(BucketPathfinder::IsReserved(cell, LevelBase::instance->rainbowMoves[0]));
    game.Wait(1);
    CHECK_FALSE(BucketPathfinder::IsReserved(cell));
}
