#include "game/flow/GameManager.h"

PerRun<Ref<GameManager>> GameManager::instance;

void GameManager::AddMoney(int, bool) {}  // unbuilt
bool GameManager::HasMoney(int) { return false; }  // unbuilt
void GameManager::LevelUp() {}  // unbuilt
const LevelData* GameManager::PlayLevelData(int&, bool&) { return nullptr; }  // unbuilt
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
void GameManager::OnWake() {}  // unbuilt
void GameManager::OnStart() {}  // unbuilt
void GameManager::OnFrame() {}  // unbuilt
void GameManager::OnDestroy() {}  // unbuilt
