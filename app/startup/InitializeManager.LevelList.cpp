// Which levels are played: the remote list, or one of the built-in catalogues.
#include "app/startup/InitializeManager.h"
#include "app/startup/ConstString.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "game/flow/GameManager.h"
#include "game/level/LevelBounds.h"
#include "game/level/LevelConfig.h"
#include "game/level/LevelData.h"
#include "sdk/Dravik.h"
#include <algorithm>

// Returns a place in levelConfigs, or -1 when no name matches. Upper and lower case are the same,
// and empty entries are skipped but still counted, so the place can be used as an index.
int InitializeManager::FindLevelConfig(const std::string& name) const {
    for (size_t i = 0; i < levelConfigs.size(); i++)
        if (levelConfigs[i] && ToLower(levelConfigs[i]->name) == ToLower(name)) return int(i);
    return -1;
}

const LevelConfig* InitializeManager::LoadedConfig() const {
    // A catalogue loaded locally goes before anything remote. Without one a remote name goes
    // before configID, and the place found is kept in currentConfigID, so that the names are
    // searched only until one has matched.
    if (loadedLocally && loadedLocalConfig) return loadedLocalConfig;
    if (levelConfigs.empty()) return levelConfigA;
    int place = remoteLevels.configID;
    if (!remoteLevels.configName.empty()) {
        if (currentConfigID < 0) currentConfigID = FindLevelConfig(remoteLevels.configName);
        if (currentConfigID < 0)
            LogLine(LogLevel::Error, this, "Level config \"{0}\" couldn't find!", remoteLevels.configName);
        place = currentConfigID;
    }
    // The clamp turns any number into a place that exists: of three catalogues, -1 for a name not
    // found gives the first, and 7 gives the last.
    return levelConfigs[size_t(std::clamp(place, 0, int(levelConfigs.size()) - 1))];
}

// ---- the list

void InitializeManager::FillLevelsFrom(const LevelConfig* catalogue) {
    loadedLocally = true;
    loadedLocalConfig = catalogue;
    if (catalogue) remoteLevelsList = catalogue->List();
    // Does nothing if the catalogue has filled the list; a null or empty one is replaced here by
    // another that has levels.
    EnsureRemoteLevelsListReady();
    if (catalogue)
        LogInfo("[InitializeManager] {0} levels loaded from {1}", remoteLevelsList.levels.size(), catalogue->name);
}

void InitializeManager::FillLevelLocally(int configId) {
    // A number without a catalogue is no error: levelConfigA stands in for it.
    const bool isKnown = configId >= 0 && configId < int(levelConfigs.size());
    FillLevelsFrom(isKnown ? levelConfigs[size_t(configId)] : levelConfigA);
}

bool InitializeManager::TryFillLevelsFrom(const LevelConfig* catalogue) {
    if (!catalogue) return false;
    // Fetched into a local first, so a catalogue without levels leaves the present list and its
    // source as they were.
    RemoteLevelsList list = catalogue->List();
    if (list.levels.empty()) return false;
    remoteLevelsList = std::move(list);
    loadedLocally = true;
    loadedLocalConfig = catalogue;
    return true;
}

// Only an empty list is filled. The current catalogue is tried first, with an unset -1 read as the
// first one, and then levelConfigA; if both are empty, so is the list, which GetLevelData checks
// for. A catalogue used here is also recorded as the local source, so LoadedConfig then returns
// the one the levels came from.
void InitializeManager::EnsureRemoteLevelsListReady() {
    if (!remoteLevelsList.levels.empty()) return;
    const int last = int(levelConfigs.size()) - 1;
    if (last >= 0 && TryFillLevelsFrom(levelConfigs[size_t(std::clamp(currentConfigID, 0, last))])) return;
    TryFillLevelsFrom(levelConfigA);
}

void InitializeManager::ChooseLevelSource() {
    try {
        // There, 0 means yes.
        const bool wantsLocal = isDebuggerActive && Preferences::GetInt(ConstString::DEBUG_LOAD_LEVEL_LOCAL) == 0;
        remoteLevels = Dravik::GetItemOrDefault<RemoteLevels>();
        const std::string& name = remoteLevels.configName;
        // Without a catalogue name the remote list isn't used at all, even when it holds levels.
        if (wantsLocal || name.empty()) {
            if (!name.empty() && FindLevelConfig(name) < 0)
                LogWarning("Level locally loaded but level config \"{0}\" couldn't find!", name);
            FillLevelLocallyA();
            return;
        }
        // Cleared before the list is read, as an earlier local catalogue would otherwise still win
        // in LoadedConfig. EnsureRemoteLevelsListReady may set both again, so it has to come
        // later.
        loadedLocally = false;
        loadedLocalConfig = nullptr;
        if (const int place = FindLevelConfig(name); place >= 0) currentConfigID = place;
        else LogLine(LogLevel::Error, this, "Level config \"{0}\" couldn't find!", name);
        // The list is JSON inside a text. What can't be parsed becomes an empty list, which the
        // next call fills from a catalogue.
        remoteLevelsList = FromJson<RemoteLevelsList>(remoteLevels.levels).value_or(RemoteLevelsList());
        EnsureRemoteLevelsListReady();
    } catch (const std::exception& error) {
        LogWarning("[InitializeManager] The remote level list can't be used: {0}", error.what());
        FillLevelLocallyA();
    }
}

// ---- one level, for whoever asks by number; what is played is chosen in GameManager.LevelChoice.cpp

// Levels past the list come again in a fixed random order, without the first ones and those that teach.
static int DrawLevel(int level, const std::vector<CatalogueLevel>& levels, int count) {
    // Compared with an index that counts from 0, so level 21 is the first that can be drawn.
    constexpr int firstLevels = 20;
    const auto isFit = [&](int index) {
        const CatalogueLevel& drawn = levels[size_t(index)];
        return index >= firstLevels && drawn && !drawn->hasTutorial && drawn->lesson.empty();
    };
    // The draws index the catalogue, which may be shorter than the remote list.
    count = std::min(count, int(levels.size()));
    // The level number is the seed, so the same level draws the same one each time, as long as the
    // count and the catalogue don't change.
    SeededRandom random(level);
    const auto draw = [&] {
        const int index = random.Next(0, count);
        LogInfo("[InitializeManager] Level {0} is past the list: seed {0} draws {1}", level, index);
        return index;
    };
    int index = draw();
    // Looks first whether any level fits, because drawing until one does would never end without
    // one. In that case the first draw stands, fit or not.
    bool hasFit = false;
    for (int i = 0; i < count && !hasFit; i++) hasFit = isFit(i);
    while (hasFit && !isFit(index)) index = draw();
    return index + 1;
}

const LevelData* InitializeManager::GetLevelData(int level) {
    // Goes before every other check, so a debug level is returned whatever number is asked for.
    // After it, null means that there are no levels or that automatic choice is off.
    if (debugLevelData) return debugLevelData;
    const int count = int(remoteLevelsList.levels.size());
    const GameManager* game = GameManager::instance;
    if (!levelConfigA || levelConfigA->levels.empty() || count < 1 || !game || !game->autoLevel) return nullptr;
    const auto& levels = levelConfigA->levels;

    if (level > count) {
        const int requested = level;
        level = DrawLevel(requested, levels, count);
        if (const int pool = int(randomLevel.levels.size()); remoteRandomLevel.enableRandomLevels && pool) {
            // The random list, when switched on, replaces the draw. With 100 levels and a pool of
            // 30, level 205 leaves 5 and takes place 4, level 150 leaves 50 and takes (50 - 1) %
            // 30 = 19, and level 200 leaves 0 and takes the first.
            const int rest = requested % count;
            const int place = rest ? (rest - 1) % pool : 0;
            const std::string& entry = randomLevel.levels[size_t(place)];       // one letter, then the number
            if (!entry.empty()) TryParseInt(std::string_view(entry).substr(1), level);
        }
    }

    const int index = std::clamp(level, 1, count) - 1;
    // Limited a second time because the catalogue can be shorter than the list: with 100 in the
    // list and 80 in the catalogue, level 95 has index 94 and gets the catalogue's last, 79.
    const LevelData* byPlace = levels[size_t(std::min(index, int(levels.size()) - 1))];
    const LevelInfo* row = GameManager::GetRemoteLevelInfoByRank(remoteLevelsList, index);
    const LevelData* named = row ? GameManager::GetLevelDataByName(levelConfigA, row->levelName) : nullptr;
    if (!named) return byPlace;
    // Empty text or "{}" changes nothing, so the level is played as the catalogue has it.
    if (row->data.empty() || row->data == "{}" || !defaultLevelDataGamePlay) return named;
    try {
        // Reads into one object that all calls share: the pointer returned here shows another
        // level as soon as a later call reads a text, so it shouldn't be kept.
        LevelBounds::Read(row->data, *defaultLevelDataGamePlay);
        return defaultLevelDataGamePlay.get();
    } catch (const std::exception& error) {
        LogWarning("[InitializeManager] The text of level {0} can't be read: {1}", level, error.what());
        return byPlace;
    }
}

void InitializeManager::FromToRandomLevelJson(const std::string& json) {
    randomLevel = FromJson<RandomLevel>(json).value_or(RandomLevel());
    // Sorted as text, so "a10" comes before "a2". GetLevelData picks by place in this order, not
    // in the one that was sent.
    std::sort(randomLevel.levels.begin(), randomLevel.levels.end());
}
std::string InitializeManager::ReturnJson() const { return ToJson(randomLevel); }
