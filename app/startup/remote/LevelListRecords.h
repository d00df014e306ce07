#pragma once
#include <cstdint>
#include <string>
#include <vector>

// One level of the main sequence.
struct LevelInfo {
    std::string levelName;                      // of the built-in level; empty: the one at this place
    int levelIndex = 0;                         // place, from 0
    std::string data;                           // the level's own text; empty or "{}": the built-in one as it is
};
struct RemoteLevelsList {
    std::vector<LevelInfo> levels;
};

// Which levels are played.
struct RemoteLevels {
    std::string levels;                         // text of a RemoteLevelsList
    int configID = -1;                          // a built-in LevelConfig by place …
    std::string configName;                     // … or by name, which wins
};

// Levels after the main sequence.
struct RemoteRandomLevels {
    bool enableRandomLevels = false;
    bool disableOldSystem = false;              // not read
    std::string jsonRandomLevels;               // text of a RandomLevel
};
struct RandomLevel {
    std::string configname;
    std::vector<std::string> levels;            // "507": a main level by rank; "a0": an extra level by place
};

// Replaces the difficulty that each level gives itself.
struct RemoteDifficultyOrder {
    bool enabled = false;
    std::string difficulties;                   // a digit for each level, from level 1
    std::string loopDifficulties;               // repeated for the levels after those

    int GetDifficulty(int level) const;         // 0 where there is no digit
};

// What older versions were sent for their tests of difficulty, each under a name of its own. The service still has
// them.
struct RemoteLevelsDifficulty {
    std::string levels;
    bool groubB = false;
};
struct RemoteLevelsDifficultyB : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficultyTest : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_212 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_214 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_219 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_220 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_A_205 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_A_207 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_A_210 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_A_216 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_A_218 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_B_205 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_B_207 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_B_210 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_B_216 : RemoteLevelsDifficulty {};
struct RemoteLevelsDifficulty_B_218 : RemoteLevelsDifficulty {};
