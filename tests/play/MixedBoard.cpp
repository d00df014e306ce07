/*
 * Makes a level by chance and starts it for the word "mix". The steps must keep their order:
 * buckets first, then the chosen ingredients, which alter buckets or add records beside them, and
 * the balls last, because their number is read off the finished level. Ingredients are found
 * through a linked list that fills itself while static objects are constructed, and they draw
 * cells, buckets and colours with the helpers here. Those helpers count on the first bucket
 * staying a real bucket. One random stream runs through it all, so a single extra draw changes
 * whatever comes after.
 */
#include "tests/play/MixedBoard.h"
#include "engine/base/Text.h"
#include "tests/play/BoardCheck.h"
#include "tests/play/BoardWords.h"
#include "tests/play/PlayWords.h"
#include <algorithm>

// Set at compile time, so the list head is there before the first static ingredient in another
// file links itself in; a later dynamic initialisation could wipe entries already made.
constinit BoardIngredient* BoardIngredient::first = nullptr;

static constexpr int RowsPerBucket = 20, BeltPoints = 80;

// A whole bucket wants 20 rows and a half or little one 10, so two halves add up to one bucket. A
// tunnel wants nothing for its own colour, just 20 for each colour nested in it.
std::map<BallTypes, int> BallsFor(const LevelData& level) {
    std::map<BallTypes, int> balls;
    const auto want = [&](BallTypes color, int rows) {
        if (color != BallTypes::None) balls[color] += rows;
    };
    for (const BucketData& bucket : level.buckets) {
        if (bucket.tunnelDirection == TunnelDirection::None)
            want(bucket.color, bucket.isHalf || bucket.isLittle ? RowsPerBucket / 2 : RowsPerBucket);
        if (bucket.isMultibox) want(bucket.multiboxColor, RowsPerBucket);
    }
    const auto wantAll = [&](const std::vector<BallTypes>& waiting) {
        for (BallTypes color : waiting) want(color, RowsPerBucket);
    };
    for (const BucketData& bucket : level.buckets) wantAll(bucket.nestedBallTypes);
    for (const BoxAreaData& box : level.boxAreas) wantAll(box.nestedBallTypes);
    for (const BoxingBoxData& box : level.boxingBoxes) wantAll(box.nestedBallTypes);
    for (const ElevatorData& elevator : level.elevators) wantAll(elevator.bucketColors);
    return balls;
}

Vector2Int SizeOf(const LevelData& level) {
    Vector2Int size(0, 0);
    for (const BucketData& bucket : level.buckets)
        size = {std::max(size.x, bucket.row + 1), std::max(size.y, bucket.column + 1)};
    return size;
}
// The first bucket always stays.
bool EmptyCell(LevelData& level, Vector2Int cell) {
    const auto stands = [cell](const auto& each) { return each.row == cell.x && each.column == cell.y; };
    const auto any = [stands](const auto&... all) { return (std::any_of(all.begin(), all.end(), stands) || ...); };
    if (any(level.compasses, level.boxAreas, level.boxingBoxes, level.candyBoxes, level.rainbowMoves, level.barriers,
            level.pins))
        return false;
    const auto found = std::find_if(level.buckets.begin(), level.buckets.end(), stands);
    if (found == level.buckets.end()) return true;
    if (found == level.buckets.begin() || found->tunnelDirection != TunnelDirection::None) return false;
    // Erasing moves the buckets behind it, so a reference from AnyBucket must not be kept across
    // this call.
    level.buckets.erase(found);
    return true;
}

// The recursion ends because of that first bucket: with tunnels alone it would draw forever.
BucketData& AnyBucket(LevelData& level, RandomStream& chance) {  // tunnels are none; the first one stays a bucket
    BucketData& cell = level.buckets[size_t(chance.Range(0, int(level.buckets.size())))];
    return cell.tunnelDirection == TunnelDirection::None ? cell : AnyBucket(level, chance);
}
BallTypes AnyColor(const LevelData& level, RandomStream& chance) {
    return level.buckets[size_t(chance.Range(0, int(level.buckets.size())))].color;
}

static void PlaceBuckets(LevelData& level, RandomStream& chance) {
    std::vector<BallTypes> colors;
    for (int color = int(BallTypes::Red); color <= int(BallTypes::Pink); color++) colors.push_back(BallTypes(color));
    chance.Shuffle(colors);
    const int rows = chance.Range(3, 7), columns = chance.Range(4, 7), used = chance.Range(2, 7);
    // Cell 0, 0 is filled without asking chance, which gives the level its first bucket; the
    // others are filled in 85 cases of 100.
    for (int row = 0; row < rows; row++)
        for (int column = 0; column < columns; column++)
            if (row + column == 0 || chance.Value() < 0.85f)
                level.buckets.push_back({.row = row, .column = column, .color = colors[size_t(chance.Range(0, used))]});
}

// Short runs, roughly in the order in which their buckets come free: from the front row to the back, and last
// those that wait in elements. The first one wanted is the last in the list.
static std::vector<BallTypes> RunsInOrderOfPlay(const LevelData& level, RandomStream& chance) {
    std::map<BallTypes, int> left = BallsFor(level);
    // Latest turn first: PlaceBalls takes from the back of the list, so the earliest turn is laid
    // out first.
    std::multimap<float, BallTypes, std::greater<>> byTurn;
    const auto want = [&](BallTypes color, int rows, float turn) {
        // A run is 5 rows, so a bucket of 20 gives four. The check on what is left keeps a colour
        // from passing what BallsFor counted.
        for (; rows > 0 && left[color] > 0; rows -= 5, left[color] -= 5)
            byTurn.emplace(turn + chance.Range(0.0f, 0.4f), color);
    };
    for (const BucketData& bucket : level.buckets) {
        const float turn = float(bucket.row) + chance.Value();
        if (bucket.isMultibox) want(bucket.multiboxColor, RowsPerBucket, turn);
        if (bucket.tunnelDirection == TunnelDirection::None)
            want(bucket.color, bucket.isHalf || bucket.isLittle ? RowsPerBucket / 2 : RowsPerBucket, turn);
    }
    // What remains belongs to nested colours. The name rows refers to the map entry that want
    // lowers, so the loop sees it fall; each portion of up to 20 gets a turn of its own.
    for (const auto& [color, rows] : left)
        while (rows > 0) want(color, RowsPerBucket, chance.Range(1.0f, float(SizeOf(level).x + 1)));
    std::vector<BallTypes> runs;
    for (const auto& [turn, color] : byTurn) runs.push_back(color);
    return runs;
}

// What the belt can't hold waits on the arms, which feed it by turns.
static void PlaceBalls(LevelData& level, RandomStream& chance) {
    std::vector<BallTypes> runs = RunsInOrderOfPlay(level, chance);
    const auto take = [&](int rows, std::vector<TypeCreator>& creators) {
        for (int i = 0; i < rows / 5; i++) {
            creators.push_back({.BallTypes = runs.back(), .ballCount = 5, .isHidden = chance.Value() < 0.1f});
            runs.pop_back();
        }
        return rows;
    };
    // 24 runs make 120 rows: 80 go on the belt, and the other 40 are eight runs, four for each
    // arm. With 80 rows or fewer the rest is 0 and the arms get nothing.
    const int total = int(runs.size()) * 5, rest = std::max(total - BeltPoints, 0);
    level.conveyorName = rest ? "OvalTwoArms" : "Oval";
    level.conveyorPointsCount = take(total - rest, level.typeCreators);
    level.leftConveyorPointsCount = level.rightConveyorPointsCount = 0;
    for (bool isLeft = false; !runs.empty(); isLeft = !isLeft)
        if (isLeft) level.leftConveyorPointsCount += take(5, level.leftTypeCreators);
        else level.rightConveyorPointsCount += take(5, level.rightTypeCreators);
}

LevelData MixBoard(RandomStream& chance, const std::vector<std::string>& names) {
    LevelData level;
    level.name = "mixed";
    PlaceBuckets(level, chance);
    std::vector<const BoardIngredient*> ingredients;
    for (const BoardIngredient* each = BoardIngredient::first; each; each = each->next)
        if (names.empty() || std::find(names.begin(), names.end(), each->name) != names.end())
            ingredients.push_back(each);
    // The list follows the order in which static objects were constructed, which the language
    // leaves open across files. Sorting before the shuffle keeps that order from deciding which
    // names a seed picks.
    std::sort(ingredients.begin(), ingredients.end(),
        [](const auto* a, const auto* b) { return std::string_view(a->name) < b->name; });
    chance.Shuffle(ingredients);
    const int most = chance.Value() < 0.25f ? 20 : 8;  // now and then a crowd
    // Three or fewer are kept as they are, so naming one or two gets them for certain. Of 30 with
    // a limit of 8, between 3 and 8 stay.
    if (ingredients.size() > 3)
        ingredients.resize(size_t(chance.Range(3, std::min(int(ingredients.size()), most) + 1)));
    for (const BoardIngredient* each : ingredients)
        for (int times = chance.Range(1, 3); times > 0; times--) each->add(level, chance);
    PlaceBalls(level, chance);
    return level;
}

static std::string TakeIngredient(PlayWords& words) {
    const std::string name = words.Text();
    std::vector<std::string> known;
    for (const BoardIngredient* each = BoardIngredient::first; each; each = each->next) {
        if (each->name == name) return name;
        known.push_back(each->name);
    }
    std::ranges::sort(known);
    throw WrongWords("there is no ingredient \"" + name + "\", only " + Join(known, ", "));
}

PLAY_WORD(mix, "[INGREDIENT...] # plays a board made by chance; the same after the same seed") {
    std::vector<std::string> names;
    while (!words.IsAtEnd()) names.push_back(TakeIngredient(words));
    const size_t errorsBefore = game.Errors().size();
    // Each try draws on in the same stream and so gets a board of its own; after five the last one
    // stays.
    for (int tries = 0; tries < 5; tries++) {  // a board without a first move shows nothing
        StartLevel(game, MixBoard(Random::Stream(), names));
        game.NewErrors(errorsBefore, {"must complete a circle!", "out of grid area!"});  // no author placed them
        if (IsPlayable()) return;
    }
}
