// Which level GameManager plays next: the remote main list, then a loop of its levels and of extra ones. Where a
// list or a record is missing, the next source in line answers, so that there is always something to play.
#include "game/flow/GameManager.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/AddCount.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/scene/Assets.h"
#include "game/flow/DataManager.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/LevelBounds.h"
#include "game/level/LevelConfig.h"
#include "game/level/LevelData.h"
#include <algorithm>

// ---- look-ups

const LevelInfo* GameManager::GetRemoteLevelInfoByRank(const RemoteLevelsList& list, int rankIndex) {
    const auto& levels = list.levels;
    if (rankIndex >= 0 && rankIndex < int(levels.size()) && levels[size_t(rankIndex)].levelIndex == rankIndex)
        return &levels[size_t(rankIndex)];
    const auto found =
        std::find_if(levels.begin(), levels.end(), [&](const LevelInfo& info) { return info.levelIndex == rankIndex; });
    return found == levels.end() ? nullptr : &*found;
}

const LevelData* GameManager::GetLevelDataByName(const LevelConfig* config, const std::string& name) {
    if (!config || name.empty()) return nullptr;
    const auto found = std::find_if(config->levels.begin(), config->levels.end(),
        [&](const CatalogueLevel& level) { return level.Name() == name; });
    return found == config->levels.end() ? nullptr : *found;
}

// The one at this place, else the next one that has a file.
static const LevelData* Nearest(const std::vector<CatalogueLevel>& records, int index) {
    const size_t count = records.size(), first = size_t(std::clamp(index, 0, std::max(int(count) - 1, 0)));
    for (size_t step = 0; step < count; step++)
        if (const LevelData* data = records[(first + step) % count]) return data;
    return nullptr;
}

// ---- the loop

// The first levels are too easy to come again, where there are enough others.
int GameManager::ComputeDeterministicLoopMainlineLevel(int progressionLevel, int mainLevelCount) {
    if (mainLevelCount < 1) return 1;
    const int passed = std::max(progressionLevel, 1) - 1;
    return mainLevelCount > LoopFallbackMinMainlineIndex
               ? passed % (mainLevelCount - LoopFallbackMinMainlineIndex) + LoopFallbackMinMainlineIndex + 1
               : passed % mainLevelCount + 1;
}

namespace {
struct Sample {
    int rank = 0;                               // from 1: in the main list, or among the extra levels
    bool isExtra = false;
    std::string source;                         // for the log
};
}

static bool TrySampleLoopLevelFromTable(const RandomLevel& table, int level, int mainLevelCount, Sample& sample) {
    const int count = int(table.levels.size());
    if (count < 2) return false;                // a table of one level isn't meant to be played
    const std::string& entry = table.levels[size_t(std::max(0, (level - mainLevelCount - 1) % count))];
    int number = 0;
    if (entry.starts_with('a') && TryParseInt(std::string_view(entry).substr(1), number))
        sample = {AddCount(number, 1), true, entry};
    else if (TryParseInt(entry, number) && number > 0) sample = {number, false, entry};
    else return false;
    return true;
}

static bool TrySampleRemoteLoopLevel(
    const GameManager& game, const InitializeManager& hub, int level, int mainLevelCount, Sample& sample) {
    return !game.debugDisableRemoteLoop && hub.remoteRandomLevel.enableRandomLevels &&
           TrySampleLoopLevelFromTable(hub.randomLevel, level, mainLevelCount, sample);
}

static bool TrySampleLocalFallbackLoopLevel(int level, int mainLevelCount, Sample& sample) {
    const auto* table = LoadAsset<RandomLevel>("LoopLevels");
    return table && TrySampleLoopLevelFromTable(*table, level, mainLevelCount, sample);
}

// Says once what there is to fall back to.
void GameManager::EnsureFallbackLoopLevelsCached() {
    const auto* table = LoadAsset<RandomLevel>("LoopLevels");
    if (!table) return;                         // which has been logged
    if (table->levels.empty()) return LogError("[LoopFix] The built-in loop table has no entries.");
    LogInfo("[LoopFix] Cached local fallback loop table | entries={0} | configname={1}", table->levels.size(),
        table->configname);
}

// ---- the choice

namespace {
class LevelChoice {
public:
    LevelChoice(const GameManager& game, const InitializeManager& hub, const LevelConfig& config)
        : game(game),
          hub(hub),
          config(config),
          list(hub.remoteLevelsList),
          level(game.level),
          count(int(list.levels.size())),
          isInMain(count >= level) {}

    const LevelData* Choose() {
        chosen.rank = level;
        if (isInMain) CatchUp();
        isInLoop = count > 0 && !isInMain;
        if (isInLoop) ChooseLoopRank();
        const LevelData* data = nullptr;
        if (game.autoLevel && count > 0) {
            data = BoosterLevel();
            if (!data) data = ListedLevel();
        }
        if (data) return data;
        LogError("Selected Level is null! Check Level Config and Select local Level");
        return isInLoop ? TrySelectLoopFallbackLevelData() : Nearest(config.levels, chosen.rank - 1);
    }

    Sample chosen;
    bool isInLoop = false;

private:
    // The player goes on where the main list stands for them, also when it has grown since. Who never saw the last
    // thing to learn goes back to it, until it is won.
    void CatchUp() {
        const int reached = DataManager::instance ? DataManager::instance->nonLoopLevel : level;
        if (reached > count) return;
        chosen.rank = reached;
        const auto& features = hub.remoteFeatureBooster.featureLevels;
        const int feature = features.empty() ? reached : features.back();
        if (feature >= reached || TutorialManager::IsShown(feature)) return;
        LogWarning("Tutorial is not played on {0}", feature);
        const LevelInfo* info = GameManager::GetRemoteLevelInfoByRank(list, feature - 1);
        const LevelData* lesson = info ? GameManager::GetLevelDataByName(&config, info->levelName) : nullptr;
        if (!lesson) return;
        if (!lesson->lesson.empty() || (lesson->hasTutorial && !lesson->tutorialStages.empty())) chosen.rank = feature;
        else LogWarning("Last feature level doesn't have any tutorial! {0}", lesson->name);
    }

    void ChooseLoopRank() {
        if (!TrySampleRemoteLoopLevel(game, hub, level, count, chosen)) {
            if (TrySampleLocalFallbackLoopLevel(level, count, chosen))
                chosen.source = "local-json-fallback:" + chosen.source;
            else ChooseByArithmetic("math-fallback-emergency");
        }
        LogLoopFix();
    }

    void ChooseByArithmetic(const char* source) {
        chosen = {GameManager::ComputeDeterministicLoopMainlineLevel(level, count), false, source};
    }

    void LogLoopFix() const {
        LogInfo(
            "[LoopFix] High Level: {0} | enableRandomLevels: {1} | Loading Fallback/Sampled Index: {2}{3} | source: {4}",
            level, hub.remoteRandomLevel.enableRandomLevels ? "True" : "False", chosen.rank,
            chosen.isExtra ? " (extra-loop)" : "", chosen.source);
    }

    // The level that introduces a booster, where the catalogue has one.
    const LevelData* BoosterLevel() const {
        int place = -1;
        BoosterTypes type{};
        const RemoteBoosterConfig* boosters = hub.remoteBoosterConfig.get();
        return boosters && boosters->IsTutorialLevel(level, place) && boosters->TryGetBoosterAt(place, type)
                   ? config.GetBoosterLevel(type)
                   : nullptr;
    }

    const LevelData* ListedLevel() {
        const int last = chosen.isExtra || !isInMain ? count : std::min(count, int(config.levels.size()));
        const int index = std::clamp(chosen.rank - 1, 0, last - 1);
        try {
            const LevelInfo* info = chosen.isExtra ? nullptr : FindRow(isInLoop ? chosen.rank - 1 : index);
            if (!info && !chosen.isExtra) return Fallback(index);
            const LevelData* data = info ? LevelOf(*info, index) : Nearest(config.extraLoopLevels, chosen.rank - 1);
            if (isInLoop) LogLoadedLevel(data ? data->name : info ? info->levelName : "null");
            if (data) return info ? WithChangesFromAfar(data, *info) : data;
            LogWarning("<color=red>Current level couldn't find in current level config</color>");
        } catch (const std::exception& error) {
            LogError("Try catch error: {0}", error.what());
        }
        return Fallback(index);
    }

    // Of the main list; none and logged when it names no level.
    const LevelInfo* FindRow(int rankIndex) const {
        const LevelInfo* info = GameManager::GetRemoteLevelInfoByRank(list, rankIndex);
        if (info && !info->levelName.empty()) return info;
        if (isInLoop)
            LogWarning("[LoopFix] Loop layout resolve failed for rank {0}; trying local JSON fallback / emergency math",
                chosen.rank);
        else
            LogInfo(
                "<color=yellow>getinfo is either null: {0} or level name is empty</color>", info ? "False" : "True");
        return nullptr;
    }

    // The one that the row names, else the one at this place of the catalogue.
    const LevelData* LevelOf(const LevelInfo& info, int index) const {
        LogInfo("<color=yellow>Get Info Level: {0} id: {1}</color>", info.levelName, info.levelIndex);
        const LevelData* named = GameManager::GetLevelDataByName(&config, info.levelName);
        if (!named && index < int(config.levels.size())) return config.levels[size_t(index)];
        return named;
    }

    void LogLoadedLevel(const std::string& name) const {
        LogInfo("[LoopFix] Current Level: {0} | Sampled String: {1} | Final Target Level Loaded: {2}", level,
            chosen.source, name);
    }

    // The list may bring a level's whole text; it is written into the one record kept for this.
    const LevelData* WithChangesFromAfar(const LevelData* data, const LevelInfo& info) const {
        LogInfo("<color=yellow> Level: {0} </color>", info.levelName);
        LevelData* record = hub.GetOrCreateDefaultLevelDataAsset();
        if (info.data.empty() || info.data == "{}" || !record) return data;
        LevelBounds::Read(info.data, *record);
        record->name = info.levelName;
        LogInfo("<color=yellow> Level: {0} taken from json</color>", info.levelName);
        return record;
    }

    const LevelData* Fallback(int index) {
        return isInLoop ? TrySelectLoopFallbackLevelData() : Nearest(config.levels, index);
    }

    const LevelData* TrySelectLoopFallbackLevelData() {
        if (TrySampleLocalFallbackLoopLevel(level, count, chosen)) {
            chosen.source = "local-json-fallback-select:" + chosen.source;
            LogLoopFix();
            if (const LevelData* data =
                    chosen.isExtra ? Nearest(config.extraLoopLevels, chosen.rank - 1) : MainLevel(chosen.rank))
                return data;
        }
        ChooseByArithmetic("math-fallback-emergency-select");
        LogLoopFix();
        const LevelData* data = MainLevel(chosen.rank);
        return data ? data : Nearest(config.levels, chosen.rank - 1);
    }

    const LevelData* MainLevel(int rank) const {
        const LevelInfo* info = GameManager::GetRemoteLevelInfoByRank(list, rank - 1);
        return info ? GameManager::GetLevelDataByName(&config, info->levelName) : nullptr;
    }

    const GameManager& game;
    const InitializeManager& hub;
    const LevelConfig& config;
    const RemoteLevelsList& list;
    const int level, count;                     // the player's level; levels of the main list
    const bool isInMain;
};
}

// A forced or built-in level has none to stand in for it: it is played without what is out of bounds.
static const LevelData* WithinBounds(const LevelData* level) {
    if (!level) return nullptr;
    static PerRun<LevelData> trimmed;
    trimmed = *level;
    const std::string faults = LevelBounds::LeaveOutFaults(*trimmed);
    if (faults.empty()) return level;
    LogWarning("[GameManager] Level {0} is played without what is out of bounds: {1}", level->name, faults);
    return &*trimmed;
}

const LevelData* GameManager::PlayLevelData(int& rank, bool& isInLoop) {
    rank = _isQaReplayActive ? QaReplayResolvedLayoutRank() : level;
    isInLoop = QaReplayIsLoop();
    if (_isQaReplayActive) return WithinBounds(QaReplayData());
    const InitializeManager* hub = InitializeManager::instance.Get();
    if (hub && hub->debugLevelData) return WithinBounds(hub->debugLevelData);
    const LevelConfig* config = hub ? hub->LoadedConfig() : nullptr;
    if (!config || config->levels.empty()) {
        LogError("[GameManager] The level config holds no levels.");
        return nullptr;
    }
    LogInfo("<color=yellow>***</color>");
    LevelChoice choice(*this, *hub, *config);
    const LevelData* data = choice.Choose();
    rank = choice.chosen.rank;
    isInLoop = choice.isInLoop;
    return WithinBounds(data);
}
