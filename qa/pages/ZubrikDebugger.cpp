/*
 * Builds the testers' main page, with rows that depend on which managers exist when it is built.
 * Gifts, wins and losses are handed to the game's services, and gifts of coins and boosters are
 * also reported to analytics. A typed level takes one of two paths: the same or a higher one is
 * set at once, a lower one needs a checked reset from the main menu. Outcomes of level and replay
 * actions end in Tell, which stores the text shown beside the replay status. A hook at startup
 * turns the debugger switch on again while the clock is still moved.
 */
#include "app/menu/MainMenu.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/reminders/NotificationManager.h"
#include "app/startup/ConstString.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Run.h"
#include "engine/scene/Scenes.h"
#include "game/conveyor/Conveyor.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/FailType.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelConfig.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/core_streak/CoreStreakMainMenu.h"
#include "qa/pages/GamePage.h"
#include <algorithm>
#include <cmath>

namespace {
// One past the end is the highest value allowed and stands for a finished list. With 20 main
// levels, 25 becomes 21 and 7 stays 7.
int WithinMainList(int level) { return std::min(level, MainLevelCount() + 1); }

// A negative amount takes coins away and is reported with its sign. Nothing is reported when there
// is no manager to change the money.
void AddCoins(int amount) {
    if (!GameManager::instance) return;
    GameManager::instance->AddMoney(amount, true);
    ReportItem(ItemIAP::Coins, amount, 1, Placement::debugger_coins);
}

// To the first three of the bar, as far as it has so many.
void AddBoosters(int amount) {
    const InitializeManager* hub = InitializeManager::instance;
    if (!BoosterManager::instance || !hub || !hub->remoteBoosterConfig) return;
    const std::vector<BoosterTypes> bar = hub->remoteBoosterConfig->Boosters();
    // A bar of two boosters gets two gifts, and an empty one none.
    for (int place = 0; place < std::min(int(bar.size()), 3); place++) {
        BoosterManager::instance->AddBooster(bar[size_t(place)], amount);
        // The report's item and placement are found by counting on from the first booster, so the
        // enumerators for the three places must follow one another in both enums.
        ReportItem(
            ItemIAP(int(ItemIAP::booster_1) + place), amount, 0, Placement(int(Placement::debugger_booster_1) + place));
    }
}

// Null outside the level scene, and also when that scene has no manager yet, so callers have to
// test the result.
LevelManager* RunningLevel() {
    if (Scenes::ActiveName() == "SampleScene") return LevelManager::instance;
    LogInfo("You have to be In SampleScene");
    return nullptr;
}

void WinLevel() {
    LevelManager* level = RunningLevel();
    if (!level || !level->selectedLevel) return;
    // Set before Success, so that anything reported about the win finds no objectives left and the
    // bucket count as its moves. Missing analytics do not stop the win.
    if (PuzzleAnalytics* analytics = PuzzleAnalytics::Instance) {
        analytics->SetObjectivesLeft(0);
        analytics->SetMoves(int(level->selectedLevel->buckets.size()), 0);
    }
    level->Success();
}

void LoseLevel() {
    if (LevelManager* level = RunningLevel()) level->FailWithoutSecondCheck(FailType::NoSpace);
}

// Due 30 seconds after the press. Each press uses the same id.
void SendTestNotification() {
    if (NotificationManager::instance)
        NotificationManager::instance->ReScheduleNotification(
            42642942, "Debugger notification", "Test description", DateTime::Now().AddSeconds(30));
}

// The first page: level, replay, coins, lives, boosters and the level in hand. Each change goes through its service.
class ZubrikDebugger final : public GamePage {
public:
    ZubrikDebugger() : GamePage("Zubrik", 0, "zubrik") {}

private:
    // A manager present now may be gone when a row is tapped, so many of the callbacks test for it
    // again.
    void Build() override {
        if (GameManager::instance) BuildLevelRows();
        if (DataManager::instance)
            NumberInput("NonLoop Level", std::to_string(DataManager::instance->nonLoopLevel), [](int level) {
                if (DataManager::instance && InitializeManager::instance)
                    DataManager::instance->SetNonLoopLevel(WithinMainList(level));
            });
        BuildGifts();
        // Outside a level there is nothing to win, lose or speed up, so these rows are left out.
        if (LevelBase::instance) BuildRunningLevel();
        screen->Button("Test Notification", &SendTestNotification);
        if (DataManager::instance && InitializeManager::instance) BuildNonLoopRow();
        if (InitializeManager::instance) BuildSources(*InitializeManager::instance.Get());
    }

    void BuildLevelRows() {
        screen->ButtonWithInput("Level",
            std::to_string(GameManager::instance->level) + " (reset progression from Main Menu)",
            [this](const std::string& typed) { OnLevelEntered(typed); });
        screen->ButtonWithInput("Replay Level", "Completed progression rank",
            [this](const std::string& typed) { OnQaReplayLevelEntered(typed); });
        // Joins the replay's status and the last feedback, as in "Inactive | reason"; without
        // feedback the bar is left out too.
        screen->Label("QA Replay: ", [this]() -> std::string {
            if (!GameManager::instance) return "Unavailable";
            return GameManager::instance->QaReplayStatus() + (qaReplayFeedback.empty() ? "" : " | " + qaReplayFeedback);
        });
        screen->Button("Replay Again", [this] {
            // Empty feedback on success clears an earlier refusal from the row.
            if (GameManager::instance->RestartQaReplay()) Tell("");
            else Refuse("Replay Again is unavailable while the level is loading or inactive.");
        });
        screen->Button("Exit Replay", [this] {
            GameManager::instance->ExitQaReplay();
            Tell("");
        });
    }

    void BuildGifts() {
        NumberInput("Add Coin", "Enter Coin number...", &AddCoins);
        NumberInput("Add Life", "Enter Life number...", [](int lives) {
            if (LifeSystem::Instance) LifeSystem::Instance->AddLives(lives);
        });
        NumberInput("Add Booster", "Enter Booster number...", &AddBoosters);
        NumberInput("Add Endless Minutes", "Enter Minute number...", [](int minutes) {
            if (LifeSystem::Instance) LifeSystem::Instance->AddEndlessMinute(minutes);
        });
    }

    void BuildRunningLevel() {
        screen->Button("<color=green>Level Win</color>", &WinLevel);
        screen->Button("<color=red>Level Lose</color>", &LoseLevel);
        screen->ButtonWithInput("<color=#00BFFF>Conveyor Speed</color>", NumberText(LevelBase::instance->followerSpeed),
            [](const std::string& typed) {
                float speed = 0;
                // A parsed infinity or NaN is turned away as well, since no conveyor could move by
                // it.
                if (!TryParseNumber(typed, speed) || !std::isfinite(speed)) return;
                if (!LevelBase::instance || !LevelBase::instance->conveyor) return;
                LogInfo("Conveyor Speed Changed to {0}", typed);
                LevelBase::instance->conveyor->DebuggerSetFollowerSpeed(speed);
            });
    }

    void BuildNonLoopRow() {
        // Decided when the page is built: with 20 main levels, 21 counts as completed. After a
        // change across that limit the page has to be shown again to swap the row.
        if (DataManager::instance->nonLoopLevel > MainLevelCount()) screen->Label("Current non-loop level: COMPLETED");
        else
            screen->Label(
                "Current non-loop level: ", [] { return std::to_string(DataManager::instance->nonLoopLevel); });
    }

    void BuildSources(const InitializeManager& hub) {
        // In spite of its name, 1 in this preference means the remote list.
        screen->Toggle(
            "Remote Levels", Preferences::GetInt(ConstString::DEBUG_LOAD_LEVEL_LOCAL) == 1, [this](bool isRemote) {
                Preferences::SetInt(ConstString::DEBUG_LOAD_LEVEL_LOCAL, isRemote);
                // The label is created further down, which is fine because a tap can only come
                // after the build. The levels already loaded stay in use, hence the text.
                levelWidget->SetLabel("Restart game to load levels again");
            });
        // A view into the config's own name, copied into a string for the label below.
        // "LevelConfig_Main" is shown as "Main"; a name without the prefix is shown whole.
        std::string_view catalogue = hub.LoadedConfig() ? std::string_view(hub.LoadedConfig()->name) : "";
        if (constexpr std::string_view prefix = "LevelConfig_"; catalogue.starts_with(prefix))
            catalogue.remove_prefix(prefix.size());
        levelWidget =
            screen->Label((hub.IsLevelsLocal() ? "Loaded (local) levels from " : "Loaded (remote) levels from ") +
                          std::string(catalogue));
        screen->Toggle("Use New Art", hub.remoteGameArt.useNewArt, [](bool isNew) {
            // The preference keeps the choice, and the next line changes the art setting of the
            // running game.
            Preferences::SetInt(ConstString::DEBUG_USE_NEW_ART, isNew);
            InitializeManager::instance->remoteGameArt.useNewArt = isNew;
        });
        // Until the game ends, unless the clock stays moved; one that is on at the start also chooses levels and art.
        screen->Toggle("Debugger Active", hub.isDebuggerActive, [](bool isActive) {
            InitializeManager::instance->isDebuggerActive = isActive;
            // Without it a part of the events would stay on a clock that testers have moved.
            if (!isActive && OfferPopupTime::DebugOffsetSecondsTotal()) OfferPopupTime::DebugResetTimeOffset();
        });
    }

    // With a stored level of 12, typing 25 sets the level at once, while 7 goes to LowerLevel.
    // Text that is no whole number, or one below 1, is refused before anything changes.
    void OnLevelEntered(const std::string& typed) {
        DataManager* data = DataManager::instance;
        if (!GameManager::instance || !data) return;
        int level = 0;
        if (!TryParseInt(typed, level) || level < 1) return Refuse("Enter a valid level number (1 or higher).");
        if (level < data->level) return LowerLevel(level);
        // The game manager and the stored data each hold the level, so both must be set to the
        // same number.
        GameManager::instance->level = level;
        data->SetLevel(level);
        if (InitializeManager::instance) data->SetNonLoopLevel(WithinMainList(level));
        // Only the main menu has this widget, so elsewhere the step is skipped.
        if (const MainMenu* menu = MainMenu::instance; menu && menu->coreStreak) menu->coreStreak->Refresh();
    }

    // All checks come before the reset, so a refusal leaves the progression as it was.
    void LowerLevel(int level) {
        if (Scenes::ActiveName() != "MainMenu")
            return Refuse("Lower-level progression reset is available from Main Menu only.");
        // A count of zero ends the test before the config is asked for.
        if (MainLevelCount() == 0 || !InitializeManager::instance->LoadedConfig())
            return Refuse("Level configuration is not ready; progression was not changed.");
        if (std::string error; !DataManager::instance->SetProgressionToLevelForQa(level, WithinMainList(level), error))
            return Refuse(error);
        // A replay is ended and the feedback stored before the menu loads again to show the new
        // level. The text belongs to the page, so it is still there afterwards.
        GameManager::instance->ExitQaReplay();
        Tell(Format("Progression reset to level {0}. Main Menu is refreshing.", level));
        Scenes::Load("MainMenu");
    }

    void OnQaReplayLevelEntered(const std::string& typed) {
        if (!GameManager::instance) return;
        int rank = 0;
        if (!TryParseInt(typed, rank)) return Tell("Enter a numeric completed progression rank.");
        std::string error;
        // The scene is loaded only once the replay has been accepted. Tell runs in both cases, so
        // feedback from an earlier attempt does not linger.
        if (GameManager::instance->TryStartQaReplay(rank, error)) Scenes::Load("SampleScene");
        else LogWarning("QA replay was not started: {0}", error);
        Tell(error);
    }

    // Stored before the refresh, as the status row reads it during that call.
    void Tell(const std::string& feedback) {
        qaReplayFeedback = feedback;
        screen->RefreshWidgets();
    }
    void Refuse(const std::string& reason) {
        // Passed as an argument and not as the format, so braces in a reason are printed as they
        // are.
        LogWarning("{0}", reason);
        Tell(reason);
    }

    Ref<DebugTextPair> levelWidget;
    std::string qaReplayFeedback;  // of the last level or replay action; outlives a rebuild
};
DebuggerPage<ZubrikDebugger> page;

// A moved clock outlives the game; without the switch only a part of the events would go by it.
StartupHook keepSwitch(StartupPhase::AfterFirstScene, 10, "testers' switch", [] {
    // Only ever turns the switch on; with no offset it stays as startup set it.
    if (InitializeManager::instance && OfferPopupTime::DebugOffsetSecondsTotal())
        InitializeManager::instance->isDebuggerActive = true;
});
}
