#include "game/level/LevelConfig.h"
#include "app/startup/remote/LevelListRecords.h"
#include "engine/base/Content.h"
#include "engine/base/Json.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "game/conveyor/boosters/BoosterTypes.h"
#include "game/level/LevelData.h"

namespace {
// "Level_7", or { "level": "Level_7", "IsFixedForceToJson": true }
struct CatalogueLevelJson {
    static CatalogueLevel ReadJson(const JsonValue& entry) {
        if (!entry.IsObject()) return CatalogueLevel(entry.AsText(), false);
        return CatalogueLevel(entry["level"].AsText(), entry["IsFixedForceToJson"].AsBool());
    }
    static JsonValue WriteJson(const CatalogueLevel& level) { return JsonValue(level.Name()); }
};
struct CatalogueLevelsJson {
    static std::vector<CatalogueLevel> ReadJson(const JsonValue& list) {
        std::vector<CatalogueLevel> levels;
        for (int i = 0; i < list.Count(); i++) levels.push_back(CatalogueLevelJson::ReadJson(list[i]));
        return levels;
    }
    static JsonValue WriteJson(const std::vector<CatalogueLevel>& levels) {
        JsonValue list = JsonValue::List();
        for (const CatalogueLevel& level : levels) list.Add(CatalogueLevelJson::WriteJson(level));
        return list;
    }
};
}
RECORD_TABLE(LevelConfig::BoosterLevel, FIELD(booster), FIELD_WITH(level, "level", CatalogueLevelJson));
RECORD_TABLE(LevelConfig, FIELD(name), FIELD_WITH(levels, "levels", CatalogueLevelsJson),
    FIELD_WITH(extraLoopLevels, "extraLoopLevels", CatalogueLevelsJson), FIELD(boosterLevels));

const std::string& CatalogueLevel::Name() const { return name.empty() && data ? data->name : name; }
bool CatalogueLevel::IsFixedForceToJson() const { return name.empty() && data ? data->IsFixedForceToJson : isFixed; }
bool CatalogueLevel::Exists() const { return data || (!name.empty() && Content::Exists("levels/" + name + ".json")); }
CatalogueLevel::operator const LevelData*() const {
    if (!data && !name.empty()) data = LoadAsset<LevelData>(name);
    return data;
}

RemoteLevelsList LevelConfig::List() const {
    const LevelData* defaults = GetOrCreateDefaultLevelDataAsset();
    if (!defaults) LogWarning("Warning: Could not find DefaultLevelData");
    RemoteLevelsList list;
    for (const CatalogueLevel& level : levels) {
        if (!level.Exists()) {
            LogWarning("A level without a file is left out of the list: \"{0}\"", level.Name());
            continue;
        }
        const bool carriesText = level.IsFixedForceToJson() && defaults;
        list.levels.push_back({level.Name(), int(list.levels.size()),
            carriesText ? LevelData::ExportNonDefaultUsingJsonUtility(*level, defaults) : ""});
    }
    return list;
}
std::string LevelConfig::ReturnJson() const { return ToJson(List(), true); }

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
