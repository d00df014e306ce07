// A rope pulls its second bucket along whatever holds it; nothing may be left hanging for ever.
#include "engine/scene/Object.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ArrowBox.h"
#include "game/board/obstacles/ChainBase.h"
#include "game/board/obstacles/ChainRing.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <cmath>
#include <doctest/doctest.h>

// Usable only once StartLevel has built a level; the tests call it after that.
static LevelBase& Board() { return **LevelBase::instance; }

// Green at (0,1) carries both the arrow box and the ring, and the rope drags it along when red is
// tapped. Its slot is reached although nothing opened the ring.
TEST_CASE("an arrow and a ring whose bucket was pulled into a slot go, too") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        Y . P
        belt OvalRightArm R20 G20 B20 Y20
        right P20
        arrowBoxes { "row": 0, "column": 1, "direction": "Right" }
        chainBoxes { "ringRow": 0, "ringColumn": 1, "linkedPositions": [{ "x": 0, "y": 2 }, { "x": 1, "y": 0 }] }
        bucketConnections { "fromRow": 0, "fromColumn": 0, "toRow": 0, "toColumn": 1 })");
    game.Do("tap 0 0");
    CHECK(game.Is("slot 1 green"));
    game.Wait(0.5f);
    // The arrow box's entry stays in the list as null, whereas the ring and its links are taken
    // out of theirs.
    CHECK(Board().arrowBoxes[0] == nullptr);
    CHECK(Board().chainBoxRings.empty());
    CHECK(Board().chainBoxLinks.empty());
    // Blue and yellow were linked to the ring, so these taps work only if it has let go of them.
    for (const char* tap : {"tap 0 2", "tap 1 0"}) game.Do(tap);
    CHECK(game.RunUntil("slot 0 empty", 30));
    game.Do("tap 1 2");
    CHECK(game.RunUntil("won", 60));
    CHECK(game.Errors() == "");
}

// Yellow is pulled out of the red chain by its rope; the key on green must then still free purple,
// the one bucket left in it. The blue chain has no key in this level and can go only by losing its
// bucket, orange, which its record names twice.
TEST_CASE("a chain forgets a bucket that was pulled out, and still opens") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        Y P O
        belt OvalRightArm R20 G20 B20 Y20
        right P20 O20
        bucket 0 1 { "isKey": true, "keyColor": "Red" }
        chains { "positions": [{ "x": 1, "y": 0 }, { "x": 1, "y": 1 }], "groupBallType": "Red" }
        chains { "positions": [{ "x": 1, "y": 2 }, { "x": 1, "y": 2 }], "groupBallType": "Blue" }
        bucketConnections { "fromRow": 0, "fromColumn": 0, "toRow": 1, "toColumn": 0 }
        bucketConnections { "fromRow": 0, "fromColumn": 2, "toRow": 1, "toColumn": 2 })");
    game.Do("tap 0 0");
    CHECK(game.RunUntil("slot 0 empty", 30));
    CHECK(game.RunUntil("slot 1 empty", 30));
    game.Do("tap 0 1");
    CHECK(game.RunUntil("free 1 1", 3));
    game.Do("tap 0 2");
    game.Wait(3);
    CHECK(Board().chains.empty());              // the second one held nothing any more
    game.Do("tap 1 1");
    CHECK(game.RunUntil("won", 60));
    CHECK(game.Errors() == "");
}

// The long wait lets green's balls land while the crate is still whole. Green must stay on its
// slot through that, and the win afterwards shows that those balls were counted.
TEST_CASE("balls that land in a crate on a slot count once it has broken") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        belt Oval R20 G20 B20
        bucket 0 1 { "isCrate": true, "crateCount": 3 }
        bucketConnections { "fromRow": 0, "fromColumn": 0, "toRow": 0, "toColumn": 1 })");
    game.Do("tap 0 0");
    CHECK(game.RunUntil("slot 0 empty", 30));
    game.Wait(10);
    CHECK(game.Is("slot 1 green"));
    game.Do("tap 0 2");                         // the last knock
    CHECK(game.RunUntil("won", 30));
}

// The tap on red makes room, and the carrier moves blue from (1,0) to (0,0), away from yellow at
// (1,1).
TEST_CASE("a rope stays tied to both its buckets when a carrier takes one of them on") {
    TestGame game;
    StartLevel(game, R"(
        R G
        B Y
        belt Oval R20 G20 B20 Y20
        carriers { "row": 1, "column": 0, "direction": "Forward" }
        bucketConnections { "fromRow": 1, "fromColumn": 1, "toRow": 1, "toColumn": 0 })");
    game.Do("tap 0 0");
    game.Wait(1);
    const Bucket &carried = *Board().GridAt(0, 0)->bucket(), &tied = *Board().GridAt(1, 1)->bucket();
    // The rope's middle must lie halfway between both buckets. Had it stayed with blue's old cell,
    // it would be off by half a row. Height is left out.
    const Vector3 away = tied.rope.ropeRenderer->Position() - (carried.Position() + tied.Position()) * 0.5f;
    CHECK(std::abs(away.x) + std::abs(away.z) < 0.01f);
}
