#include "app/startup/remote/LevelListRecords.h"
#include "engine/base/TypeTable.h"

RECORD_TABLE(LevelInfo, FIELD(levelName), FIELD(levelIndex), FIELD(data));
RECORD_TABLE(RemoteLevelsList, FIELD(levels));
RECORD_TABLE(RemoteLevels, FIELD(levels), FIELD(configID), FIELD(configName));
RECORD_TABLE(RemoteRandomLevels, FIELD(enableRandomLevels), FIELD(disableOldSystem), FIELD(jsonRandomLevels));
RECORD_TABLE(RandomLevel, FIELD(configname), FIELD(levels));
RECORD_TABLE(RemoteDifficultyOrder, FIELD(enabled), FIELD(difficulties), FIELD(loopDifficulties));

int RemoteDifficultyOrder::GetDifficulty(int level) const {
    const int count = int(difficulties.size()), loopCount = int(loopDifficulties.size());
    char digit = '0';
    if (level >= 1 && level <= count) digit = difficulties[size_t(level - 1)];
    else if (level > count && loopCount > 0) digit = loopDifficulties[size_t((level - count - 1) % loopCount)];
    return digit >= '0' && digit <= '9' ? digit - '0' : 0;
}
