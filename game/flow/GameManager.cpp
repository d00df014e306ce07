#include "game/flow/GameManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/BusSystem.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "game/flow/DataManager.h"
#include "game/level/LevelConfig.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include <algorithm>

TYPE_TABLE(GameManager, Component, FIELD(autoLevel), FIELD(debugDisableRemoteLoop));

PerRun<Ref<GameManager>> GameManager::instance;

void GameManager::OnWake() {
    if (instance) return Destroy();
    instance = this;
    object->KeepAcrossScenes();
    if (!DataManager::instance) return;
    level = DataManager::instance->level;
    money = DataManager::instance->money;
}

void GameManager::AddMoney(int amount, bool callEvent) {
    money = std::max(0, money + amount);
    if (DataManager::instance) DataManager::instance->SetMoney(money);
    const InitializeManager* hub = InitializeManager::instance.Get();
    if (amount < 0 && hub && !hub->baseEconomy.CanBuyAnything(money) && PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->OOLCCustomEvent(OOLCTypes::OOC);
    if (callEvent) BusSystem::CallCoinAdded();
}

bool GameManager::HasMoney(int amount) {
    if (money >= std::abs(amount)) return true;
    if (PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->OOLCCustomEvent(OOLCTypes::OOC);
    return false;
}

void GameManager::LevelUp() {
    DataManager* data = DataManager::instance;
    if (!data) return LogError("[GameManager] LevelUp failed: DataManager.instance is null.");
    level++;
    const LevelManager* played = LevelManager::instance.Get();
    if (played && !played->isLoopLevel && data->nonLoopLevel == LevelManager::calculatedLevel()) data->SaveLevelProgression(level, data->nonLoopLevel + 1);
    else data->SaveLevelProgression(level);
}

const LevelData* GameManager::PlayLevelData(int& rank, bool& isInLoop) {        // unbuilt: remote levels, loops and boosters' tutorials
    rank = level;
    isInLoop = false;
    const InitializeManager* hub = InitializeManager::instance.Get();
    if (hub && hub->debugLevelData) return hub->debugLevelData;
    const LevelConfig* config = hub ? hub->LoadedConfig() : nullptr;
    return config && !config->levels.empty() ? config->levels[size_t(Clamp(rank - 1, 0, int(config->levels.size()) - 1))] : nullptr;
}

void GameManager::RestartScene(bool) {}  // unbuilt
void GameManager::OpenScene(const std::string&) {}  // unbuilt
void GameManager::SaveGameData() {}  // unbuilt
bool GameManager::ShouldGoToMainMenuAfterWin(bool) { return false; }  // unbuilt
void GameManager::OnRewardedAdClosed(bool) {}  // unbuilt
bool GameManager::IsQaReplayFinished() const { return false; }  // unbuilt
void GameManager::CompleteQaReplay(bool) {}  // unbuilt
bool GameManager::TryStartQaReplay(int, std::string&) { return false; }  // unbuilt
bool GameManager::RestartQaReplay() { return false; }  // unbuilt
bool GameManager::ExitQaReplay() { return false; }  // unbuilt
void GameManager::OnStart() {}  // unbuilt
void GameManager::OnFrame() {}  // unbuilt

void GameManager::OnDestroy() {
    if (instance == this) instance = nullptr;
}
