#include "engine/base/Format.h"
#include "engine/render/MeshRenderer.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/Compass.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

TEST_CASE("a compass frees the neighbour it points at, and each move turns it on") {
    TestGame game;
    StartLevel(game, R"(
        O R O
        B . G
        O Y O
        P P P
        belt Oval R20 W20
        compasses { "row": 1, "column": 1, "direction": "Left" })");
    const auto held = [] {                      // front, right, back, left
        std::string text;
        for (Vector2Int cell : {Vector2Int(0, 1), Vector2Int(1, 2), Vector2Int(2, 1), Vector2Int(1, 0)}) {
            const Bucket* bucket = LevelBase::instance->GridAt(cell.x, cell.y)->bucket();
            text += !bucket ? '.' : bucket->isBlocedFromAFeature() ? 'x' : 'o';
            if (bucket) CHECK(bucket->canMovedByBooster());
        }
        return text;
    };
    const auto clamped = [] {                   // what the player sees
        std::string text;
        for (const char* side : {"Front", "Right", "Back", "Left"}) {
            const auto* clamp =
                LevelBase::instance->compasses[0]->object->Find(Format("Clamps/{0}/Clamp", side))->Get<MeshRenderer>();
            text += clamp->alpha * clamp->SharedMaterial()->color.a > 0.9f ? 'x' : 'o';
        }
        return text;
    };
    CHECK(held() == "xxxo");
    CHECK(clamped() == "xxxo");
    CHECK(game.Is("not free 0 1"));             // though it stands in the front row
    game.Do("tap 0 0");
    CHECK(held() == "oxxx");
    game.Wait(0.5f);
    CHECK(clamped() == "oxxx");
    game.Do("tap 0 1");
    CHECK(held() == ".oxx");
    game.Do("tap 0 2");
    CHECK(held() == ".xox");
    Bucket* brought = LevelBase::instance->GridAt(3, 0)->bucket();
    LevelBase::instance->GridAt(3, 0)->AssignBucket(nullptr);
    LevelBase::instance->GridAt(0, 1)->SetBucket(brought);
    CHECK(held() == "xxox");
    LevelBase::instance->compasses[0]->object->DestroyNow();
    CHECK(held() == "oooo");
    CHECK(game.Errors() == "");
}
