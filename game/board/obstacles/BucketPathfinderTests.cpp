#include "engine/base/Text.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

// Boards with buckets taken away (+) and one bucket R that wants to the front row, which comes first.
TEST_CASE("a bucket leaves by any way of free cells, also sideways and backwards, never across corners") {
    struct Case {
        const char* board;
        bool canLeave;
    };
    const Case cases[] = {
        {"R G", true},                          // in front, whatever stands beside it
        {"G G / R G", false},
        {"+ G / R G", true},
        {"G + / R G", false},                   // no step across the corner
        {"G + / R +", true},
        {"G . + / R G +", false},
        {"+ G G / + G R / + + +", true},        // back, across, and to the front
        {"+ G G / . G R / + + +", false},       // a wall stands in the way
        {"G + G / G + G / R + G", true},
    };
    for (const Case& test : cases) {
        INFO(test.board);
        TestGame game;
        const std::string board = Replace(test.board, " / ", "\n");
        StartLevel(game, Replace(board, "+", "Y") + "\nbelt Oval W20");
        const LevelBase& level = *LevelBase::instance.Get();
        const Bucket* red = nullptr;
        for (int row = 0; row < level.RowCount(); row++)
            for (int column = 0; column < level.ColumnCount(); column++) {
                Grid* cell = level.GridAt(row, column);
                if (!cell->bucket()) continue;
                if (cell->bucket()->ballType == BallTypes::Yellow) cell->AssignBucket(nullptr);
                else if (cell->bucket()->ballType == BallTypes::Red) red = cell->bucket();
            }
        REQUIRE(red);
        CHECK(BucketPathfinder::instance->CanReachRowZero(red) == test.canLeave);
    }
}
