// Boxes that throw buckets or lie over them, on boards by chance.
#include "tests/play/MixedBoard.h"
#include <algorithm>

// Takes in the gaps too: the cell may hold no bucket. Range leaves out its upper end, so neither
// coordinate runs off the board.
static Vector2Int AnyCell(const LevelData& level, RandomStream& chance) {
    Vector2Int size(0, 0);
    for (const BucketData& bucket : level.buckets) size = {std::max(size.x, bucket.row + 1), std::max(size.y, bucket.column + 1)};
    return {chance.Range(0, size.x), chance.Range(0, size.y)};
}

// Mostly the cell is its own; the first bucket stays in any case.
static Vector2Int MakeRoom(LevelData& level, RandomStream& chance) {
    const Vector2Int cell = AnyCell(level, chance);
    // The first bucket is told by its address, which holds during the erasing because nothing
    // ahead of it is removed. Unlike EmptyCell this also clears away tunnels, and one time in ten
    // it leaves the bucket under the box.
    if (chance.Value() < 0.9f)
        std::erase_if(level.buckets, [&, first = &level.buckets.front()](const BucketData& each) { return &each != first && each.row == cell.x && each.column == cell.y; });
    return cell;
}

static std::vector<BallTypes> AnyColors(const LevelData& level, RandomStream& chance) {
    std::vector<BallTypes> colors;
    // From none to five, and repeats are allowed, so a box may come empty.
    for (int i = chance.Range(0, 6); i > 0; i--) colors.push_back(AnyColor(level, chance));
    return colors;
}

BOARD_INGREDIENT(chest) {
    const Vector2Int cell = MakeRoom(level, chance);
    level.boxAreas.push_back({.row = cell.x, .column = cell.y, .nestedBallTypes = AnyColors(level, chance), .checkArea = BoxAreaData::Area(chance.Range(1, 512))});
}
BOARD_INGREDIENT(glove) {
    const Vector2Int cell = MakeRoom(level, chance);
    level.boxingBoxes.push_back({.row = cell.x, .column = cell.y, .nestedBallTypes = AnyColors(level, chance)});
}
BOARD_INGREDIENT(planks) {
    // Laid over the cell without making room, so a bucket there stays beneath.
    const Vector2Int cell = AnyCell(level, chance);
    level.boxCrates.push_back({.row = cell.x, .column = cell.y});
}
BOARD_INGREDIENT(counter) {
    const Vector2Int cell = AnyCell(level, chance);
    level.numberBoxes.push_back({.row = cell.x, .column = cell.y, .number = chance.Range(1, 4)});
}
BOARD_INGREDIENT(jelly) {                       // one beyond the edge would make the board larger
    const Vector2Int cell = AnyCell(level, chance);
    // On four rows the draws 0, 1, 2, 3 become 0, 0, 1, 2, so there it doesn't start in the last
    // row.
    level.colorBoxes.push_back({.row = std::max(cell.x - 1, 0), .column = std::max(cell.y - 1, 0), .color = AnyColor(level, chance), .count = chance.Range(0, 3)});
}
BOARD_INGREDIENT(candy) {
    const Vector2Int cell = MakeRoom(level, chance);
    level.candyBoxes.push_back({.row = cell.x, .column = cell.y, .direction = PinDirection(chance.Range(1, 5)), .candyNumber = chance.Range(1, 5)});
}
