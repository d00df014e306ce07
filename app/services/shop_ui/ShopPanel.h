#pragma once
#include "app/services/shop_ui/ShopPanelBase.h"

// The shop's page of the menu. The remote settings choose its layout; MainMenu counts the visits.
class ShopPanel : public ShopPanelBase {
public:
    void ShowCoinPacks();  // whoever presses the plus beside the coins is there already

    Ref<Object> contentCover;  // the list: it comes into view once its layout is chosen
    Ref<Object> firstPurchaseObjA, noadsPanelObjA;

protected:
    void ChooseLayout() override;
    void AimRewards(const std::string& productId, Object* button) override;
    void ShowNoAdsCard(bool isShown) override;
    Ref<Object> FirstPurchaseCard() const override { return ShowsLayoutB() ? firstPurchaseObj : firstPurchaseObjA; }
};
