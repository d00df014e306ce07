// What hangs over buckets and holds them, on boards by chance.
#include "tests/play/MixedBoard.h"
#include <algorithm>
#include <cstdlib>

static Vector2Int CellOf(const BucketData& bucket) { return {bucket.row, bucket.column}; }

BOARD_INGREDIENT(arrowBox) {                    // some point at walls or off the board
    const Vector2Int cell = CellOf(AnyBucket(level, chance));
    level.arrowBoxes.push_back(
        {.row = cell.x, .column = cell.y, .direction = ArrowBoxData::Direction(chance.Range(0, 4))});
}
BOARD_INGREDIENT(curtain) {
    // Just the corner is sure to lie over a bucket. From (2, 3) two rows and two columns give (2,
    // 3), (2, 4), (3, 3) and (3, 4), whether buckets stand there or not.
    const Vector2Int corner = CellOf(AnyBucket(level, chance));
    CurtainData curtain{.count = chance.Range(1, 6)};
    const int rows = chance.Range(1, 4), columns = chance.Range(1, 4);
    for (int row = 0; row < rows; row++)
        for (int column = 0; column < columns; column++) curtain.positions.push_back(corner + Vector2Int(row, column));
    level.curtains.push_back(curtain);
}
BOARD_INGREDIENT(chain) {                       // now and then the key lies below its own chain
    const BallTypes color = AnyColor(level, chance);
    BucketData& key = AnyBucket(level, chance);
    key.isKey = true;
    key.keyColor = color;
    const Vector2Int from = CellOf(AnyBucket(level, chance));
    // Seven times in ten it ends in the same row, up to three columns on, perhaps where no bucket
    // is or in the cell where it began; otherwise at some bucket anywhere.
    const Vector2Int to =
        chance.Value() < 0.7f ? Vector2Int(from.x, from.y + chance.Range(0, 4)) : CellOf(AnyBucket(level, chance));
    level.chains.push_back({.positions = {from, to}, .groupBallType = color});
}
BOARD_INGREDIENT(chainRing) {
    const Vector2Int ring = CellOf(AnyBucket(level, chance));
    ChainBoxData box{.ringRow = ring.x, .ringColumn = ring.y};
    // The tries are limited because a ring may have few neighbours or none; the box is added even
    // so.
    for (int tries = 0; tries < 12 && box.linkedPositions.size() < 3; tries++) {
        const Vector2Int step = CellOf(AnyBucket(level, chance)) - ring;
        // A neighbour is one step away, corners included: from (2, 2), (3, 1) counts and (2, 4)
        // doesn't. The ring's own cell, at distance 0, is left out.
        if (std::max(std::abs(step.x), std::abs(step.y)) == 1) box.linkedPositions.push_back(ring + step);
    }
    level.chainBoxes.push_back(box);
}
