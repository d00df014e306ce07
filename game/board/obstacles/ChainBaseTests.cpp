/*
 * Plays small boards to check which buckets a chain holds, how many links it gets, how it falls
 * and how a flying key delays a loss. Each test starts its own level, and Chain() looks up the
 * first chain afresh at each use, since the chain may be gone after a step.
 */
#include "engine/scene/Object.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ChainBase.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

static ChainBase* Chain() {
    return LevelBase::instance->chains.empty() ? nullptr : LevelBase::instance->chains[0]->Get<ChainBase>();
}

TEST_CASE("a chain holds the buckets between its corners until its key comes, then falls") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        R G B
        R G B
        belt OvalTwoArms R60 G20
        left G40
        right B60
        bucket 1 0 { "isKey": true, "keyColor": "Red" }
        chains { "positions": [{ "x": 1, "y": 2 }, { "x": 0, "y": 1 }], "groupBallType": "Red" })");
    // Kept as Refs, because both are looked at again after the chain has left the level's list.
    const Ref<Object> root = Chain()->object, lastLink = Chain()->chainGrids.back();
    CHECK(Chain()->chainBuckets.size() == 4);
    CHECK(Chain()->chainGrids.size() % 2 == 0);             // a cross of two odd rows
    game.Do("tap 0 1");
    game.Do("tap 0 0");                         // the check after a move leaves them shut
    CHECK(game.Is("not free 0 1"));
    CHECK(game.Is("not free 1 1"));
    CHECK(game.Is("free 1 0"));
    game.Do("tap 1 0");
    CHECK(game.Is("not free 0 1"));             // the key is on its way
    CHECK(game.RunUntil("free 0 1", 2));
    CHECK(game.Is("free 0 2"));
    // The links are destroyed 1.5 seconds after opening and the chain leaves the list at 2, so the
    // two waits end just past each of these.
    game.Wait(1.6f);
    CHECK(lastLink == nullptr);
    game.Wait(0.6f);
    CHECK(Chain() == nullptr);
    CHECK(root != nullptr);
    CHECK(game.Errors() == "");
}

TEST_CASE("a chain along a row has an odd number of links and none without a second end") {
    for (const char* ends : {R"([{ "x": 0, "y": 0 }, { "x": 0, "y": 1 }])",
             R"([{ "x": 0, "y": 0 }, { "x": 0, "y": 2 }])", R"([{ "x": 0, "y": 0 }])", "[]"}) {
        TestGame game;
        StartLevel(game, std::string("R G B\nbelt Oval R20 G20 B20\nchains { \"positions\": ") + ends + " }");
        REQUIRE(Chain());
        // Tells the cases apart by text length: two positions take 40 characters, one takes 20 and
        // the empty list 2.
        const bool isStrung = std::string(ends).size() > 25;
        CHECK(Chain()->chainGrids.size() % 2 == (isStrung ? 1 : 0));
        CHECK(Chain()->chainBuckets.empty() == !isStrung);
        CHECK(game.Is(isStrung ? "not free 0 0" : "free 0 0"));
    }
}

TEST_CASE("a level that is lost while the key flies is lost once it has come") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y
        O O O O
        belt Oval O80
        bucket 0 3 { "isKey": true, "keyColor": "Red" }
        chains { "positions": [{ "x": 1, "y": 0 }, { "x": 1, "y": 3 }], "groupBallType": "Red" })");
    for (const char* tap : {"tap 0 0", "tap 0 1", "tap 0 2", "tap 0 3"}) game.Do(tap);
    // The last tap took the bucket with the key. The loss must still be pending here and follow
    // within the next second.
    game.Wait(0.8f);
    CHECK(game.Is("not lost"));
    CHECK(game.RunUntil("lost", 1));
}
