#pragma once
#include <cstdint>
#include <string>
#include <vector>

struct LevelData;
struct RemoteLevelsList;
enum class BoosterTypes : int32_t;

// A level in a catalogue. Its file is read when somebody first looks into it, for a start needs names only.
class CatalogueLevel {
public:
    CatalogueLevel(const LevelData* level = nullptr) : data(level) {}
    CatalogueLevel(std::string name, bool isFixed) : name(std::move(name)), isFixed(isFixed) {}

    const std::string& Name() const;
    bool IsFixedForceToJson() const;            // the catalogue's file says it again, beside the name
    bool Exists() const;                        // there is a level, or a file of this name
    operator const LevelData*() const;          // none without a level or its file
    const LevelData* operator->() const { return *this; }

private:
    std::string name;                           // empty for a level that is no file
    bool isFixed = false;
    mutable const LevelData* data = nullptr;
};

// A catalogue of levels, from content/settings: the main sequence, more levels for the loop that
// follows it, and the level that teaches each booster.
struct LevelConfig {
    struct BoosterLevel {
        BoosterTypes booster{};
        CatalogueLevel level;
    };

    std::string name;                           // of its file; remote settings choose it by this name
    std::vector<CatalogueLevel> levels;         // in the order of play
    std::vector<CatalogueLevel> extraLoopLevels;
    std::vector<BoosterLevel> boosterLevels;

    RemoteLevelsList List() const;              // the form in which the service sends such a list
    std::string ReturnJson() const;             // the same as text
    const LevelData* GetBoosterLevel(BoosterTypes booster) const;       // the first of that type, or none
    static const LevelData* GetOrCreateDefaultLevelDataAsset();

    // Tools of level authors; in the game they only log a warning.
    void ChangleLevelNames(const std::string& prev, const std::string& newVersion);
    void FixLevelNames();
};
