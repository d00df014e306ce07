#pragma once
#include "app/services/purchases/IAPManager.h"

class HeaderShopUI;
class IAPPriceDisplay;
class LifeAnimationUI;
class Sprite;

// What the menu's shop and the level's have in common: a list of cards that sell, in one of two layouts. A card is
// any ProductItemUI in a layout; its child "Buy" is button and price, and "Buy/Loading" waits for the store.
class ShopPanelBase : public Component {
public:
    void CheckNoAds();  // shows that card only to those who have seen an ad
    void DistableFirstPack();
    void Scroller(float delay);  // brings the coin packs into view
    void ApplyAddSlotIconOverride();
    virtual void OnBuyButtonClicked(const std::string& productId);

    void OnPanelOpened();
    void RefreshPrices();
    void RefreshPricesForIOS();
    void RefreshProductPrice(const std::string& productId);
    void UpdateAllPrices();

    // Set in the scene file.
    Ref<ScrollView> scrollbar;
    Ref<RectTransform> contentATransform, contentBTransform;  // the old products, and the "new_" ones
    Ref<Object> firstPurchaseObj;  // layout B's starter bundle, which is sold once
    Ref<Object> noadsPanelObj;
    Ref<Object> targetPos;  // where Scroller brings the coin packs
    Ref<Object> IAPBlocker;  // takes all touches while a purchase is awaited
    Ref<HeaderShopUI> header;
    Ref<LifeAnimationUI> lifeAnimation;
    float iosPriceLoadDelay = 2;
    int maxIOSRetryAttempts = 3;
    const Sprite *testIconAddSlotSprite = nullptr, *testIconComboSprite = nullptr;  // new art of the extra slot;
    const Sprite *testIconIconsetNewSprite = nullptr, *testIconItemsNewSprite = nullptr;  // none: the usual one

protected:
    void OnEnable() override { ApplyAddSlotIconOverride(); }
    void OnStart() override;
    void OnDisable() override { ReleaseBlocker(); }

    virtual void ChooseLayout() = 0;
    virtual void AimRewards(const std::string& productId, Object* button) = 0;  // they fly when they are granted
    virtual void ShowNoAdsCard(bool isShown);
    virtual Ref<Object> FirstPurchaseCard() const { return firstPurchaseObj; }
    void UseLayoutB();
    bool ShowsLayoutB() const;
    void AimLives(const std::string& productId, Object* button);
    void ShowWhatIsForSale();  // to this player, who may have changed the account

private:
    // Tells the shop which of its buttons was pressed.
    class BuyListener;

    void InitializeDictionaries();
    void OnPurchaseResult(bool) { StopWaiting(); }
    void StopWaiting();
    void OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo& priceInfo);
    void ReleaseBlocker();
    void ShowAllLoadingIndicators();
    bool CheckAllPricesLoaded() const;
    void StartIOSPriceCheck();
    Routine IOSStartupProcess();
    Routine IOSPriceLoadProcess();
    Routine WaitTheScroller(float delay);

    std::map<std::string, Ref<IAPPriceDisplay>> priceDisplays;  // all three by product
    std::map<std::string, Ref<Button>> buyButtons;
    std::map<std::string, Ref<Object>> loadingIndicators;
    std::vector<std::shared_ptr<BuyListener>> buyListeners;
    Routine iosPriceCheck;
};
