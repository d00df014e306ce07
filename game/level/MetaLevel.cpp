/*
 * Answers which material or colour belongs to a ball colour or ground theme by searching small
 * tables from front to back. The static functions reach the tables of the level in play through
 * LevelManager, the others work on the tables of their own object. Balls, buckets and locks fall
 * back to a first entry, while the remaining lookups give null so that the caller can tell.
 */
#include "game/level/MetaLevel.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Material.h"
#include "game/level/LevelManager.h"
#include <algorithm>

RECORD_TABLE(KeyLockMaterials, FIELD(lockColor), FIELD(mat));
RECORD_TABLE(BallsMaterials, FIELD(ballType), FIELD(mat));
RECORD_TABLE(BallsColors, FIELD(ballType), FIELD(color));
RECORD_TABLE(MetaLevelColor, FIELD(levelColor), FIELD(ground), FIELD(Wallblock1), FIELD(Wallblock2), FIELD(Wallblock3),
    FIELD(Wallblock2Transparent), FIELD(Wallblock3Transparent), FIELD(ConveyorCornerMaterial),
    FIELD(ConveyorShadowMaterial));
TYPE_TABLE(MetaLevel, Component, FIELD(levelColors), FIELD(keyLockMaterials), FIELD(ballsMaterials),
    FIELD(bucketMaterials), FIELD(ballsMaterials3000), FIELD(ballsColors), FIELD(OutlineMask), FIELD(OutlineFill));

const MetaLevel* MetaLevel::InUse() { return LevelManager::instance ? LevelManager::instance->metaLevel() : nullptr; }

// With a MetaLevel in use but no level selected this gives the Default theme. InUse is null
// without a LevelManager, so the instance is touched only when it exists.
const MetaLevelColor* MetaLevel::GroundInUse() {
    const MetaLevel* theme = InUse();
    const LevelData* level = theme ? LevelManager::instance->selectedLevel : nullptr;
    return theme ? theme->Theme(level ? level->groundColor : LevelColor::Default) : nullptr;
}

// The key is a pointer to a member, so one search serves all the tables. Of duplicate keys the
// first wins, and the result points into the vector, so it holds only until the table changes.
template <class Entry, class Key>
static const Entry* Find(const std::vector<Entry>& table, Key Entry::* key, Key wanted) {
    const auto found =
        std::find_if(table.begin(), table.end(), [&](const Entry& entry) { return entry.*key == wanted; });
    return found == table.end() ? nullptr : &*found;
}

// An unknown colour takes the table's first entry.
template <class Entry, class Key>
static const Material* MaterialIn(const std::vector<Entry>& table, Key Entry::* key, Key wanted) {
    const Entry* entry = Find(table, key, wanted);
    // The fallback covers a missing entry only: an entry that is found with a null material gives
    // null.
    return entry ? entry->mat : table.empty() ? nullptr : table.front().mat;
}

const Material* MetaLevel::KeyLockMaterial(BallTypes color) const {
    return MaterialIn(keyLockMaterials, &KeyLockMaterials::lockColor, color);
}
const Material* MetaLevel::BallMaterial(BallTypes color) const {
    return MaterialIn(ballsMaterials, &BallsMaterials::ballType, color);
}
const Material* MetaLevel::BucketMaterial(BallTypes color) const {
    return MaterialIn(bucketMaterials, &BallsMaterials::ballType, color);
}

const Material* MetaLevel::ElevatorMaterial(BallTypes color) const {
    const BallsMaterials* entry = Find(ballsMaterials3000, &BallsMaterials::ballType, color);
    return entry ? entry->mat : nullptr;
}

// Goes through Find and not MaterialIn, as the first entry would show a hidden bucket in an
// ordinary colour.
const Material* MetaLevel::HiddenMaterial() const {
    const BallsMaterials* entry = Find(bucketMaterials, &BallsMaterials::ballType, BallTypes::Hidden);
    return entry ? entry->mat : nullptr;
}

const Color* MetaLevel::TextColor(BallTypes color) const {
    const BallsColors* entry = Find(ballsColors, &BallsColors::ballType, color);
    return entry ? &entry->color : nullptr;
}

const MetaLevelColor* MetaLevel::Theme(LevelColor color) const {
    const MetaLevelColor* theme = Find(levelColors, &MetaLevelColor::levelColor, color);
    return theme ? theme : Find(levelColors, &MetaLevelColor::levelColor, LevelColor::Default);
}
