#include "game/flow/UIManager.h"

PerRun<Ref<UIManager>> UIManager::instance;

void UIManager::StartGame() {}  // unbuilt
void UIManager::EndGame(bool) {}  // unbuilt
CoinPurchasePopup* UIManager::GetActiveCoinPurchasePopup() { return nullptr; }  // unbuilt
bool UIManager::IsRemotePolishGroupB() { return false; }  // unbuilt
bool UIManager::IsCoinPurchaseShown() { return false; }  // unbuilt
void UIManager::RefreshAllIAPPrices() {}  // unbuilt
void UIManager::ShowIAPLoading() {}  // unbuilt
void UIManager::HideIAPLoading() {}  // unbuilt
void UIManager::ShowIAPError(const std::string&) {}  // unbuilt
bool UIManager::IsTutorialShown() { return false; }  // unbuilt
bool UIManager::IsShopShown() { return false; }  // unbuilt
void UIManager::OnWake() {}  // unbuilt
void UIManager::OnStart() {}  // unbuilt
void UIManager::OnPause(bool) {}  // unbuilt
