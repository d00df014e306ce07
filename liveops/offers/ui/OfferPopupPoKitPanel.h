#pragma once
#include "liveops/offers/ui/OfferSalesPanel.h"

class OfferPopupRemoteRewardLines;

// The card of the bronze, silver or gold kit: one pack at one price.
class OfferPopupPoKitPanel : public OfferSalesPanel {
public:
    enum class PoKitKind : int32_t { Low, Mid, High };

    // Set in the scene file.
    PoKitKind kitKind = PoKitKind::Low;
    std::string purchaseProductIdOverride;      // empty: the kind's own product
    Ref<Object> purchasePriceLabelRoot, promoBadgeRoot;
    Ref<Label> purchasePriceText, promoPercentMoreText;
    Ref<OfferPopupRemoteRewardLines> remoteRewardLines;     // else the first one below

protected:
    void OnWake() override;
    OfferCampaignTrack CampaignTrack() const override;
    std::string ResolvedProductId() const override;
    void RefreshOffer() override;
    void RetryPrices() override;

private:
    void RefreshPrice();
    void RefreshBadge();
    int BadgePercent() const;

    bool _awaitingPurchasePrice = false;
};
