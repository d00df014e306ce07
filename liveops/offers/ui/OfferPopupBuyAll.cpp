#include "liveops/offers/ui/OfferPopupBuyAll.h"
#include "app/startup/language/LocalizationManager.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Button.h"
#include "engine/ui/Label.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferPopupPurchaseHelper.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/ui/OfferPopupComparisonPrice.h"
#include "sdk/PlatformUtils.h"
#include "sdk/purchases/MavrinPurchasing.h"

TYPE_TABLE(OfferPopupBuyAll, OfferSalesPanel, FIELD(badgeText), FIELD(purchaseProductId),
    FIELD(masterPurchaseLabelText), OPTIONAL_FIELD(masterPurchasePriceLabelRoot),
    FIELD(additionalRootsHiddenWhenPurchasedCheckmarkShown), FIELD(masterPriceLoadingFallback),
    FIELD(_comparisonPriceRoot), FIELD(_comparisonPriceText));
TYPE_TABLE(OfferPopupBuyAllColumn, Component, FIELD(noAdsVisual), FIELD(purchaseProductId), FIELD(purchaseButton),
    FIELD(purchasedCheckmark), FIELD(purchasePriceLabelRoot), FIELD(_purchasePriceText), FIELD(rewardLines),
    OPTIONAL_FIELD(remoteRewardLines));

using Comparison = OfferPopupComparisonPrice;

static bool IsStoreReady() { return IAPManager::Instance && IAPManager::Instance->IsInitialized(); }

void OfferPopupBuyAll::OnWake() {
    OfferSalesPanel::OnWake();
    if (!purchaseButton) LogWarning("[OfferPopupBuyAll] Purchase button atanmamış, satın alma tıklaması bağlanamadı.");
}

void OfferPopupBuyAll::OnEnable() {
    _comparisonPriceRetryCount = 0;
    OfferSalesPanel::OnEnable();
}

void OfferPopupBuyAll::RefreshOffer() {
    if (const OfferPopupConfig* config = Offers::Config(); config && badgeText)
        ShowBadge(badgeText, config->buyAllBadgePercent);
    ShowPriceLabel(masterPurchasePriceLabelRoot);
    for (Object* root : additionalRootsHiddenWhenPurchasedCheckmarkShown) Offers::SetActive(root, !IsBought());
    RefreshMasterLabel();
    RefreshComparisonPrice();
}

void OfferPopupBuyAll::RetryPrices() {
    if (!IsStoreReady()) return;
    if (_awaitingMasterPrice) RefreshMasterLabel();
    if (!_awaitingComparisonPrice || _comparisonPriceRetryCount >= MaxComparisonPriceRetriesPerEnable) return;
    _comparisonPriceRetryCount++;
    RefreshComparisonPrice();
}

void OfferPopupBuyAll::RefreshMasterLabel() {
    if (!masterPurchaseLabelText) return;
    std::string text =
        LocalizationManager::GetLocalizedString(OfferLocalizationTable, BuyAllTitleLocalizationKey, "Buy All");
    if (IsBlank(text)) text = "Buy All";
    const std::string price = Offers::StorePrice(purchaseProductId);
    _awaitingMasterPrice = !IsBought() && price.empty();
    if (!IsBought()) {
        const std::string missing =
            IsStoreReady() && !PlatformUtils::IsIPhone() ? IAPManager::NoPriceText : masterPriceLoadingFallback;
        text += " " + (price.empty() ? missing : price);
        masterPurchaseLabelText->object->SetActive(true);
    }
    masterPurchaseLabelText->SetText(text);
    Offers::ApplyFont(masterPurchaseLabelText);
}

// None of a tier that brings nothing now: it isn't for sale, so there is nothing to compare with.
static bool TryReadPrice(const std::string& productId, Comparison::Price& price) {
    if (!IAPManager::Instance->BringsAnything(productId)) return false;
    const auto info = MavrinPurchasing::GetLocalizedProductPriceInfo(productId);
    const auto usable = info ? Comparison::FromStore(info->price, info->isoCurrencyCode) : std::nullopt;
    if (usable) price = *usable;
    return usable.has_value();
}

void OfferPopupBuyAll::RefreshComparisonPrice() {
    std::array<Comparison::Price, 3> tiers;
    Comparison::Price master;
    const bool isWanted = _comparisonPriceRoot && _comparisonPriceText && !IsBought();
    const bool hasPrices = isWanted && IsStoreReady() && TryReadPrice(OfferIapIds::BuyAll1, tiers[0]) &&
                           TryReadPrice(OfferIapIds::BuyAll2, tiers[1]) &&
                           TryReadPrice(OfferIapIds::BuyAll3, tiers[2]) && TryReadPrice(purchaseProductId, master);
    _awaitingComparisonPrice = isWanted && !hasPrices;
    int64_t total = 0;
    const bool isShown = hasPrices && Comparison::TryCalculate(tiers, master, total);
    Offers::SetActive(_comparisonPriceRoot, isShown);
    if (_comparisonPriceText)
        _comparisonPriceText->SetText(isShown ? Comparison::Format(total, tiers[0].currencyCode) : "");
    Offers::ApplyFont(_comparisonPriceText);
}

// ---- a column

void OfferPopupBuyAllColumn::OnWake() {
    if (!purchaseButton) LogWarning("[OfferPopupBuyAllColumn] Purchase button atanmamış ({0}).", purchaseProductId);
    if (!remoteRewardLines) remoteRewardLines = object->GetInChildren<OfferPopupRemoteRewardLines>(true);
    if (rewardLines.empty()) return;
    if (!remoteRewardLines) remoteRewardLines = object->AddComponent<OfferPopupRemoteRewardLines>();
    remoteRewardLines->SetRewardLineBindings(
        OfferPopupRewardLineBindingMigrator::FromBuyAllColumnSerialized(rewardLines));
}

void OfferPopupBuyAllColumn::OnEnable() {
    _nextPriceRefreshAt = 0;
    if (IAPManager::Instance && !IAPManager::Instance->BringsAnything(purchaseProductId))
        return object->SetActive(false);        // the other tiers have more room
    Listen(true);
    if (remoteRewardLines) remoteRewardLines->SetPurchaseProductId(purchaseProductId);
    Refresh();
}

void OfferPopupBuyAllColumn::Listen(bool isOn) {
    using Column = OfferPopupBuyAllColumn;
    Offers::Listen(isOn, *OfferPopupStateStore::OnStateChanged, this, &Column::Refresh);
    if (purchaseButton) Offers::Listen(isOn, purchaseButton->onClick, this, &Column::TryPurchase);
    if (!IAPManager::Instance) return;
    Offers::Listen(isOn, IAPManager::Instance->OnPurchaseResult, this, &Column::OnPurchaseResult);
    Offers::Listen(isOn, IAPManager::Instance->OnPriceUpdated, this, &Column::OnPriceUpdated);
}

void OfferPopupBuyAllColumn::OnFrame() {
    if (_awaitingPurchasePrice && Offers::IsDue(_nextPriceRefreshAt, 1)) RefreshPrice();
}

void OfferPopupBuyAllColumn::OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo&) {
    if (productId == purchaseProductId) RefreshPrice();
}

void OfferPopupBuyAllColumn::TryPurchase() { OfferPopupPurchaseHelper::TryPurchaseProduct(purchaseProductId); }

void OfferPopupBuyAllColumn::Refresh() {
    Offers::SetActive(noAdsVisual, IAPManager::Instance && !Offers::OwnsNoAds());
    if (remoteRewardLines) remoteRewardLines->RefreshFromRemote();
    OfferPopupPurchaseHelper::RefreshPurchaseSlot(purchaseProductId, purchasedCheckmark, purchaseButton);
    const bool isForSale = !OfferPopupStateStore::IsPurchasedThisCampaign(purchaseProductId);
    if (purchasePriceLabelRoot) purchasePriceLabelRoot->SetActive(isForSale);
    else if (_purchasePriceText) _purchasePriceText->object->SetActive(isForSale);
    else
        OfferPopupPurchaseHelper::SetPurchaseButtonDefaultPriceTextActive(
            purchaseButton, purchasedCheckmark, isForSale);
    RefreshPrice();
}

void OfferPopupBuyAllColumn::RefreshPrice() {
    const bool isPriced = _purchasePriceText && !OfferPopupStateStore::IsPurchasedThisCampaign(purchaseProductId);
    const std::string price = Offers::StorePrice(purchaseProductId);
    _awaitingPurchasePrice = isPriced && price.empty();
    if (isPriced) _purchasePriceText->SetText(price.empty() ? "…" : price);
}
