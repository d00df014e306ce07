#include "app/services/shop_ui/ShopPanelBase.h"
#include "app/menu/MainMenu.h"
#include "app/services/ads/AdsManager.h"
#include "app/services/purchases/IAPPriceDisplay.h"
#include "app/services/shop_ui/HeaderShopUI.h"
#include "app/services/shop_ui/ProductItemUI.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/ui/Button.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/ScrollView.h"
#include "engine/ui/Sprite.h"
#include "engine/ui/UiMoves.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"
#include "game/flow/coins/CoinAnimationUI.h"
#include "game/flow/lives/LifeAnimationUI.h"
#include "liveops/offers/ui/OfferRewardFlyAnimation.h"
#include "sdk/PlatformUtils.h"

TYPE_TABLE(ShopPanelBase, Component, FIELD(scrollbar), FIELD(contentATransform), FIELD(contentBTransform),
    FIELD(firstPurchaseObj), FIELD(noadsPanelObj), FIELD(targetPos), FIELD(IAPBlocker), FIELD(header),
    FIELD(lifeAnimation), FIELD(iosPriceLoadDelay), FIELD(maxIOSRetryAttempts), OPTIONAL_FIELD(testIconAddSlotSprite),
    OPTIONAL_FIELD(testIconComboSprite), OPTIONAL_FIELD(testIconIconsetNewSprite),
    OPTIONAL_FIELD(testIconItemsNewSprite));

class ShopPanelBase::BuyListener {
public:
    BuyListener(ShopPanelBase* shop, std::string productId) : shop(shop), productId(std::move(productId)) {}
    void OnClick() {
        OfferRewardFlyAnimation::LandNow();     // or its coins would fly from here
        const bool isBusy = IAPManager::Instance && IAPManager::Instance->IsPurchaseBusy();
        if (!isBusy) shop->AimRewards(productId, shop->buyButtons[productId]->object);
        shop->OnBuyButtonClicked(productId);
    }

private:
    Ref<ShopPanelBase> shop;
    std::string productId;
};

static bool IsStoreReady() { return IAPManager::Instance && IAPManager::Instance->IsInitialized(); }

void ShopPanelBase::OnStart() {
    ExtraSlotIconOverrideUtility::SetOverrideSprites(
        testIconAddSlotSprite, testIconComboSprite, testIconIconsetNewSprite, testIconItemsNewSprite);
    ChooseLayout();
    InitializeDictionaries();
    if (IAPManager* store = IAPManager::Instance) {
        store->OnPurchaseResult.Add(this, &ShopPanelBase::OnPurchaseResult);
        store->OnPurchaseDeferredByStore.Add(this, &ShopPanelBase::StopWaiting);
        store->OnPriceUpdated.Add(this, &ShopPanelBase::OnPriceUpdated);
        store->OnEntitlementsChanged.Add(this, &ShopPanelBase::ShowWhatIsForSale);
    }
    if (PlatformUtils::IsIPhone()) IOSStartupProcess();
    else UpdateAllPrices();
    ShowWhatIsForSale();
    ApplyAddSlotIconOverride();
}

void ShopPanelBase::InitializeDictionaries() {
    for (const ProductItemUI* card : object->GetAllInChildren<ProductItemUI>(true)) {
        const std::string& id = card->productID;
        const Ref buy = card->object->Find("Buy");
        priceDisplays[id] = buy->Get<IAPPriceDisplay>();
        priceDisplays[id]->productId = id;
        priceDisplays[id]->UpdatePriceDisplay();
        loadingIndicators[id] = buy->Find("Loading");
        buyButtons[id] = buy->Get<Button>();
        buyButtons[id]->onClick.Add(
            buyListeners.emplace_back(std::make_shared<BuyListener>(this, id)), &BuyListener::OnClick);
    }
}

// ---- which cards are there

void ShopPanelBase::UseLayoutB() {
    if (contentATransform) contentATransform->object->SetActive(false);
    scrollbar->content = contentBTransform;
    contentBTransform->object->SetActive(true);
}

bool ShopPanelBase::ShowsLayoutB() const { return scrollbar->content == contentBTransform; }

void ShopPanelBase::ShowWhatIsForSale() {
    FirstPurchaseCard()->SetActive(!Preferences::HasKey(IAPManager::FirstPurchaseDoneKey));
    CheckNoAds();
}

void ShopPanelBase::DistableFirstPack() { firstPurchaseObj->SetActive(false); }

void ShopPanelBase::CheckNoAds() {
    const InitializeManager* hub = InitializeManager::instance;
    const bool hasSeenAnAd = AdsManager::Instance && AdsManager::Instance->totalShownInterstitial >= 1;
    ShowNoAdsCard(hub && hub->config.Boolean && hasSeenAnAd && IAPManager::Instance && !IAPManager::NoAds());
}

void ShopPanelBase::ShowNoAdsCard(bool isShown) { noadsPanelObj->SetActive(isShown); }

void ShopPanelBase::ApplyAddSlotIconOverride() { ExtraSlotIconOverrideUtility::TryReplaceImagesInHierarchy(object); }

void ShopPanelBase::Scroller(float delay) { WaitTheScroller(delay); }

Routine ShopPanelBase::WaitTheScroller(float delay) {
    co_await UnscaledSeconds(delay);
    const auto heightOf = [&](const std::string& id) {
        return priceDisplays[ShowsLayoutB() ? "new_" + id : id]->Position().y;
    };
    const float way = targetPos->Position().y - (heightOf("coin2_zubrik") + heightOf("coin5_zubrik")) / 2;
    Object* list = scrollbar->content->object;
    const Vector3 now = list->Position();
    list->SetPosition(now + Vector3(0, way, 0));  // only to measure: the list doesn't go beyond its ends
    const float goal = Clamp01(scrollbar->VerticalPosition());
    list->SetPosition(now);
    scrollbar->StopMovement();
    UiMoves::Scroll(scrollbar, goal, 0.3f).SetEase(Ease::Linear).SetUnscaled();
}

// ---- buying

void ShopPanelBase::AimLives(const std::string& productId, Object* button) {
    if (IAPManager::Instance && IAPManager::Instance->ShopProductGrantsLifeMinutes(productId))
        lifeAnimation->SetStarterAndTargeter(button, header->LifeTarget());
}

void ShopPanelBase::OnBuyButtonClicked(const std::string& productId) {
    LogInfo("ShopPanel: Buy button clicked for {0}", productId);
    if (!IAPManager::Instance) {
        LogError("ShopPanel: IAPManager instance not found for {0}", productId);
        if (MainMenu::instance) MainMenu::instance->ShowIAPError(IAPManager::PurchaseFailedText);
        return;
    }
    LogInfo("ShopPanel: Buying product {0}", productId);
    IAPBlocker->SetActive(true);
    if (!IAPManager::Instance->BuyProduct(productId)) ReleaseBlocker();  // no result may ever come
}

// What was aimed and didn't come must not fly with the next coins or lives from elsewhere.
void ShopPanelBase::StopWaiting() {
    if (IAPBlocker->IsActiveSelf() && CoinAnimationUI::Instance)
        CoinAnimationUI::Instance->SetStarterAndTargeter(nullptr, nullptr);
    lifeAnimation->SetStarterAndTargeter(nullptr, nullptr);
    ReleaseBlocker();
}

void ShopPanelBase::ReleaseBlocker() {
    if (IAPBlocker) IAPBlocker->SetActive(false);
}

// ---- prices

void ShopPanelBase::OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo& priceInfo) {
    if (!priceDisplays.contains(productId)) return;
    loadingIndicators[productId]->SetActive(false);
    priceDisplays[productId]->UpdatePriceDisplay();
    buyButtons[productId]->interactable = true;
    if (PlatformUtils::IsIPhone())
        LogInfo("ShopPanel: iOS price updated for {0} - {1}", productId, priceInfo.localizedPriceString);
}

void ShopPanelBase::ShowAllLoadingIndicators() {
    for (const auto& [id, indicator] : loadingIndicators) indicator->SetActive(true);
}

void ShopPanelBase::UpdateAllPrices() {
    if (IsStoreReady()) IAPManager::Instance->RefreshAllPrices();
    else ShowAllLoadingIndicators();
}

void ShopPanelBase::OnPanelOpened() {
    if (PlatformUtils::IsIPhone()) RefreshPricesForIOS();
    else RefreshPrices();
}

void ShopPanelBase::RefreshPrices() {
    UpdateAllPrices();
    if (PlatformUtils::IsIPhone()) StartIOSPriceCheck();
}

void ShopPanelBase::RefreshProductPrice(const std::string& productId) {
    if (IAPManager::Instance) IAPManager::Instance->UpdateProductPrice(productId);
    if (priceDisplays.contains(productId)) priceDisplays[productId]->RefreshPriceForIOS();
}

// ---- on iOS prices can come late

void ShopPanelBase::RefreshPricesForIOS() {
    if (!PlatformUtils::IsIPhone()) return;
    LogInfo("ShopPanel: Refreshing prices specifically for iOS");
    for (const auto& [id, display] : priceDisplays) display->RefreshPriceForIOS();
    if (IAPManager::Instance) IAPManager::Instance->RefreshPricesForIOS();
}

bool ShopPanelBase::CheckAllPricesLoaded() const {
    return std::ranges::all_of(priceDisplays, [](const auto& entry) { return entry.second->IsPriceLoaded(); });
}

void ShopPanelBase::StartIOSPriceCheck() {
    iosPriceCheck.Stop();
    iosPriceCheck = IOSPriceLoadProcess();
}

Routine ShopPanelBase::IOSStartupProcess() {
    LogInfo("ShopPanel: Starting iOS startup process");
    for (float waited = 0; waited <= 10 && !IsStoreReady(); waited += 0.5f) co_await UnscaledSeconds(0.5);
    if (!IsStoreReady()) LogWarning("ShopPanel: iOS - IAPManager not initialized after 10 seconds");
    RefreshPrices();
}

Routine ShopPanelBase::IOSPriceLoadProcess() {
    co_await UnscaledSeconds(iosPriceLoadDelay);
    for (int retry = 1; retry <= maxIOSRetryAttempts && !CheckAllPricesLoaded(); retry++) {
        LogInfo("ShopPanel: iOS price load retry {0}/{1}", retry, maxIOSRetryAttempts);
        if (IAPManager::Instance) IAPManager::Instance->RefreshPricesForIOS();
        co_await UnscaledSeconds(iosPriceLoadDelay);
    }
    if (CheckAllPricesLoaded()) LogInfo("ShopPanel: All iOS prices loaded successfully");
    else LogWarning("ShopPanel: Some iOS prices failed to load after all retry attempts");
}
