#pragma once
#include "engine/base/Event.h"
#include "game/flow/Panel.h"

class ProductItemUI;

// Offers a game without ads, with a bundle on top. From the template Shop/NoAdsPanel, on the menu and after a level.
class NoAdsPanel : public Panel {
public:
    void OpenPanel();
    void ClosePanel();
    void BuyNoAds();

    Event<> OnPanelClose;  // once for each opening, bought or not, before it fades

    // Set in the template.
    Ref<RectTransform> noAdsIcon, closeBtn, buyBtn;
    Ref<ProductItemUI> productItem;

protected:
    void OnStart() override;
    void OnFrame() override;

private:
    bool isOpen = false;
};
