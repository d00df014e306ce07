#pragma once
#include <cstdint>
#include <string>
#include <vector>

struct LevelData;
enum class BoosterTypes : int32_t;

// A catalogue of levels, from content/settings: the main sequence, more levels for the loop that
// follows it, and the level that teaches each booster.
struct LevelConfig {
    struct BoosterLevel {
        BoosterTypes booster{};
        const LevelData* level = nullptr;
    };

    std::string name;                           // of its file; remote settings choose it by this name
    std::vector<const LevelData*> levels;       // in the order of play
    std::vector<const LevelData*> extraLoopLevels;
    std::vector<BoosterLevel> boosterLevels;

    std::string ReturnJson() const;             // the list as text, in the form of RemoteLevelsList
    const LevelData* GetBoosterLevel(BoosterTypes booster) const;       // the first of that type, or none
    static const LevelData* GetOrCreateDefaultLevelDataAsset();

    // Tools of level authors; in the game they only log a warning.
    void ChangleLevelNames(const std::string& prev, const std::string& newVersion);
    void FixLevelNames();
};
