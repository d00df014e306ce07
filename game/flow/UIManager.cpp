/*
 * Switches the panels of the gameplay scene along with the level and gives other code static
 * questions about what lies over it. OnStart sets the first state and subscribes to LevelManager;
 * its start event then fades the HUD and boosters in, and its end event closes whatever is still
 * open before the result appears. The purchase methods pass price refreshes to the store once it
 * is initialized, and show or hide the loading and error popups.
 */
#include "game/flow/UIManager.h"
#include "app/services/purchases/IAPManager.h"
#include "app/services/purchases/PurchasePopups.h"
#include "app/services/shop_ui/ShopPanelInGame.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/render/Camera.h"
#include "engine/ui/Popup.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/end_of_level/EndPanel.h"
#include "game/flow/coins/CoinPanelPolishBinder.h"
#include "game/flow/coins/CoinPurchasePopup.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/lives/LifePanelInGame.h"
#include "game/flow/tutorial/TutorialPanel.h"
#include "game/in_no_scene/MainPanel.h"
#include "game/level/LevelManager.h"
#include "sdk/PlatformUtils.h"

TYPE_TABLE(UIManager, Component, FIELD(gamePanel), OPTIONAL_FIELD(mainPanel), FIELD(endPanel), FIELD(shopPanelInGame),
    FIELD(boosterPanel), FIELD(tutorialPanel), FIELD(successCamera), FIELD(coinPurchasePopup),
    FIELD(coinPurchasePopupGroupB));

PerRun<Ref<UIManager>> UIManager::instance;

GamePanel* UIManager::Hud() { return instance ? instance->gamePanel : nullptr; }
BoosterPanel* UIManager::BoosterBar() { return instance ? instance->boosterPanel : nullptr; }

void UIManager::OnWake() {
    // A second instance isn't destroyed; it merely doesn't become the shared one, and the static
    // methods keep using the first.
    if (!instance) instance = this;
}

void UIManager::OnStart() {
    if (gamePanel) gamePanel->Active(true);
    if (endPanel) endPanel->Active(false);
    if (tutorialPanel) tutorialPanel->Active(false);
    if (boosterPanel) boosterPanel->Active(bool(BoosterManager::instance));  // without boosters it has nothing to show
    if (gamePanel) gamePanel->SyncCoinHudWithGameState(true);
    // Without a LevelManager the panels keep this first state, as nothing will report a start or
    // an end.
    if (!LevelManager::instance) return;
    LevelManager::instance->startEvent.Add(this, &UIManager::StartGame);
    LevelManager::instance->endGameEvent.Add(this, &UIManager::EndGame);
}

void UIManager::StartGame() {
    if (gamePanel) gamePanel->ActiveSmooth(true, 0.5f);
    // The main panel is optional in the scene, so the check is part of normal play.
    if (mainPanel) mainPanel->ActiveSmooth(false, 0.5f);
    if (boosterPanel && BoosterManager::instance) boosterPanel->ActiveSmooth(true, 0.5f);
}

// Clears the screen first and shows the result last, so that nothing opened during play covers the
// end panel. failType must be set before a loss is reported here, because ShowResult reads it.
void UIManager::EndGame(bool success) {
    Input::SetInterfaceEnabled(true);  // rockets, or what a booster shows, may outlast the level
    for (Popup* popup : FindAll<Popup>())  // settings, or the question whether to leave
        if (popup->IsOpen()) popup->Close();
    if (shopPanelInGame) shopPanelInGame->ClosePanel();
    if (auto* lives = FindFirst<LifePanelInGame>()) lives->object->SetActive(false);
    // Asking for the active popup also deactivates the other variant, so both are gone after this.
    if (CoinPurchasePopup* coins = GetActiveCoinPurchasePopup()) coins->ClosePopup();
    if (gamePanel) gamePanel->CloseTargetPanels();
    if (tutorialPanel) tutorialPanel->Active(false);
    if (gamePanel && success) gamePanel->ActiveSmooth(false, 0.5f);  // a loss leaves the level in view
    if (!endPanel) return;
    endPanel->ActiveSmooth(true, 0.5f);
    ShowResult(success);
}

Routine UIManager::WaitDelayThenShowUI(bool success) {
    co_await Seconds(0.5f);
    // Checked after the wait and not before it, because the panel may disappear during the half
    // second.
    if (endPanel) ShowResult(success);
}

// Needs an end panel: both callers check for it first.
void UIManager::ShowResult(bool success) {
    if (success) endPanel->Success();
    else endPanel->Fail(failType);
}

// ---- what lies over the level

bool UIManager::IsRemotePolishGroupB() { return CoinPanelPolishBinder::IsRemotePolishGroupB(); }
// The second variant is used only when its group is active and its popup is set; otherwise the
// first is returned, which may be null. For example, group B without its own popup still gets the
// ordinary one. This is more than a getter: the popup not chosen is deactivated on each call, so
// the two can't be visible together.
CoinPurchasePopup* UIManager::GetActiveCoinPurchasePopup() {
    const bool isSecond = IsRemotePolishGroupB() && coinPurchasePopupGroupB;
    if (CoinPurchasePopup* other = isSecond ? coinPurchasePopup : coinPurchasePopupGroupB)
        other->object->SetActive(false);
    return isSecond ? coinPurchasePopupGroupB : coinPurchasePopup;
}
// This question has the same side effect, as it goes through GetActiveCoinPurchasePopup(): the
// inactive variant is hidden even when the answer is no.
bool UIManager::IsCoinPurchaseShown() {
    const CoinPurchasePopup* popup = instance ? instance->GetActiveCoinPurchasePopup() : nullptr;
    return popup && popup->object->IsActive();
}
bool UIManager::IsTutorialShown() {
    return instance && instance->tutorialPanel && instance->tutorialPanel->object->IsActive();
}
bool UIManager::IsShopShown() {
    return instance && instance->shopPanelInGame && instance->shopPanelInGame->object->IsActive();
}

// ---- purchases

static IAPManager* ReadyStore() {
    // The refresh methods below go through this check and do nothing more on null, so a call
    // before the store is initialized costs a warning and isn't repeated later.
    if (IAPManager::Instance && IAPManager::Instance->IsInitialized()) return IAPManager::Instance;
    LogWarning("UIManager: IAPManager yok veya initialize olmadı!");
    return nullptr;
}

void UIManager::RefreshAllIAPPrices() {
    IAPManager* store = ReadyStore();
    if (!store) return;
    LogInfo("UIManager: Refreshing all IAP prices...");
    // iPhones take the same path as RefreshIAPPricesForIOS(); other platforms use the general
    // refresh.
    if (PlatformUtils::IsIPhone()) store->RefreshPricesForIOS();
    else store->RefreshAllPrices();
}

void UIManager::RefreshIAPPricesForIOS() {
    IAPManager* store = ReadyStore();
    if (!store) return;
    LogInfo("UIManager: Refreshing IAP prices specifically for iOS");
    store->RefreshPricesForIOS();
}

void UIManager::RefreshProductPrice(const std::string& productId) {
    IAPManager* store = ReadyStore();
    if (!store) return;
    LogInfo("UIManager: Refreshing price for {0}", productId);
    store->UpdateProductPrice(productId);
}

void UIManager::ShowIAPLoading() {
    // The field is used right after the lookup, so the lookup must leave it filled whenever it
    // reports success.
    if (FindPurchasePopup(iapLoadingPopup)) iapLoadingPopup->Show();
    else LogError("UIManager: IAPLoadingPopup bulunamadı!");
}

void UIManager::HideIAPLoading() {
    // A missing popup is no error here, unlike in ShowIAPLoading(): there is nothing to hide.
    if (FindPurchasePopup(iapLoadingPopup)) iapLoadingPopup->Hide();
}

void UIManager::ShowIAPError(const std::string& message) {
    // If the popup can't be found, the log says so but doesn't contain the message meant for the
    // player.
    if (FindPurchasePopup(iapErrorPopup)) iapErrorPopup->Show(message);
    else LogError("UIManager: IAPErrorPopup bulunamadı!");
}
