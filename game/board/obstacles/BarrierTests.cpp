#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/Barrier.h"
#include "game/board/obstacles/ObstacleBlocker.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

TEST_CASE("with every move a barrier closes or opens the way over its cell") {
    TestGame game;
    StartLevel(game, R"(
        R . B
        G G G
        belt Oval R20 W20
        barriers { "row": 0, "column": 1, "isToggled": true })");
    CHECK(game.Is("not free 1 1"));
    game.Do("tap 0 0");                         // down
    CHECK(game.Is("free 1 1"));
    game.Do("tap 0 2");                         // up again; the others have ways of their own now
    CHECK(game.Is("not free 1 1"));
    CHECK(game.Is("free 1 0"));
    game.Do("tap 1 0");
    CHECK(game.Is("free 1 1"));
    LevelBase::instance->barriers[0]->object->DestroyNow();
    CHECK(LevelBase::instance->GridAt(0, 1)->canAcceptBucket);

    StartLevel(game, "R B\nbelt Oval R20 B20\nbarriers { \"row\": 0, \"column\": 0, \"isToggled\": true }");
    game.Do("tap 0 0");                         // it stands on the barrier
    CHECK(game.Is("slot 0 red"));
    CHECK(game.Errors() == "");
}

TEST_CASE("where a bucket with an obstacle has left, the way is closed for good") {
    TestGame game;
    StartLevel(game, R"(
        R B
        G Y
        belt Oval R20 W20
        bucket 0 0 { "isObstacle": true })");
    const ObstacleBlocker& obstacle = *LevelBase::instance->obstacles[0];
    CHECK(obstacle.TrackedBucket() == LevelBase::instance->GridAt(0, 0)->bucket());
    game.Do("tap 0 0");
    CHECK(obstacle.IsLockActive());
    CHECK(game.Is("not free 1 0"));
    game.Do("tap 0 1");
    game.Do("tap 1 1");
    CHECK(game.Is("free 1 0"));                 // round it
}

TEST_CASE("an obstacle waits for a bucket that takes the place of its own, as on a loop") {
    TestGame game;
    StartLevel(game, "R B\nbelt Oval W20\nbucket 0 0 { \"isObstacle\": true }");
    const ObstacleBlocker& obstacle = *LevelBase::instance->obstacles[0];
    Grid &cell = *LevelBase::instance->GridAt(0, 0), &next = *LevelBase::instance->GridAt(0, 1);
    Bucket* following = next.bucket();
    cell.bucket()->object->DestroyNow();
    next.AssignBucket(nullptr);
    cell.SetBucket(following);
    following->object->SetPosition(cell.Position());
    game.Wait(0.1f);
    CHECK_FALSE(obstacle.IsLockActive());
    game.Do("tap 0 0");
    game.Wait(0.1f);
    CHECK(obstacle.IsLockActive());
    CHECK(game.Errors() == "");
}
