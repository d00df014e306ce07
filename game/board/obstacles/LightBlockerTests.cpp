/*
 * Plays small levels to check when lights change phase and what becomes of their cells. The levels
 * cover a group freed by two taps, the forms of the watch mask, lights that see free cells from
 * the start, a cell that something else has closed, and a cell that opens late. Waits are longer
 * than the bulbs and the squash take together.
 */
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/LightBlocker.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

using Phase = LightBlocker::LightBlockPhase;

TEST_CASE("a traffic light lets go only once its whole group has seen its cells free") {
    TestGame game;
    StartLevel(game, R"(
        R B G
        Y Y Y
        belt Oval R20 W20
        lights { "row": 1, "column": 0, "groupId": 1, "watchMask": 1 }
        lights { "row": 1, "column": 2, "groupId": 1, "watchMask": 1 })");
    // Held as Ref, so that the check after their destruction can find them gone.
    const Ref<LightBlocker> left = LevelBase::instance->lightBlockers[0], right = LevelBase::instance->lightBlockers[1];
    game.Do("tap 0 0");
    CHECK(left->Phase == Phase::WatchClearYellow);
    CHECK(right->Phase == Phase::BlockingRed);
    // Far longer than any bulb change, to show that a yellow light goes on holding its cell while
    // another of its group is red.
    game.Wait(2);
    CHECK(game.Is("not free 1 0"));
    game.Do("tap 0 2");
    // Both are green as soon as the tap is done: the right light turns yellow, and its notice to
    // the group starts the two of them in the same call.
    CHECK(left->Phase == Phase::ResolvingGreen);
    CHECK(right->Phase == Phase::ResolvingGreen);
    CHECK(game.Is("not free 1 0"));             // they are still to be seen
    // By default the bulbs take 0.32 s and the squash 0.5 s, 0.82 s in all.
    game.Wait(1);
    CHECK(game.Is("free 1 0"));
    CHECK(game.Is("free 1 2"));
    CHECK_FALSE(left);
    CHECK(LevelBase::instance->lightBlockers.empty());
}

TEST_CASE("a light watches the sides that its level names, also in the form of older levels") {
    struct Case {
        std::string record;
        bool isFrontWatched, isLeftWatched;
    };
    const Case cases[] = {
        {R"("watchMask": 1)", true, false},
        {R"("watchMask": 9)", true, true},
        {R"("watchMask": 17)", true, false},    // higher bits mean nothing
        {R"("watchRowDelta": -1)", true, false},                // as in older levels
        {R"("watchRowDelta": 0)", false, true},
    };
    for (const Case& test : cases) {
        INFO(test.record);
        TestGame game;
        StartLevel(game, "B R G\nY O Y\nbelt Oval W20\nlights { \"row\": 1, \"column\": 1, " + test.record + " }");
        const LightBlocker& light = *LevelBase::instance->lightBlockers[0];
        // Empties a cell without a move, so only the change of the bucket can make the light look
        // again. It does so at the end of the frame, hence the Frame call.
        const auto leave = [&](int row, int column) {
            LevelBase::instance->GridAt(row, column)->AssignBucket(nullptr);
            game.Frame();
        };
        if (test.isFrontWatched) leave(0, 1);
        // With mask 9 the light must stay red after the front cell alone is free, and also in the
        // last case, where nothing has left yet.
        CHECK((light.Phase == Phase::BlockingRed) == test.isLeftWatched);
        if (test.isLeftWatched) leave(1, 0);
        // Not compared with yellow: a light that is alone in its group goes on to green in the
        // same call.
        CHECK(light.Phase != Phase::BlockingRed);
    }
}

TEST_CASE(
    "lights that see free cells from the start resolve together, too, and one that goes frees the sight of the next") {
    TestGame game;
    StartLevel(game, R"(
        . R
        B .
        G Y
        belt Oval R20 W20
        lines { "row": 0, "column": 0 }
        lights { "row": 1, "column": 0, "groupId": 1, "watchMask": 1 }
        lights { "row": 1, "column": 1, "groupId": 1, "watchRowDelta": 0, "watchColumnDelta": 1 }
        lights { "row": 2, "column": 1, "groupId": 2, "watchMask": 1 })");
    const auto& lights = LevelBase::instance->lightBlockers;
    CHECK(lights[0]->Phase == Phase::WatchClearYellow);
    CHECK(lights[1]->Phase == Phase::BlockingRed);          // looks off the board
    game.Wait(2);
    CHECK(game.Is("not free 1 0"));
    // The second light stands on an empty cell, so it has closed the cell itself, and that keeps
    // the third light red.
    CHECK(LevelBase::instance->GridAt(1, 1)->isLightBlocked);
    lights[1]->ForceReleaseAndDestroy();
    // The second light has left the list, so index 1 is now the third one. Being alone in group 2,
    // it passes through yellow to green within the call above.
    CHECK(lights[1]->Phase == Phase::ResolvingGreen);       // the third one sees the empty cell
    // The light that remains is the first one.
    CHECK(game.RunUntil([&] { return lights.size() == 1; }, 2));
    CHECK_FALSE(LevelBase::instance->GridAt(1, 1)->isLightBlocked);
}

TEST_CASE("a group whose lights all see free cells when they are placed turns green as a whole") {
    TestGame game;
    StartLevel(game, R"(
        . .
        B G
        belt Oval B20 G20
        lines { "row": 0, "column": 0 }
        lines { "row": 0, "column": 1 }
        lights { "row": 1, "column": 0, "watchMask": 1 }
        lights { "row": 1, "column": 1, "watchMask": 1 })");
    // Neither light names a group, so they share the default one. The first finds the second still
    // red; the second then starts both, which is why their cells open at nearly the same time.
    CHECK(game.RunUntil("free 1 0", 2));
    CHECK(game.RunUntil("free 1 1", 0.1f));
}

TEST_CASE("a light that goes leaves its cell closed if a block has risen there") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        belt Oval R20 G20 B20
        bucket 0 1 { "isObstacle": true }
        bucketConnections { "fromRow": 0, "fromColumn": 1, "toRow": 0, "toColumn": 2 }
        lights { "row": 0, "column": 1, "watchMask": 8 })");
    game.Do("tap 0 2");                         // the rope takes the bucket below the light along
    const Grid* cell = LevelBase::instance->GridAt(0, 1);
    CHECK_FALSE(cell->canAcceptBucket);
    game.Do("tap 0 0");
    game.Wait(2);
    // The light began on a bucket and never set isLightBlocked, so its release must not set
    // canAcceptBucket on a cell that is now a barrier.
    CHECK(LevelBase::instance->lightBlockers.empty());
    CHECK(cell->isBarrier);
    CHECK_FALSE(cell->canAcceptBucket);
    CHECK(game.Errors() == "");
}

TEST_CASE("a light sees a cell that opens after the last move") {
    TestGame game;
    StartLevel(game, R"(
        R . .
        . B .
        belt Oval R20 B20
        candyBoxes { "row": 0, "column": 1, "direction": "Right", "candyNumber": 1 }
        lights { "row": 1, "column": 1, "watchMask": 1 })");
    game.Do("tap 0 0");                         // the bar goes a little later
    // The look at the end of the move comes too early here; a later notice has to make the light
    // look again.
    CHECK(game.RunUntil("free 1 1", 5));
}
