/*
 * Keeps one product's sales card current while it is enabled. OnEnable draws everything once and
 * subscribes through Listen, and OnDisable unsubscribes and stops the pulse. Purchases and state
 * changes lead to the full Refresh, while prices and language lead to the derived card's
 * RefreshOffer. OnFrame polls the countdown and the prices on two separate clocks. The derived
 * card supplies the product and the campaign track, and both are asked for anew on each use.
 */
#include "liveops/offers/ui/OfferSalesPanel.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Button.h"
#include "engine/ui/Label.h"
#include "game/flow/BusSystem.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupLocalization.h"
#include "liveops/offers/OfferPopupPurchaseHelper.h"
#include "liveops/offers/OfferPopupScheduler.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/ui/OfferPopupPurchaseButtonIdleScale.h"

TYPE_TABLE(OfferSalesPanel, OfferPanel, FIELD(timerText), FIELD(fallbackTimerText), FIELD(timerTextRefreshSeconds),
    OPTIONAL_FIELD(noAdsVisual), FIELD(purchaseButton), FIELD(purchasedCheckmark));

void OfferSalesPanel::OnEnable() {
    // Zero makes the price retry due on the first frame after enabling, instead of after a wait
    // left over from last time.
    _nextPriceRefreshAt = 0;
    OfferPopupTime::EnsureServerSyncStarted();
    RefreshTimer();
    Listen(true);
    Refresh();
}

void OfferSalesPanel::OnDisable() {
    OfferPanel::OnDisable();
    Listen(false);
    SetPulse(false);
}

// One list serves both directions, so an event added here is also dropped on disable. A missing
// button or store is skipped.
void OfferSalesPanel::Listen(bool isOn) {
    Offers::Listen(isOn, *BusSystem::OnLocalizationChange, this, &OfferSalesPanel::OnLocalizationChange);
    Offers::Listen(isOn, *OfferPopupStateStore::OnStateChanged, this, &OfferSalesPanel::Refresh);
    if (purchaseButton) Offers::Listen(isOn, purchaseButton->onClick, this, &OfferSalesPanel::TryPurchase);
    if (IAPManager* store = IAPManager::Instance) {
        Offers::Listen(isOn, store->OnPurchaseResult, this, &OfferSalesPanel::OnPurchaseResult);
        Offers::Listen(isOn, store->OnPriceUpdated, this, &OfferSalesPanel::OnPriceUpdated);
    }
}

void OfferSalesPanel::OnFrame() {
    if (Offers::IsDue(_nextPriceRefreshAt, PriceRetrySeconds)) RetryPrices();
    if (Offers::IsDue(_nextTimerTextAt, timerTextRefreshSeconds)) RefreshTimer();
}

// Prices of other managed offers count too, not just this card's own. The new price is not taken
// from the event, so RefreshOffer has to look it up.
void OfferSalesPanel::OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo&) {
    if (productId == ResolvedProductId() || OfferIapIds::IsManagedOfferProduct(productId)) RefreshOffer();
}

void OfferSalesPanel::OnLocalizationChange(std::string) {
    RefreshTimer();
    RefreshOffer();
}

void OfferSalesPanel::TryPurchase() { OfferPopupPurchaseHelper::TryPurchaseProduct(ResolvedProductId()); }
bool OfferSalesPanel::IsBought() const { return OfferPopupStateStore::IsPurchasedThisCampaign(ResolvedProductId()); }

void OfferSalesPanel::Refresh() {
    // Without a store the ownership question is not asked, and the visual stays hidden.
    Offers::SetActive(noAdsVisual, IAPManager::Instance && !Offers::OwnsNoAds());
    OfferPopupPurchaseHelper::RefreshPurchaseSlot(ResolvedProductId(), purchasedCheckmark, purchaseButton);
    RefreshOffer();
    SetPulse(!IsBought());
}

void OfferSalesPanel::RefreshTimer() {
    // Comes before the label check, so a card without a timer label still keeps the campaigns
    // scheduled.
    OfferPopupScheduler::EnsureScheduledCampaigns(Offers::Config());
    if (!timerText) return;
    timerText->SetText("<sprite=clock 38><space=10>" + Offers::RemainingText(CampaignTrack(), fallbackTimerText));
    Offers::ApplyFont(timerText);
}

void OfferSalesPanel::SetPulse(bool isWanted) {
    if (!purchaseButton) return;
    auto* pulse = purchaseButton->Get<OfferPopupPurchaseButtonIdleScale>();
    // The pulse component is added the first time it is wanted and then only switched. Turning it
    // off on a button that never pulsed adds nothing.
    if (!pulse && isWanted) pulse = purchaseButton->object->AddComponent<OfferPopupPurchaseButtonIdleScale>();
    if (pulse) pulse->SetPurchasableState(isWanted);
}

void OfferSalesPanel::ShowPriceLabel(Object* priceLabelRoot) const {
    if (priceLabelRoot) priceLabelRoot->SetActive(!IsBought());
    else
        OfferPopupPurchaseHelper::SetPurchaseButtonDefaultPriceTextActive(
            purchaseButton, purchasedCheckmark, !IsBought());
}

// The number stands large above its words.
void OfferSalesPanel::ShowBadge(Label* text, int percent) {
    const std::string badge = OfferPopupLocalization::FormatBadgePercentMore(percent, "% More");
    // Splits at the first blank: "50% More" becomes "50%" in size 74 with "More" on the line
    // below. Translations need that blank between number and words.
    const size_t blank = badge.find(' ');
    text->SetText(Format("<size=74>{0}</size><br>{1}", badge.substr(0, blank), badge.substr(blank + 1)));
    Offers::ApplyFont(text);
}
