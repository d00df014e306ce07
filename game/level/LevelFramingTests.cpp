// Levels that nobody has tried on a phone before they reach it.
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/ui/CanvasGroup.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/Conveyor.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "game/level/WallPartManager.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

TEST_CASE("a board of any size is seen whole on any display, between the coins and the boosters") {
    // Ten rows by seven columns, with buckets along two edges and in the far corner; the other
    // boards are a single row or a single column.
    const std::string large =
        "R B G Y O P R\nB . . . . . .\nG . . . . . .\nY . . . . . .\nR . . . . . .\nB . . . . . .\nG . . . . . .\nY . . . . . .\nR . . . . . .\nB . . . . . G\n";
    for (const std::string& board :
        {std::string("R B\n"), std::string("R\nB\nG\nY\nO\nR\nB\nG\nY\n"), std::string("R B G Y O P R\n"), large}) {
        TestGame game;
        StartLevel(game, board + "belt Oval R20 B20 G20");
        // The size of the display outlives the game of this case, so it is put back at the end of
        // each board.
        const Vector2 usual = Display::Size();
        for (const Vector2 size : {Vector2(1080, 1920), Vector2(1080, 2340), Vector2(1536, 2048)}) {
            CAPTURE(board);
            CAPTURE(size.y);
            Display::SetSize(int(size.x), int(size.y));
            // The camera gets one frame to fit itself to the new size before anything is measured.
            game.Frame();
            const LevelBase& level = *LevelBase::instance.Get();
            const auto place = [&](Vector3 point) { return Camera::Main()->WorldToScreen(point); };
            const Vector3 first = place(level.GridAt(0, 0)->Position() - Vector3(0.5f, 0, 0));
            // Positions are the middles of cells, so half a cell is added to reach the outer edge:
            // to the right and, with the smaller z, towards the bottom of the display.
            const Vector3 last = place(
                level.GridAt(level.RowCount() - 1, level.ColumnCount() - 1)->Position() + Vector3(0.5f, 0, -0.5f));
            // The bars grow with the width, but no further than on a 9:16 display: 1536 x 2048
            // gives 1152, not 1536. The boosters then take 0.24 * 1152, about 276 pixels, at the
            // bottom.
            const float bars = std::min(size.x, size.y * 9 / 16);
            CHECK(first.x > 0);
            CHECK(last.x < size.x);
            CHECK(last.y > 0.24f * bars);
            for (const Object* point : Conveyor::instance->conveyorPoints)
                CHECK(place(point->Position()).y < size.y - 0.139f * bars);
        }
        Display::SetSize(int(usual.x), int(usual.y));
    }
}

TEST_CASE("slots that continues have added stay on the display") {
    TestGame game;
    StartLevel(game, "R\nbelt Oval R20");
    for (int i = 0; i < 4; i++) BucketAreas::instance->AddNewArea(false);
    game.Wait(1);
    for (const Object* slot : BucketAreas::instance->waitingAreas) {
        const float x = Camera::Main()->WorldToViewport(slot->Position()).x;
        // Viewport coordinates run from 0 to 1, so a twentieth of the width stays free on either
        // side.
        CHECK(x > 0.05f);
        CHECK(x < 0.95f);
    }
}

TEST_CASE("a level with an unknown belt, or one whose balls don't add up, can be played all the same") {
    // The last two contradict themselves in opposite ways: 40 balls for 60 points, and 50 balls
    // for 45 points.
    for (const char* belt : {"belt Snake_3 R20 B20", "belt RightArm R20 B20",
             "belt Oval R20 B20\nconveyorPointsCount 60", "belt Oval R20 B30\nconveyorPointsCount 45"}) {
        CAPTURE(belt);
        TestGame game;
        StartLevel(game, "R B\n" + std::string(belt));
        // The taps must wait until the fader has gone.
        CHECK(game.RunUntil([] { return !LevelManager::instance->fader->object->IsActive(); }, 5));
        game.Do("tap 0 0");
        game.Do("tap 0 1");
        CHECK(game.RunUntil("won", 60));
    }
}

TEST_CASE("a wall stands round the board and on its empty cells, and makes room for what the level puts there") {
    TestGame game;
    StartLevel(game, R"(
        R B G
        Y . P
        K . O
        belt Oval R20 B20 G20 Y20 P20
        cages { "row": 2, "column": 1 })");
    game.Frame();
    const WallPartManager& walls = **WallPartManager::Instance;
    const auto stands = [&](int row, int column) { return walls.GetWallPartTransformAt(row, column)->isActive; };
    CHECK(stands(0, -1));     // round the board
    CHECK(stands(0, 3));
    CHECK(stands(3, 1));
    // An empty cell inside the board carries a wall, whereas the cage on the empty cell (2, 1)
    // keeps its wall away.
    CHECK(stands(1, 1));
    CHECK_FALSE(stands(0, 0));
    CHECK_FALSE(stands(2, 1));
    CHECK(!walls.GetWallPartTransformAt(-1, 0));                // the way to the slots
    CHECK(walls.CheckNeighbours(*walls.GetWallPartTransformAt(0, 3)));
    // The part exists but isn't needed: the board ends at row 2, so row 5 touches none of its
    // cells.
    CHECK(!walls.CheckNeighbours(*walls.GetWallPartTransformAt(5, 1)));
}
