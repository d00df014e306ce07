/*
 * Gives the methods of the level HUD empty bodies: calls change no state and raise no event, so
 * the panel flags keep whatever was last assigned to them. Callers get null for both exit popups,
 * 0 for the displayed level and false for the polish group.
 */
#include "game/flow/GamePanel.h"

void GamePanel::OpenMoveBlockedBucketPanel() {}  // unbuilt
void GamePanel::CloseMoveBlockedBucketPanel() {}  // unbuilt
void GamePanel::OpenFillABucketPanel() {}  // unbuilt
void GamePanel::CloseFillABucketPanel() {}  // unbuilt
Object* GamePanel::GetActiveExitPopup() const { return nullptr; }  // unbuilt
Object* GamePanel::OpenExitPopupForSettings() { return nullptr; }  // unbuilt
void GamePanel::ExitPanelConfirmButton() {}  // unbuilt
void GamePanel::CloseExitPanel() {}  // unbuilt
void GamePanel::OnClickRestartButton() {}  // unbuilt
void GamePanel::SyncCoinHudWithGameState(bool) {}  // unbuilt
void GamePanel::UpdateMoneyText() {}  // unbuilt
void GamePanel::SetMoney(float, float) {}  // unbuilt
int GamePanel::GetDisplayedLevel() const { return 0; }  // unbuilt
bool GamePanel::IsRemotePolishGroupB() { return false; }  // unbuilt
void GamePanel::OnStart() {}  // unbuilt
void GamePanel::OnDisable() {}  // unbuilt
void GamePanel::OnDestroy() {}  // unbuilt
