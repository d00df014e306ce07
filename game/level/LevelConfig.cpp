#include "game/level/LevelConfig.h"
#include "app/startup/remote/LevelListRecords.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "game/conveyor/boosters/BoosterTypes.h"
#include "game/level/LevelData.h"

RECORD_TABLE(LevelConfig::BoosterLevel, FIELD(booster), FIELD(level));
RECORD_TABLE(LevelConfig, FIELD(name), FIELD(levels), FIELD(extraLoopLevels), FIELD(boosterLevels));

std::string LevelConfig::ReturnJson() const {
    const LevelData* defaults = GetOrCreateDefaultLevelDataAsset();
    if (!defaults) LogWarning("Warning: Could not find DefaultLevelData");
    RemoteLevelsList list;
    for (const LevelData* level : levels) {
        if (!level) continue;
        const bool carriesText = level->IsFixedForceToJson && defaults;
        list.levels.push_back({level->name, int(list.levels.size()),
            carriesText ? LevelData::ExportNonDefaultUsingJsonUtility(*level, defaults) : ""});
    }
    return ToJson(list, true);
}

const LevelData* LevelConfig::GetBoosterLevel(BoosterTypes booster) const {
    for (const BoosterLevel& entry : boosterLevels)
        if (entry.booster == booster) return entry.level;
    return nullptr;
}

const LevelData* LevelConfig::GetOrCreateDefaultLevelDataAsset() {
    return LevelData::GetOrCreateDefaultLevelDataAsset();
}

void LevelConfig::ChangleLevelNames(const std::string&, const std::string&) {
    LogWarning("ChangleLevelNames works only in the level editor.");
}
void LevelConfig::FixLevelNames() { LogWarning("FixLevelNames works only in the level editor."); }
