/*
 * Fills the card of a single pack with its reward rows, its price and its badge. RefreshOffer does
 * all three, and RetryPrices later asks again for a price the store could not give. The price, the
 * rows and the badge all take their product from ResolvedProductId, so they can't come to describe
 * different packs.
 */
#include "liveops/offers/ui/OfferPopupPoKitPanel.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Label.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferIapRemoteRewardRegistry.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/ui/OfferPopupRemoteRewardLines.h"

TYPE_TABLE(OfferPopupPoKitPanel, OfferSalesPanel, FIELD(kitKind), FIELD(purchaseProductIdOverride),
    OPTIONAL_FIELD(purchasePriceLabelRoot), FIELD(purchasePriceText), FIELD(promoPercentMoreText),
    FIELD(promoBadgeRoot), FIELD(remoteRewardLines));

using Kit = OfferPopupPoKitPanel::PoKitKind;

void OfferPopupPoKitPanel::OnWake() {
    OfferPanel::OnWake();
    if (!remoteRewardLines) remoteRewardLines = object->GetInChildren<OfferPopupRemoteRewardLines>(true);
    if (!purchaseButton) LogWarning("[OfferPopupPoKitPanel] Purchase button atanmamış ({0}).", ResolvedProductId());
    if (!purchasePriceText)
        LogError("[OfferPopupPoKitPanel] Purchase price text atanmamış ({0}).", ResolvedProductId());
}

OfferCampaignTrack OfferPopupPoKitPanel::CampaignTrack() const {
    return kitKind == Kit::High  ? OfferCampaignTrack::PoHigh
           : kitKind == Kit::Mid ? OfferCampaignTrack::PoMid
                                 : OfferCampaignTrack::PoLow;
}

std::string OfferPopupPoKitPanel::ResolvedProductId() const {
    // The override changes the product only; the campaign track and the badge fallback still go by
    // kitKind.
    if (!purchaseProductIdOverride.empty()) return purchaseProductIdOverride;
    return kitKind == Kit::High ? OfferIapIds::PoHigh : kitKind == Kit::Mid ? OfferIapIds::PoMid : OfferIapIds::PoLow;
}

void OfferPopupPoKitPanel::RefreshOffer() {
    if (remoteRewardLines) {
        // The id has to be set first, because RefreshFromRemote returns at once while it is empty.
        remoteRewardLines->SetPurchaseProductId(ResolvedProductId());
        remoteRewardLines->RefreshFromRemote();
    }
    ShowPriceLabel(purchasePriceLabelRoot);
    RefreshPrice();
    RefreshBadge();
}

void OfferPopupPoKitPanel::RetryPrices() {
    // A price that has been shown is not asked for again here.
    if (_awaitingPurchasePrice) RefreshPrice();
}

void OfferPopupPoKitPanel::RefreshPrice() {
    // Cleared before the early return, so a pack that has been bought leaves no retry behind.
    _awaitingPurchasePrice = false;
    if (!purchasePriceText || IsBought()) return;
    const std::string price = Offers::StorePrice(ResolvedProductId());
    // An empty string means the store has no price to show; the ellipsis holds its place until a
    // retry.
    _awaitingPurchasePrice = price.empty();
    purchasePriceText->SetText(_awaitingPurchasePrice ? "…" : price);
}

int OfferPopupPoKitPanel::BadgePercent() const {
    const OfferIapRemoteRewardRow* row = OfferIapRemoteRewardRegistry::TryGet(ResolvedProductId());
    // A remote percent of 0 or less counts as none: a row with 0 and a fallback of 30 give 30.
    if (row && row->badgePercentMore > 0) return row->badgePercentMore;
    const OfferPopupConfig* config = Offers::Config();
    if (!config) return 0;
    switch (kitKind) {
        case Kit::Low: return config->poLowBadgePercentFallback;
        case Kit::Mid: return config->poMidBadgePercentFallback;
        case Kit::High: return config->poHighBadgePercentFallback;
    }
    return 0;
}

void OfferPopupPoKitPanel::RefreshBadge() {
    if (!promoPercentMoreText) return;
    const int percent = BadgePercent();
    // At 0 the badge is hidden and its text is left as it was.
    Offers::SetActive(promoBadgeRoot, percent > 0);
    if (percent > 0) ShowBadge(promoPercentMoreText, percent);
}
