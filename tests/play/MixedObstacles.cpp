// What holds buckets or brings new ones, on boards by chance.
#include "tests/play/MixedBoard.h"
#include <algorithm>

static Vector2Int AnyCell(const LevelData& level, RandomStream& chance) {
    const Vector2Int size = SizeOf(level);
    return {chance.Range(0, size.x), chance.Range(0, size.y)};
}
static Vector2Int AnySquare(const LevelData& level, RandomStream& chance) {        // the first cell of two by two
    // On four rows by six columns (3, 5) is pulled back to (2, 4), so that the whole square lies
    // on the board. Where a side is 1 long, the limit is -1 and max lifts it to 0.
    return glm::max(glm::min(AnyCell(level, chance), SizeOf(level) - 2), Vector2Int(0));
}
static std::vector<BallTypes> AnyColors(const LevelData& level, RandomStream& chance, int most) {
    std::vector<BallTypes> colors;
    // From one up to the given limit, repeats included, so what holds these has something in it.
    for (int i = chance.Range(1, most + 1); i > 0; i--) colors.push_back(AnyColor(level, chance));
    return colors;
}

// ---- over one bucket or cell
BOARD_INGREDIENT(barrier) {
    const Vector2Int cell = AnyCell(level, chance);
    // EmptyCell takes the bucket away as it answers, so it is asked just before the record is
    // added, which then holds the cell against later calls.
    if (!EmptyCell(level, cell)) return;
    level.barriers.push_back({.row = cell.x, .column = cell.y, .isToggled = chance.Value() < 0.5f});
}
BOARD_INGREDIENT(obstacle) { AnyBucket(level, chance).isObstacle = true; }
BOARD_INGREDIENT(light) {
    const Vector2Int cell = AnyCell(level, chance);
    // The bucket stays under it. The group runs from 1 to 3 and the mask from 1 to 15, so the mask
    // is never 0.
    level.lights.push_back(
        {.row = cell.x, .column = cell.y, .groupId = chance.Range(1, 4), .watchMask = chance.Range(1, 16)});
}
BOARD_INGREDIENT(cage) {
    const Vector2Int cell = AnyCell(level, chance);
    CageData cage{.row = cell.x, .column = cell.y};
    // One to four cells, each drawn on its own, so steps that follow each other needn't touch.
    for (int steps = chance.Range(1, 5); steps > 0; steps--) cage.path.push_back(AnyCell(level, chance));
    level.cages.push_back(cage);
}
BOARD_INGREDIENT(compass) {
    const Vector2Int cell = AnyCell(level, chance);
    if (!EmptyCell(level, cell)) return;
    level.compasses.push_back(
        {.row = cell.x, .column = cell.y, .direction = CompassData::Direction(chance.Range(0, 4))});
}
BOARD_INGREDIENT(pencil) {
    BucketData& bucket = AnyBucket(level, chance);
    bucket.isPinBucket = true;
    bucket.pinBucketDirection = PinDirection(chance.Range(1, 5));
}

// ---- over several
BOARD_INGREDIENT(pin) {
    const Vector2Int cell = AnyCell(level, chance);
    PinData pin{.row = cell.x,
        .column = cell.y,
        .direction = PinDirection(chance.Range(1, 5)),
        .pinNumber = chance.Range(1, 4)};
    // A pin of number 2 takes three cells, its own and two more along its direction. A cell past
    // the edge holds no bucket and passes as empty. If one is refused, no pin is added and those
    // cleared before it stay empty.
    for (int part = 0; part <= pin.pinNumber; part++)
        if (!EmptyCell(level, cell + StepOf(pin.direction) * part)) return;
    level.pins.push_back(pin);
}
BOARD_INGREDIENT(candy) {
    const Vector2Int cell = AnyCell(level, chance);
    if (!EmptyCell(level, cell)) return;
    level.candyBoxes.push_back({.row = cell.x,
        .column = cell.y,
        .direction = PinDirection(chance.Range(1, 5)),
        .candyNumber = chance.Range(1, 4)});
}
BOARD_INGREDIENT(planks) {
    // The buckets in the square stay, so EmptyCell isn't asked; the same goes for the next two.
    const Vector2Int cell = AnySquare(level, chance);
    level.boxCrates.push_back({.row = cell.x, .column = cell.y});
}
BOARD_INGREDIENT(numberBox) {
    const Vector2Int cell = AnySquare(level, chance);
    level.numberBoxes.push_back({.row = cell.x, .column = cell.y, .number = chance.Range(1, 5)});
}
BOARD_INGREDIENT(colorBox) {
    const Vector2Int cell = AnySquare(level, chance);
    level.colorBoxes.push_back(
        {.row = cell.x, .column = cell.y, .color = AnyColor(level, chance), .count = chance.Range(1, 4)});
}

// ---- full of new ones
BOARD_INGREDIENT(chest) {
    const Vector2Int cell = AnyCell(level, chance);
    // Even if this clears a bucket, the first one is left, so AnyColors below has a colour to
    // draw.
    if (!EmptyCell(level, cell)) return;
    level.boxAreas.push_back({.row = cell.x,
        .column = cell.y,
        .nestedBallTypes = AnyColors(level, chance, 4),
        .checkArea = BoxAreaData::Area(chance.Range(1, 512))});
}
BOARD_INGREDIENT(glove) {
    const Vector2Int cell = AnyCell(level, chance);
    if (!EmptyCell(level, cell)) return;
    // BallsFor adds 20 rows for each nested colour, so four of them bring 80.
    level.boxingBoxes.push_back({.row = cell.x, .column = cell.y, .nestedBallTypes = AnyColors(level, chance, 4)});
}
