#include "app/services/shop_ui/ShopPanel.h"
#include "app/services/shop_ui/HeaderShopUI.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "game/flow/coins/CoinAnimationUI.h"

TYPE_TABLE(ShopPanel, ShopPanelBase, FIELD(contentCover), FIELD(firstPurchaseObjA), FIELD(noadsPanelObjA));

void ShopPanel::ChooseLayout() {
    if (InitializeManager::instance && InitializeManager::instance->remoteShop.enableNewShop) UseLayoutB();
    contentCover->SetActive(true);
}

// The menu's own counters are hidden on this page, so in both layouts the coins land on the shop's.
void ShopPanel::AimRewards(const std::string& productId, Object* button) {
    if (!CoinAnimationUI::Instance) return;
    CoinAnimationUI::Instance->SetStarterAndTargeter(button, header->CoinTarget());
    if (ShowsLayoutB()) AimLives(productId, button);
}

void ShopPanel::ShowNoAdsCard(bool isShown) {
    ShopPanelBase::ShowNoAdsCard(isShown);
    noadsPanelObjA->SetActive(isShown);
}
