// What moves buckets, on boards by chance.
#include "tests/play/MixedBoard.h"
#include <algorithm>

static CarrierDirection AnyWay(RandomStream& chance) { return CarrierDirection(chance.Range(1, 5)); }

BOARD_INGREDIENT(carrier) {
    const Vector2Int size = SizeOf(level);
    for (int i = 0; i < 3; i++)
        level.carriers.push_back(
            {.row = chance.Range(0, size.x), .column = chance.Range(0, size.y), .direction = AnyWay(chance)});
}
BOARD_INGREDIENT(carrierLine) {
    const Vector2Int size = SizeOf(level);
    const CarrierDirection way = AnyWay(chance);
    // On four rows by six columns Left or Right gives six carriers in one of the rows; the other
    // ways give four in one of the columns.
    const bool isAlongRow = way == CarrierDirection::Left || way == CarrierDirection::Right;
    const int line = chance.Range(0, isAlongRow ? size.x : size.y), length = isAlongRow ? size.y : size.x;
    for (int i = 0; i < length; i++)
        level.carriers.push_back({.row = isAlongRow ? line : i, .column = isAlongRow ? i : line, .direction = way});
}
BOARD_INGREDIENT(tunnel) {                      // never in place of the first bucket: one must be left
    const BallTypes color = AnyColor(level, chance);
    BucketData& place = AnyBucket(level, chance);
    // AnyBucket needs a first bucket that is no tunnel, and a half or little box would leave its
    // partner alone.
    if (&place == &level.buckets.front() || place.isHalf || place.isLittle) return;
    // Replaces the whole record: ice, keys, locks and whatever else the bucket carried are gone,
    // and just its place and colour remain.
    place = {.row = place.row,
        .column = place.column,
        .color = place.color,
        .tunnelDirection = TunnelDirection(chance.Range(1, 5))};
    // Up to four, or none, leaning towards one colour. BallsFor counts 20 rows for each of these
    // and nothing for the tunnel's own colour.
    for (int i = chance.Range(0, 5); i > 0; i--)
        place.nestedBallTypes.push_back(chance.Value() < 0.5f ? color : AnyColor(level, chance));
}

// Round any rectangle; one in ten doesn't close.
static void AddCircle(const LevelData& level, RandomStream& chance, std::vector<CarrierData>& cells) {
    const Vector2Int size = SizeOf(level);
    // With a single row or column there would be no room for the opposite side.
    if (size.x < 2 || size.y < 2) return;
    const int top = chance.Range(0, size.x - 1), left = chance.Range(0, size.y - 1),
              bottom = chance.Range(top + 1, size.x), right = chance.Range(left + 1, size.y);
    // Each side stops before the corner where the next begins, so no cell comes twice. From (0, 0)
    // to (1, 2): Right at (0, 0) and (0, 1), Back at (0, 2), Left at (1, 2) and (1, 1), Forward at
    // (1, 0).
    for (int column = left; column < right; column++)
        cells.push_back({.row = top, .column = column, .direction = CarrierDirection::Right});
    for (int row = top; row < bottom; row++)
        cells.push_back({.row = row, .column = right, .direction = CarrierDirection::Back});
    for (int column = right; column > left; column--)
        cells.push_back({.row = bottom, .column = column, .direction = CarrierDirection::Left});
    for (int row = bottom; row > top; row--)
        cells.push_back({.row = row, .column = left, .direction = CarrierDirection::Forward});
    // The last cell added is the one next to the starting corner, so the gap is there.
    if (chance.Value() < 0.1f) cells.pop_back();
}
BOARD_INGREDIENT(loop) { AddCircle(level, chance, level.directions); }
BOARD_INGREDIENT(carrierCircle) { AddCircle(level, chance, level.carriers); }

BOARD_INGREDIENT(slider) {
    const Vector2Int size = SizeOf(level), cell(chance.Range(0, size.x), chance.Range(0, size.y));
    if (EmptyCell(level, cell)) level.rainbowMoves.push_back({.row = cell.x, .column = cell.y});
}
BOARD_INGREDIENT(elevator) {
    const Vector2Int size = SizeOf(level);
    const int height = chance.Range(1, std::min(size.x, 2) + 1), width = chance.Range(1, std::min(size.y, 3) + 1);
    // Keeps the lift on the board: height 2 on four rows leaves 0 to 2 for its top.
    const int top = chance.Range(0, size.x - height + 1), left = chance.Range(0, size.y - width + 1);
    ElevatorData lift{.width = width, .height = height};
    for (int row = top; row < top + height; row++)
        for (int column = left; column < left + width; column++) {
            // Places and colours go in together, so the two lists match by index. Two by three
            // cells ask for 120 more rows of balls.
            lift.positions.push_back({row, column});
            lift.bucketColors.push_back(AnyColor(level, chance));
        }
    level.elevators.push_back(lift);
}
BOARD_INGREDIENT(line) {
    const Vector2Int size = SizeOf(level);
    level.lines.push_back({.row = chance.Range(0, size.x), .column = chance.Range(0, size.y)});
}
