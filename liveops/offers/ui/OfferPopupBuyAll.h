#pragma once
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/ui/OfferPopupRemoteRewardLines.h"
#include "liveops/offers/ui/OfferSalesPanel.h"

// The card that sells three packs, each in its column, and all three together for less.
class OfferPopupBuyAll : public OfferSalesPanel {
public:
    static constexpr int MaxComparisonPriceRetriesPerEnable = 10;
    static constexpr const char* OfferLocalizationTable = "Offer";
    static constexpr const char* BuyAllTitleLocalizationKey = "Buy All";

    // Set in the scene file.
    Ref<Label> badgeText;
    std::string purchaseProductId = OfferIapIds::BuyAllMaster;
    Ref<Label> masterPurchaseLabelText;
    Ref<Object> masterPurchasePriceLabelRoot;
    std::vector<Ref<Object>> additionalRootsHiddenWhenPurchasedCheckmarkShown;
    std::string masterPriceLoadingFallback = "…";
    Ref<Object> _comparisonPriceRoot;
    Ref<Label> _comparisonPriceText;

protected:
    void OnWake() override;
    void OnEnable() override;
    OfferCampaignTrack CampaignTrack() const override { return OfferCampaignTrack::BuyAll; }
    std::string ResolvedProductId() const override { return purchaseProductId; }
    void RefreshOffer() override;
    void RetryPrices() override;

private:
    void RefreshMasterLabel();
    void RefreshComparisonPrice();

    int _comparisonPriceRetryCount = 0;
    bool _awaitingMasterPrice = false, _awaitingComparisonPrice = false;
};

// One of the three packs on that card, with its own price.
class OfferPopupBuyAllColumn : public Component {
public:
    void TryPurchase();

    // Set in the scene file.
    Ref<Object> noAdsVisual;
    std::string purchaseProductId = OfferIapIds::BuyAll1;
    Ref<Button> purchaseButton;
    Ref<Object> purchasedCheckmark, purchasePriceLabelRoot;
    Ref<Label> _purchasePriceText;
    std::vector<OfferPopupRemoteRewardLines::RewardLine> rewardLines;   // handed on as it wakes
    Ref<OfferPopupRemoteRewardLines> remoteRewardLines;     // else the first one below, else a new one

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnFrame() override;
    void OnDisable() override { Listen(false); }

private:
    void Listen(bool isOn);
    void Refresh();
    void RefreshPrice();
    void OnPurchaseResult(bool) { Refresh(); }
    void OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo&);

    bool _awaitingPurchasePrice = false;
    double _nextPriceRefreshAt = 0;             // unscaled seconds
};
