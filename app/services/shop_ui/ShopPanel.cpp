#include "app/services/shop_ui/ShopPanel.h"
#include "app/services/shop_ui/HeaderShopUI.h"
#include "app/services/shop_ui/ProductItemUI.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/ScrollView.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/coins/CoinAnimationUI.h"

TYPE_TABLE(ShopPanel, ShopPanelBase, FIELD(contentCover), FIELD(firstPurchaseObjA), FIELD(noadsPanelObjA),
    METHOD(ShowCoinPacks));

void ShopPanel::ChooseLayout() {
    if (InitializeManager::instance && InitializeManager::instance->remoteShop.enableNewShop) UseLayoutB();
    contentCover->SetActive(true);
}

void ShopPanel::ShowCoinPacks() {
    Scroller(0);
    for (const ProductItemUI* card : scrollbar->content->object->GetAllInChildren<ProductItemUI>())
        if (Contains(card->productID, "coin")) UiMoves::Hop(card->object);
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
