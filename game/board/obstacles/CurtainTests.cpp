#include "engine/scene/Object.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/Curtain.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

static Curtain& CurtainNumber(size_t number) { return *LevelBase::instance->curtains[number]->Get<Curtain>(); }

TEST_CASE("a curtain counts cleared buckets and opens at nought") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y
        R G . P
        belt OvalRightArm R40 G20 B20
        right G20 Y20 P20
        curtains { "positions": [{ "x": 1, "y": 0 }, { "x": 1, "y": 1 }], "count": 2 }
        curtains { "positions": [{ "x": 0, "y": 3 }, { "x": 1, "y": 3 }, { "x": 1, "y": 3 }], "count": 3 }
        curtains { "positions": [{ "x": 0, "y": 0 }], "isActive": false })");
    REQUIRE(LevelBase::instance->curtains.size() == 2);
    Curtain &first = CurtainNumber(0), &second = CurtainNumber(1);
    CHECK(first.countText->text == "2");
    game.Do("tap 0 0");
    game.Do("tap 0 1");
    CHECK(game.Is("not free 1 0"));             // its way is open, but the curtain hangs
    CHECK(game.RunUntil([&] { return first.count == 1; }, 20));
    CHECK(first.countText->text == "1");
    CHECK_FALSE(first.isOpening);
    CHECK(game.RunUntil([&] { return first.count == 0; }, 20));
    CHECK(second.count == 1);
    CHECK(game.Is("not free 1 0"));             // it rolls up first
    CHECK(game.RunUntil("free 1 0", 2));
    CHECK(game.Is("free 1 1"));
    CHECK_FALSE(first.object->IsActive());
    CHECK(game.Is("not free 0 3"));
    game.Do("tap 0 2");
    CHECK(game.RunUntil("free 0 3", 20));
    CHECK(first.count == 0);
    for (const char* tap : {"tap 0 3", "tap 1 0", "tap 1 1"}) game.Do(tap);
    CHECK(game.RunUntil("free 1 3", 3));
    game.Do("tap 1 3");
    game.RunUntil("slot 3 empty", 30);
    game.Do("tap 1 3");
    CHECK(game.RunUntil("won", 60));
    CHECK(game.Errors() == "");
}

TEST_CASE("a cell under two curtains is free when both are open") {
    TestGame game;
    StartLevel(game, R"(
        R G
        belt Oval R20 G20
        curtains { "positions": [{ "x": 0, "y": 1 }], "count": 5 }
        curtains { "positions": [{ "x": 0, "y": 1 }], "count": 1 })");
    CurtainNumber(1).StartCurtainOpeningAnimation();
    CurtainNumber(1).StartCurtainOpeningAnimation();
    game.Wait(2);
    CHECK(game.Is("not free 0 1"));
    CurtainNumber(0).StartCurtainOpeningAnimation();
    game.Wait(2);
    CHECK(game.Is("free 0 1"));
}

TEST_CASE("nothing is lost while a curtain rolls up") {
    TestGame game;
    StartLevel(game, R"(
        R
        G
        belt Oval R20 G20
        curtains { "positions": [{ "x": 1, "y": 0 }], "count": 1 })");
    game.Do("tap 0 0");
    CHECK(game.RunUntil([&] { return game.Is("lost") || game.Is("free 1 0"); }, 20));
    CHECK(game.Is("not lost"));
    game.Do("tap 1 0");                         // at once
    CHECK(game.RunUntil("won", 20));
}
