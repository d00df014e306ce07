/*
 * Keeps one game manager alive across scenes, holds the player's level and coins in step with
 * DataManager, and moves the player between scenes. A way out of a level is first put in wayOn;
 * CloseCover then fades the cover shut and TakeWayOn runs the stored function once. The result of
 * a rewarded ad is likewise noted first and handled in OnFrame. During a QA replay SaveGameData
 * writes nothing, and OpenScene and RestartScene hand over to the replay's own exit and restart.
 */
#include "game/flow/GameManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/shop_ui/ShopPanelInGame.h"
#include "app/startup/ConstString.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/base/AddCount.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "engine/tween/Tween.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/UiMoves.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/end_of_level/EGPController.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/coins/CoinPanelPolishBinder.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/LevelManager.h"
#include "liveops/foundation/missions/QuestManager.h"
#include "liveops/tournament/ui/GlimraRushCanvasController.h"
#include <algorithm>
#include <utility>

TYPE_TABLE(GameManager, Component, FIELD(autoLevel), FIELD(debugDisableRemoteLoop));

PerRun<Ref<GameManager>> GameManager::instance;

void GameManager::OnWake() {
    // A second manager leaves before it registers anything, so the first keeps both the instance
    // and the scene listener.
    if (instance) return Destroy();
    instance = this;
    object->KeepAcrossScenes();
    Scenes::activeSceneChanged->Add(this, &GameManager::OnActiveSceneChanged);
    EnsureFallbackLoopLevelsCached();
    // Without DataManager, level stays at -1 and money at 0.
    if (!DataManager::instance) return;
    level = DataManager::instance->level;
    money = DataManager::instance->money;
}

void GameManager::OnStart() {
    if (boosterManager) boosterManager->LoadBoosterData();
}

void GameManager::OnActiveSceneChanged(Scene* scene) {
    lastSceneName = currentSceneName;
    currentSceneName = scene->Name();
    // A way on that was not taken before the scene changed must not fire in the new one.
    wayOn = nullptr;
    if (_isQaReplayActive) TidyQaReplayAfterLoad();
}

int GameManager::PlayerLevel() { return instance ? instance->level : 0; }

// ---- coins

void GameManager::AddMoney(int amount, bool callEvent) {
    money = AddCount(money, amount);
    CoinPanelPolishBinder::MoveFlyCoinHudRange(amount);
    if (DataManager::instance) DataManager::instance->SetMoney(money);
    const InitializeManager* hub = InitializeManager::instance.Get();
    // Reported only after spending, and only when the coins left can buy nothing.
    if (amount < 0 && hub && !hub->baseEconomy.CanBuyAnything(money) && PuzzleAnalytics::Instance)
        PuzzleAnalytics::Instance->OOLCCustomEvent(OOLCTypes::OOC);
    if (callEvent) BusSystem::CallCoinAdded();
}

bool GameManager::HasMoney(int amount) {
    // The sign of amount does not matter, so a price may come as a negative change. It is widened
    // first because the absolute value of the lowest int does not fit an int.
    if (money >= std::abs(int64_t(amount))) return true;
    if (PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->OOLCCustomEvent(OOLCTypes::OOC);
    return false;
}

void GameManager::LevelUp() {
    DataManager* data = DataManager::instance;
    if (!data) return LogError("[GameManager] LevelUp failed: DataManager.instance is null.");
    level++;
    const LevelManager* played = LevelManager::instance.Get();
    // nonLoopLevel moves on only when the level just played is the one it points to; loop levels
    // never advance it.
    if (played && !played->isLoopLevel && data->nonLoopLevel == LevelManager::calculatedLevel())
        data->SaveLevelProgression(level, data->nonLoopLevel + 1);
    else data->SaveLevelProgression(level);
    // It may have had nothing to teach: not every player has the booster that it shows.
    const int lastLesson = DataManager::GetSafeLastFeatureLevel();
    if (played && LevelManager::calculatedLevel() == lastLesson) TutorialManager::SetShown(lastLesson);
}

// ---- from scene to scene

void GameManager::SaveGameData() {
    if (_isQaReplayActive || !DataManager::instance) return;
    SavesTogether saves;
    DataManager::instance->SetMoney(money);
    DataManager::instance->SaveLevelProgression(level);
    if (boosterManager && boosterManager->IsInventoryReady()) boosterManager->SaveBoosterData();
}

void GameManager::OpenScene(const std::string& sceneName) {
    // Whatever scene was asked for, a replay ends in the main menu.
    if (_isQaReplayActive) {
        ExitQaReplay();
        return;
    }
    SaveGameData();
    Scenes::Load(sceneName);
}

void GameManager::OpenScene(int buildIndex) {
    static constexpr const char* scenes[] = {
        ConstString::INITIALIZER_SCENE, ConstString::MAINMENU_SCENE, ConstString::GAME_SCENE};
    // The cast turns a negative index into a huge one, so it also ends in the error.
    if (size_t(buildIndex) < std::size(scenes)) OpenScene(scenes[buildIndex]);
    else LogError("[GameManager] There is no scene {0}", buildIndex);
}

bool GameManager::ShouldGoToMainMenuAfterWin(bool toMain) {
    if (!toMain || !instance) return false;
    // A due tutorial sends the player to the menu at any level; otherwise the level must reach the
    // quest manager's threshold, or 16 without one.
    if (GlimraRush::GlimraRushMainMenuTutorialGate::IsTutorialDue()) return true;
    return instance->level >= (QuestManager::instance ? QuestManager::instance->ReturnToMainMenu() : 16);
}

static void OpenMenu() {
    if (InitializeManager::instance) InitializeManager::instance->CallFaderMainMenu();
    Scenes::Load("MainMenu");
}
static void OpenSameScene() { Scenes::Load(std::string(Scenes::ActiveName())); }

void GameManager::RestartScene(bool toMain) {
    if (_isQaReplayActive) {
        RestartQaReplay();
        return;
    }
    SaveGameData();
    const bool hasLife = !LifeSystem::Instance || LifeSystem::Instance->HasLives();  // the menu offers some
    // Must be set before CloseCover, which takes the way on immediately when there is no cover to
    // close.
    wayOn = ShouldGoToMainMenuAfterWin(toMain) || !hasLife ? &OpenMenu : &OpenSameScene;
    CloseCover();
}

void GameManager::LeaveForMenu() {
    if (!instance) return OpenMenu();
    instance->wayOn = &OpenMenu;
    instance->CloseCover(0.2f);
}

// It may still be opening, or have been closing for a while. Whoever closes it once more never takes the way on away,
// and a cover that leads nowhere opens again.
void GameManager::CloseCover(float seconds) {
    LevelManager* level = LevelManager::instance;
    // Without a level or its cover there is no fade to wait for, so the way on is taken now.
    if (!level || !level->fader || _isQaReplayActive) return TakeWayOn();
    const Ref<CanvasGroup> fader = level->fader;
    // An earlier fade would otherwise go on changing the same alpha.
    Tweens::Kill(fader);
    fader->object->SetActive(true);
    fader->blocksTouches = true;
    // The time shrinks with what is left to cover: at alpha 0.6, a 0.5 second close takes 0.2
    // seconds. Unscaled time lets it finish while the game is paused.
    UiMoves::Fade(fader, 1, seconds * (1 - fader->alpha)).SetUnscaled().OnComplete([this] { TakeWayOn(); });
    level->LiftCoverAnyway();
}

void GameManager::TakeWayOn() {
    // Emptied before the call, so a second fade that completes finds nothing to run.
    if (const auto go = std::exchange(wayOn, nullptr)) go();
}

// ---- a rewarded ad has closed

void GameManager::OnRewardedAdClosed(bool rewardGranted) {
    pendingRewardedAdCloseSuccess = rewardGranted;
    pendingRewardedAdClose = true;
}

void GameManager::OnFrame() {
    // The flag is cleared before the work, so each noted close is handled once; two closes noted
    // before the same frame count as one, with the later result.
    if (std::exchange(pendingRewardedAdClose, false)) FinishRewardedAd();
}

void GameManager::FinishRewardedAd() {
    if (instance != this) return;
    // Restarts a stopped clock but leaves any other speed alone.
    if (Time::Scale() <= 0) Time::SetScale(1);
    if (EGPController::Instance) EGPController::Instance->SyncEgpInputRootRaycasts();
    if (const UIManager* ui = UIManager::instance; ui && ui->shopPanelInGame)
        ui->shopPanelInGame->IAPBlocker->SetActive(false);
    // Boosters are read again only if the ad granted its reward.
    if (pendingRewardedAdCloseSuccess && boosterManager) boosterManager->LoadBoosterData();
}

void GameManager::OnDestroy() {
    // A duplicate that destroyed itself in OnWake must not clear the real instance.
    if (instance != this) return;
    Scenes::activeSceneChanged->Remove(this, &GameManager::OnActiveSceneChanged);
    instance = nullptr;
}
