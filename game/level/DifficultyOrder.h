#pragma once
#include "game/level/LevelData.h"

// The authored difficulty of each level, used when the remote settings have none.
struct DifficultyOrder {
    // The same as texts of one digit a level.
    struct LevelJson {
        std::string diffs, loopDiffs;
        void ToDifficulty(std::vector<LevelData::Difficulty>& difficulties,
            std::vector<LevelData::Difficulty>& loopDifficulties) const;
    };

    std::vector<LevelData::Difficulty> difficulties;
    std::vector<LevelData::Difficulty> loopDifficulties;        // repeated for the levels after those

    LevelJson GetOrder() const;
};
