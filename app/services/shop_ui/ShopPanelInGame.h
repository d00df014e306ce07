#pragma once
#include "app/services/shop_ui/ShopPanelBase.h"

// The shop over a running level, always in layout B. The board takes no taps while its object is active.
class ShopPanelInGame : public ShopPanelBase {
public:
    void OnPanelToggled(bool isOpen) { isOpen ? OpenPanel() : ClosePanel(); }
    void OpenPanel();
    void ClosePanel();
    void OnBuyButtonClicked(const std::string& productId) override;
    Object* ResolveInGameCoinFlyTargetTransform() const;

protected:
    void OnEnable() override;
    void ChooseLayout() override { UseLayoutB(); }
    void AimRewards(const std::string& productId, Object* button) override;
};
