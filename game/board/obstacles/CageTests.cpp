#include "engine/base/Json.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/Cage.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

static Grid& CellAt(int row, int column) { return *LevelBase::instance->GridAt(row, column); }

TEST_CASE("a cage walks round its path with the buckets that leave, and holds what it finds") {
    TestGame game;
    StartLevel(game, R"(
        R B G O Y
        belt Oval R20 W20
        cages { "row": 0, "column": 0, "path": [[0, 1], [9, 9], [0, 4]] })");
    const Cage& cage = *LevelBase::instance->cages[0];
    CHECK(game.Is("not free 0 0"));
    CHECK_FALSE(CellAt(0, 0).bucket()->canMovedByBooster());
    game.Do("tap 0 2");
    CHECK(game.Is("free 0 0"));                 // at once …
    CHECK(game.Is("not free 0 1"));             // … and the next one is held
    game.Do("tap 0 3");
    CHECK(game.Is("free 0 1"));
    CHECK(game.Is("not free 0 4"));
    game.Do("tap 0 0");
    CHECK(cage.currentGrid == &CellAt(0, 0));   // back at the start, which is empty now
    CHECK(CellAt(0, 0).canAcceptBucket);
    game.Wait(1);
    CHECK(CellAt(0, 0).isCageBlocked);
    CHECK_FALSE(CellAt(0, 0).canAcceptBucket);
    cage.object->DestroyNow();
    CHECK(CellAt(0, 0).IsEmpty());
    CHECK(CellAt(0, 0).canAcceptBucket);
    CHECK(game.Errors() == "");
}

TEST_CASE("two buckets on a rope move a cage by one cell") {
    TestGame game;
    StartLevel(game, R"(
        R B G O
        belt Oval R20 W20
        bucketConnections { "fromRow": 0, "fromColumn": 2, "toRow": 0, "toColumn": 3 }
        cages { "row": 0, "column": 0, "path": [[0, 1], [0, 2]] })");
    game.Do("tap 0 2");
    CHECK(LevelBase::instance->cages[0]->currentGrid == &CellAt(0, 1));
}

TEST_CASE("a cage without a path stays, and a bucket brought to its cell is held with the next move") {
    TestGame game;
    StartLevel(game, "R B G\nbelt Oval R20 W20\ncages { \"row\": 0, \"column\": 0 }");
    Bucket* brought = CellAt(0, 2).bucket();
    CellAt(0, 0).AssignBucket(nullptr);
    CellAt(0, 2).AssignBucket(nullptr);
    CellAt(0, 0).SetBucket(brought);
    CHECK_FALSE(brought->isBlocedFromAFeature());
    game.Do("tap 0 1");
    CHECK(brought->isBlocedFromAFeature());
}

TEST_CASE("a cage that comes down on the last way out loses the level") {
    TestGame game;
    StartLevel(game, "B\nR\nbelt Oval R20\ncages { \"row\": 1, \"column\": 0, \"path\": [[0, 0]] }");
    // It arrives when everything else is at rest.
    FromJsonOverwrite(R"({ "riseDuration": 4 })", *LevelBase::instance->cages[0]);
    game.Do("tap 0 0");
    game.Wait(3);
    CHECK(game.Is("not lost"));
    CHECK(game.RunUntil("lost", 5));
}
