// What buckets carry, seen from a player's taps.
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

static Bucket& BucketAt(int row, int column) { return *LevelBase::instance->GridAt(row, column)->bucket(); }
static bool IsShown(const Ref<Object>& part) { return part && part->IsActive(); }

TEST_CASE("every ball wears ice down, every launch knocks on crates, every tap brings bombs nearer") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y
        belt Oval R20 W20
        bucket 0 1 { "isIce": true, "iceCount": 100, "isHidden": true }
        bucket 0 2 { "isCrate": true, "crateCount": 2 }
        bucket 0 3 { "isBomb": true, "bombCount": 4 })");
    Bucket &ice = BucketAt(0, 1), &crate = BucketAt(0, 2), &bomb = BucketAt(0, 3);
    CHECK(IsShown(ice.ice.iceRenderer));
    CHECK_FALSE(IsShown(ice.hidden.hiddenRenderer));        // until the ice has broken
    CHECK(IsShown(crate.crate.crateMeshes[0]));
    CHECK(game.Is("not free 0 1"));
    CHECK(game.Is("not free 0 2"));
    CHECK(game.Is("free 0 3"));
    game.Do("tap 0 0");
    CHECK_FALSE(ice.hidden.isHidden);           // its neighbour has left
    CHECK(crate.crate.crateCount == 1);
    CHECK(IsShown(crate.crate.crateMeshes[2]));
    CHECK(bomb.bomb.bombCountText->text == "3");
    CHECK(game.RunUntil([&] { return !ice.ice.isIce; }, 40));
    CHECK(game.Is("buckets 4"));                // the same hundred balls fill the red bucket
    game.Do("tap 0 3");
    CHECK(bomb.isMoving);
    CHECK_FALSE(bomb.bomb.isBomb);              // carried away in time
    CHECK(game.Is("free 0 2"));
}

TEST_CASE("a bomb that nobody carries away ends the level") {
    TestGame game;
    StartLevel(game, "R G\nB Y\nbelt Oval R20 G20 B20 Y20\nbucket 1 1 { \"isBomb\": true, \"bombCount\": 1 }");
    game.Do("tap 0 0");
    game.Do("tap 0 1");                         // taps do nothing any more
    CHECK(game.Is("cell 0 1 green"));
    CHECK(game.RunUntil("lost", 3));
}

TEST_CASE("two buckets on a rope leave together, and not at all while one of them is locked") {
    TestGame game;
    StartLevel(game, "R G\nB Y\nbelt Oval W20\nbucketConnections { \"fromRow\": 0, \"fromColumn\": 0, \"toRow\": 1, \"toColumn\": 1 }");
    BucketAt(1, 1).lockObj.isLock = true;
    game.Do("tap 0 0");
    game.Wait(1);
    CHECK(game.Is("cell 0 0 red"));
    CHECK(game.Is("cell 1 1 yellow"));
    BucketAt(1, 1).lockObj.isLock = false;
    game.Do("tap 0 0");
    CHECK(game.Is("cell 0 0 empty"));
    CHECK(game.Is("cell 1 1 empty"));
    game.Wait(1);
    CHECK(game.Is("slot 0 red"));
    CHECK(game.Is("slot 1 yellow"));
}
