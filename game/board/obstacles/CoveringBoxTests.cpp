#include "engine/render/MeshRenderer.h"
#include "engine/render/Particles.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/ColorBox.h"
#include "game/board/obstacles/JellyWobble.h"
#include "game/board/obstacles/NumberBox.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <algorithm>
#include <doctest/doctest.h>

static Bucket* BucketAt(int row, int column) { return LevelBase::instance->GridAt(row, column)->bucket(); }

TEST_CASE("three buckets that leave its sides break a crate over four cells") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        Y O P
        K L P
        belt Oval R20 G20 B20 Y20
        boxCrates { "row": 1, "column": 0 })");
    const auto isHeld = [](int row, int column) { return BucketAt(row, column)->isBlocedFromAFeature(); };
    CHECK(isHeld(1, 0));
    CHECK(isHeld(1, 1));
    CHECK(isHeld(2, 0));
    CHECK(isHeld(2, 1));
    game.Do("tap 0 2");                         // only touches its corner
    game.Do("tap 0 0");
    game.Do("tap 0 1");
    CHECK(isHeld(1, 0));
    LevelBase::instance->GridAt(2, 2)->AssignBucket(nullptr);   // carried off: no hit
    CHECK(isHeld(1, 0));
    game.Do("tap 1 2");
    CHECK_FALSE(isHeld(1, 0));
    CHECK_FALSE(isHeld(1, 1));
    CHECK_FALSE(isHeld(2, 0));
    CHECK_FALSE(isHeld(2, 1));
    CHECK_FALSE(IsClosedToMovers(LevelBase::instance->GridAt(1, 0)));
    CHECK(game.Is("free 1 0"));
    game.Wait(3);
    CHECK(game.Errors() == "");
}

TEST_CASE(
    "a colour box counts the buckets of its colour that leave, never sends an orb too many, and opens with the last") {
    TestGame game;
    StartLevel(game, R"(
        R R R G
        O P G G
        Y Y G G
        belt Oval R60 G20
        colorBoxes { "row": 1, "column": 0, "color": 1, "count": 2 })");
    game.Do("tap 0 3");
    game.Wait(1);
    CHECK(BucketAt(1, 0)->isBlocedFromAFeature());
    game.Do("tap 0 0");
    game.Do("tap 0 1");
    game.Do("tap 0 2");
    const auto trails = FindAll<Particles>();
    CHECK(std::count_if(trails.begin(), trails.end(), [](Particles* each) { return each->object->name == "Trail"; }) ==
          2);
    game.Wait(0.6f);
    CHECK(BucketAt(1, 0)->isBlocedFromAFeature());
    game.Wait(0.3f);
    CHECK(game.Is("free 1 0"));
    game.Wait(1.2f);
    CHECK(FindFirst<ColorBox>() == nullptr);
    CHECK(BucketAt(1, 0)->object->LocalScale().x == doctest::Approx(1));
    CHECK(game.Errors() == "");
}

TEST_CASE("a number box counts every cleared bucket, whatever its colour") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        O P .
        Y Y .
        belt Oval R20 G20 B20 O20
        numberBoxes { "row": 1, "column": 0, "number": 2 })");
    const Ref<NumberBox> box = FindFirst<NumberBox>();
    const auto text = [&] { return box->object->GetInChildren<WorldText>()->text; };
    game.Do("tap 0 0");
    game.Do("tap 0 1");
    CHECK(game.RunUntil([&] { return text() == "1"; }, 30));
    CHECK(BucketAt(1, 0)->isBlocedFromAFeature());
    CHECK(game.RunUntil("free 1 0", 30));
    game.Wait(1.5f);
    CHECK(!box);
    CHECK(BucketAt(1, 0)->object->LocalScale().y == doctest::Approx(1));
    CHECK(game.Errors() == "");
}

TEST_CASE("a box that would stick out of the board is left out, and holds nothing") {
    TestGame game;
    StartLevel(game, R"(
        R G
        B O
        belt Oval R20 G20 B20 O20
        boxCrates { "row": 1, "column": 0 }
        numberBoxes { "row": -1, "column": 0, "number": 2 })");
    CHECK(!BucketAt(0, 0)->isBlocedFromAFeature());
    CHECK(!BucketAt(1, 0)->isBlocedFromAFeature());
    CHECK(!BucketAt(1, 1)->isBlocedFromAFeature());
    CHECK(game.Errors().find("Box crate of (1, 0) position can't be spawned, out of grid area!") != std::string::npos);
    CHECK(game.Errors().find("impossible condition") != std::string::npos);  // the number box begins before the board
}

TEST_CASE("jelly wobbles within its limits, keeps its foot and comes to rest as it was") {
    TestGame game;
    StartLevel(game, R"(
        R R
        R R
        belt Oval R80
        colorBoxes { "row": 0, "column": 0, "color": 1, "count": 9 })");
    JellyWobble& jelly = *FindFirst<JellyWobble>();
    const MeshRenderer& renderer = *jelly.deformTargets[0];
    const Mesh* atRest = renderer.mesh;
    const Bounds before = renderer.LocalBounds();
    CHECK(jelly.IsAtRest());
    for (int i = 0; i < 5; i++) jelly.Hit({1, 0, 0}, 1);
    float lowest = 1, highest = 1;
    for (int frame = 0; frame < 600 && !jelly.IsAtRest(); frame++) {
        game.Frame();
        const Bounds now = renderer.LocalBounds();
        const float part = (now.max.y - now.min.y) / (before.max.y - before.min.y);
        lowest = std::min(lowest, part);
        highest = std::max(highest, part);
        REQUIRE(now.min.y == doctest::Approx(before.min.y));
    }
    CHECK(lowest < 0.8f);
    CHECK(lowest > 0.68f);
    CHECK(highest > 1.05f);
    CHECK(highest < 1.22f);
    CHECK(jelly.IsAtRest());
    CHECK(renderer.mesh == atRest);
}
