#include "app/startup/remote/LevelListRecords.h"
#include "engine/base/TypeTable.h"

RECORD_TABLE(LevelInfo, FIELD(levelName), FIELD(levelIndex), FIELD(data));
RECORD_TABLE(RemoteLevelsList, FIELD(levels));
RECORD_TABLE(RemoteLevels, FIELD(levels), FIELD(configID), FIELD(configName));
RECORD_TABLE(RemoteRandomLevels, FIELD(enableRandomLevels), FIELD(disableOldSystem), FIELD(jsonRandomLevels));
RECORD_TABLE(RandomLevel, FIELD(configname), FIELD(levels));
RECORD_TABLE(RemoteDifficultyOrder, FIELD(enabled), FIELD(difficulties), FIELD(loopDifficulties));
RECORD_TABLE(RemoteLevelsDifficulty, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficultyB, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficultyTest, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_212, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_214, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_219, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_220, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_A_205, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_A_207, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_A_210, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_A_216, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_A_218, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_B_205, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_B_207, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_B_210, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_B_216, FIELD(levels), FIELD(groubB));
RECORD_TABLE(RemoteLevelsDifficulty_B_218, FIELD(levels), FIELD(groubB));

int RemoteDifficultyOrder::GetDifficulty(int level) const {
    const int count = int(difficulties.size()), loopCount = int(loopDifficulties.size());
    char digit = '0';
    if (level >= 1 && level <= count) digit = difficulties[size_t(level - 1)];
    else if (level > count && loopCount > 0) digit = loopDifficulties[size_t((level - count - 1) % loopCount)];
    return digit >= '0' && digit <= '9' ? digit - '0' : 0;
}
