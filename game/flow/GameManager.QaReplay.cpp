// A tester plays a finished level again, from a private copy; nothing of it is stored. Unlike the game's own choice
// of a level, a replay takes no stand-in for what is missing: it says what that is.
#include "game/flow/GameManager.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/base/AddCount.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Scenes.h"
#include "game/flow/DataManager.h"
#include "game/level/LevelConfig.h"
#include "game/level/LevelData.h"

// What one resolve yields: the level by value, so that playing it cannot alter the shared config,
// plus the facts that QaReplayStatus reports. A restart makes a new one instead of changing this
// one.
struct GameManager::QaReplayTarget {
    LevelData data;
    int resolvedLayoutRank = 0;                 // in the main list, or among the extra levels
    bool isLoop = false;
    std::string configSource;                   // how it was found
};

namespace {
// The outcome text doubles as state. CompleteQaReplay takes a result only while it equals this,
// and IsQaReplayFinished compares with it too, so a start or restart must set it.
constexpr const char* inProgress = "In Progress";

// Carries a text for the tester up to TryResolveQaReplayTarget, which turns it into an error
// string. Exceptions of other kinds pass through there.
EXCEPTION_TYPE(ReplayRefusal, Exception)

bool IsLiveRemoteLoopConfigActive(const GameManager& game) {
    // A live table may still hold an entry that TrySampleQaLoopTable rejects, so true here does
    // not promise a layout.
    const InitializeManager* hub = InitializeManager::instance;
    return !game.debugDisableRemoteLoop && hub && hub->remoteRandomLevel.enableRandomLevels &&
           !hub->randomLevel.levels.empty();
}

// Finds the layout of one rank; throws ReplayRefusal with a text for the tester.
class ReplayChoice {
public:
    // Dereferences the loaded config at once, so the caller must have checked that there is one.
    ReplayChoice(const GameManager& game, const InitializeManager& hub, int rank)
        : layoutRank(rank),
          game(game),
          hub(hub),
          config(*hub.LoadedConfig()),
          rank(rank),
          count(int(hub.remoteLevelsList.levels.size())) {}

    bool IsLoop() const { return rank > count; }
    LevelData Choose() { return IsLoop() ? LoopLevel() : MainLevel(); }

    // Starts as the rank asked for; a loop level replaces it with the rank that was picked.
    int layoutRank;
    std::string source;

private:
    LevelData MainLevel() {
        int place = -1;
        BoosterTypes type{};
        const RemoteBoosterConfig* boosters = hub.remoteBoosterConfig.get();
        // A booster lesson goes before the listed level of the same rank. If any test fails, or
        // the config has no lesson for that booster, the listed level is used.
        if (game.autoLevel && boosters && boosters->IsTutorialLevel(rank, place) &&
            boosters->TryGetBoosterAt(place, type))
            if (const LevelData* lesson = config.GetBoosterLevel(type)) {
                source = "booster tutorial / " + config.name;
                return *lesson;
            }
        source = "authored remote / " + config.name;
        return Listed("Remote authored level rank {0} is missing or invalid.",
            "Loaded LevelConfig is missing authored level '{0}'.");
    }

    LevelData LoopLevel() {
        const RandomLevel* builtIn = LoadAsset<RandomLevel>("LoopLevels");
        // The first source that gives a usable entry wins. A failed sample leaves layoutRank and
        // isExtra untouched, so the next source starts clean.
        if (IsLiveRemoteLoopConfigActive(game) && TrySampleQaLoopTable(hub.randomLevel))
            source = "remote loop table " + hub.randomLevel.configname;
        else if (builtIn && TrySampleQaLoopTable(*builtIn)) source = "embedded local fallback " + builtIn->configname;
        else {
            layoutRank = GameManager::ComputeDeterministicLoopMainlineLevel(rank, count);
            source = "deterministic math fallback";
        }
        source += " / LevelConfig " + config.name;
        // Undoes the one added while sampling: entry "a3" gave layoutRank 4 and reads extra level
        // 3.
        if (isExtra) return Extra(layoutRank - 1);
        return Listed(
            "Resolved authored loop rank {0} is missing remotely.", "Active LevelConfig is missing loop layout '{0}'.");
    }

    // A table of one level counts here, though the game passes over it.
    bool TrySampleQaLoopTable(const RandomLevel& table) {
        // Also keeps the modulo below from dividing by zero.
        if (table.levels.empty()) return false;
        // The table repeats after its end. With 100 main levels and 40 entries, rank 101 takes
        // entry 0, rank 140 entry 39 and rank 141 entry 0 again. Callers must pass ranks above
        // count, or the subtraction goes negative.
        const std::string_view entry = table.levels[size_t(rank - count - 1) % table.levels.size()];
        int number = 0;
        // The bool from starts_with serves as an offset of 0 or 1 and so drops a leading "a".
        // Plain numbers are ranks from 1, while "a0" is valid because extra levels count from 0.
        if (!TryParseInt(entry.substr(entry.starts_with('a')), number) || (number < 1 && !entry.starts_with('a')))
            return false;
        isExtra = entry.starts_with('a');
        layoutRank = isExtra ? AddCount(number, 1) : number;
        return true;
    }

    LevelData Extra(int index) const {
        // As size_t a negative index becomes huge, so one comparison rejects both ends.
        if (size_t(index) >= config.extraLoopLevels.size())
            throw ReplayRefusal(
                Format("Loop table selected extra layout a{0}, but the active LevelConfig has no matching extra level.",
                    index));
        if (!config.extraLoopLevels[size_t(index)])
            throw ReplayRefusal(Format("Active LevelConfig extra layout a{0} is missing.", index));
        return *config.extraLoopLevels[size_t(index)];
    }

    // Goes from rank to list entry to name to the config's level. The first text is filled with
    // the rank, the second with the name.
    LevelData Listed(const char* notListed, const char* notInCatalogue) const {
        const LevelInfo* info = GameManager::GetRemoteLevelInfoByRank(hub.remoteLevelsList, layoutRank - 1);
        if (!info || info->levelName.empty()) throw ReplayRefusal(Format(notListed, layoutRank));
        const LevelData* builtIn = GameManager::GetLevelDataByName(&config, info->levelName);
        if (!builtIn) throw ReplayRefusal(Format(notInCatalogue, info->levelName));
        // Blank text or "{}" means that the list only names the level, so the config's own copy is
        // played. Even an entry with text needs its name in the config, since that was checked
        // before.
        return IsBlank(info->data) || Trim(info->data) == "{}" ? *builtIn : FromText(*info);
    }

    LevelData FromText(const LevelInfo& info) const {
        if (!hub.defaultLevelDataGamePlay)
            throw ReplayRefusal("Remote level data requires the configured default gameplay LevelData asset.");
        LevelData level;
        try {
            FromJsonOverwrite(info.data, level);
        } catch (const std::exception& error) {
            // Rethrown as a refusal, because the caller catches nothing else.
            throw ReplayRefusal(std::string("Remote level data could not be loaded: ") + error.what());
        }
        // Set after parsing, so the list's name wins over one in the text.
        level.name = info.levelName;
        return level;
    }

    const GameManager& game;
    const InitializeManager& hub;
    const LevelConfig& config;
    const int rank, count;                      // asked for; levels of the main list
    bool isExtra = false;
};
}

// On refusal returns null and fills error; on success error is left as it was, so callers should
// pass it in empty. Changes nothing in the game manager.
std::shared_ptr<GameManager::QaReplayTarget> GameManager::TryResolveQaReplayTarget(int rank, std::string& error) const
    try {
    const InitializeManager* hub = InitializeManager::instance;
    if (!DataManager::instance || !hub || hub->remoteLevelsList.levels.empty() || !hub->LoadedConfig() ||
        hub->LoadedConfig()->levels.empty())
        throw ReplayRefusal("Level configuration is not ready for QA replay.");
    // The stored level is the next to play and so not yet completed: at level 5, ranks 1 to 4
    // pass, and at level 1 none does.
    if (rank < 1 || rank >= DataManager::instance->level)
        throw ReplayRefusal(Format("Enter a completed progression rank (1 to {0}).", DataManager::instance->level - 1));
    ReplayChoice choice(*this, *hub, rank);
    LevelData data = choice.Choose();
    // Must come after Choose, which settles layoutRank and source.
    return std::make_shared<QaReplayTarget>(std::move(data), choice.layoutRank, choice.IsLoop(), choice.source);
} catch (const ReplayRefusal& refusal) {
    error = refusal.Message();
    return nullptr;
}

bool GameManager::TryStartQaReplay(int rank, std::string& error) {
    error = _isQaReplayActive                    ? "A QA replay is already active."
            : Scenes::ActiveName() != "MainMenu" ? "QA replay can only start from MainMenu."
                                                 : "";
    if (error.empty()) _qaReplay = TryResolveQaReplayTarget(rank, error);
    if (!error.empty()) return false;
    // Only marks the replay as running; no scene is loaded here. OpenScene cannot be used to enter
    // the level from now on, since during a replay it calls ExitQaReplay.
    _isQaReplayActive = true;
    _qaReplayLevel = rank;
    _qaReplayOutcome = inProgress;
    return true;
}

bool GameManager::RestartQaReplay() {
    // A retired target means that the last restart is still loading. A second one now would drop
    // the data that the old scene reads.
    if (!_isQaReplayActive || _qaReplayRetired || Scenes::ActiveName() != "SampleScene") return false;
    std::string error;
    // Resolved before anything changes, so a refusal leaves the running replay as it is.
    const auto fresh = TryResolveQaReplayTarget(_qaReplayLevel, error);
    if (!fresh) {
        LogWarning("QA replay could not be resolved again: {0}", error);
        return false;
    }
    _qaReplayRetired = std::exchange(_qaReplay, fresh);
    _qaReplayOutcome = inProgress;
    Scenes::Load("SampleScene");
    return true;
}

bool GameManager::ExitQaReplay() {
    if (!_isQaReplayActive) return false;
    // In the menu no scene change will follow, so the state is cleared at once; elsewhere
    // TidyQaReplayAfterLoad does it after the load.
    if (Scenes::ActiveName() == "MainMenu") ClearQaReplay();
    else Scenes::Load("MainMenu");
    return true;
}

// A frame after the change: the new scene's start must still know that a replay was played.
Routine GameManager::TidyQaReplayAfterLoad() {
    co_await NextFrame();
    // From here on RestartQaReplay is possible again.
    _qaReplayRetired = nullptr;
    if (Scenes::ActiveName() == "MainMenu") ClearQaReplay();
}

// Frees the targets, so pointers from QaReplayData must not be used afterwards.
void GameManager::ClearQaReplay() {
    _isQaReplayActive = false;
    _qaReplayLevel = 0;
    _qaReplay = _qaReplayRetired = nullptr;
    _qaReplayOutcome = "None";
}

void GameManager::CompleteQaReplay(bool won) {
    // The first result stands: a loss reported after "Won" is ignored, and so is any result
    // outside a replay, where the outcome is "None".
    if (_qaReplayOutcome == inProgress) _qaReplayOutcome = won ? "Won" : "Lost";
}

// Needs the active flag as well, since "None" also differs from the running state.
bool GameManager::IsQaReplayFinished() const { return _isQaReplayActive && _qaReplayOutcome != inProgress; }
int GameManager::QaReplayResolvedLayoutRank() const { return _qaReplay ? _qaReplay->resolvedLayoutRank : 0; }
bool GameManager::QaReplayIsLoop() const { return _qaReplay && _qaReplay->isLoop; }
// Has no null check: call it only while a replay is active.
const LevelData* GameManager::QaReplayData() const { return &_qaReplay->data; }

std::string GameManager::QaReplayStatus() const {
    if (!_isQaReplayActive) return "Inactive";
    // An active replay always has a target, because the flag is set only after a successful
    // resolve and both are cleared together.
    return Format("Active — requested {0}, layout {1}{2}, {3} ({4})", _qaReplayLevel, QaReplayResolvedLayoutRank(),
        QaReplayIsLoop() ? " (loop)" : "", _qaReplay->configSource, _qaReplayOutcome);
}

std::string GameManager::GetActiveConfigName() const {
    // A live table without a name falls through to the built-in table's name.
    if (IsLiveRemoteLoopConfigActive(*this) && !InitializeManager::instance->randomLevel.configname.empty())
        return InitializeManager::instance->randomLevel.configname;
    const RandomLevel* builtIn = LoadAsset<RandomLevel>("LoopLevels");
    return builtIn && !builtIn->configname.empty() ? builtIn->configname : "unknown";
}
