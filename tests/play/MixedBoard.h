// Boards that no author would draw: buckets in any colours with elements side by side as chance has it, and the right
// balls. Each element of the board has an ingredient, in a .cpp of tests/play named after its family:
//
//     BOARD_INGREDIENT(ice) { Bucket(level, chance).isIce = true; … }
//
// It adds one or a few of its kind, and may find the board in any state that other ingredients have left.
// The word "mix" throws in some of them and starts the level.
#pragma once
#include "engine/base/Random.h"
#include "game/level/LevelData.h"
#include <map>

struct BoardIngredient {
    BoardIngredient(const char* name, void (*add)(LevelData& level, RandomStream& chance))
        : name(name), add(add), next(first) {
        first = this;
    }
    const char* name;
    void (*add)(LevelData& level, RandomStream& chance);
    BoardIngredient* next;
    static BoardIngredient* first;
};
#define BOARD_INGREDIENT(name)                                          \
    static void Add_##name(LevelData& level, RandomStream& chance);     \
    static const BoardIngredient ingredient_##name(#name, &Add_##name); \
    static void Add_##name([[maybe_unused]] LevelData& level, [[maybe_unused]] RandomStream& chance)

Vector2Int SizeOf(const LevelData& level);  // rows, columns
bool EmptyCell(LevelData& level, Vector2Int cell);  // for what fills a cell; false where something does that stays
BucketData& AnyBucket(LevelData& level, RandomStream& chance);
BallTypes AnyColor(const LevelData& level, RandomStream& chance);  // one that the board has already
// Takes some of the named ingredients, or of all.
LevelData MixBoard(RandomStream& chance, const std::vector<std::string>& names = {});

// Rows of balls that fill everything in the level that can be filled, by colour.
std::map<BallTypes, int> BallsFor(const LevelData& level);
