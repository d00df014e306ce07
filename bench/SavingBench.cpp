/*
 * Measures writing preferences to disk, and turning a large level into JSON and back. The inputs
 * are prepared before the clock runs, so filling the file, building the level and, for reading,
 * making the text don't count.
 */
#include "bench/Bench.h"
#include "engine/base/Json.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/TestFolder.h"
#include "game/level/LevelData.h"

// One save after a level: a few numbers and a journal of some kilobytes.
BENCH(preferences_save, "ms") {
    const TestFolder folder;
    PreferenceFile file(folder.path + "/preferences.db");
    // Some 60,000 characters of older entries, so that the measured saves work on a file that
    // isn't nearly empty.
    for (int i = 0; i < 300; i++) file.SetText("key " + std::to_string(i), std::string(200, 'x'));
    file.Save();
    int level = 0;
    return Milliseconds([&] {
        // The counter grows each round, so no round saves the same values as the one before.
        file.SetInt("level", ++level);
        file.SetInt("money", level * 10);
        file.SetText("journal", std::string(4000, char('a' + level % 26)));
        file.Save();
    });
}

// A large level: 12 x 10 buckets with all their fields.
static LevelData LargeLevel() {
    // Colours run through 1 to 20: row 11, column 9 gives 20 % 20 = 0 and so colour 1. Rows 7 to
    // 11 are ice.
    LevelData level;
    level.conveyorName = "Line_12";
    for (int row = 0; row < 12; row++)
        for (int column = 0; column < 10; column++)
            level.buckets.push_back({.row = row,
                .column = column,
                .color = BallTypes(1 + (row + column) % 20),
                .isIce = row > 6,
                .iceCount = row,
                .nestedBallTypes = {BallTypes::Red, BallTypes::Blue}});
    for (int i = 0; i < 20; i++) level.curtains.push_back({.positions = {{i, 1}, {i, 2}}, .count = i});
    return level;
}

BENCH(json_read, "ms") {
    const std::string text = ToJson(LargeLevel());
    return Milliseconds([&] { FromJson<LevelData>(text); });
}

BENCH(json_write, "ms") {
    const LevelData level = LargeLevel();
    return Milliseconds([&] { ToJson(level); });
}
