#pragma once
#include "app/services/purchases/IAPManager.h"
#include "liveops/offers/ui/OfferPopupsCanvasController.h"

// What the cards of the kits and of Buy All share: a campaign's timer, and one button that buys one product.
class OfferSalesPanel : public OfferPanel {
public:
    void TryPurchase();

    // Set in the scene file.
    Ref<Label> timerText;
    std::string fallbackTimerText = "--";
    float timerTextRefreshSeconds = 1;
    Ref<Object> noAdsVisual;                    // there until the player owns "no ads"
    Ref<Button> purchaseButton;
    Ref<Object> purchasedCheckmark;

protected:
    static constexpr float PriceRetrySeconds = 1;

    virtual OfferCampaignTrack CampaignTrack() const = 0;
    virtual std::string ResolvedProductId() const = 0;
    virtual void RefreshOffer() = 0;            // all that depends on prices, purchases and the language
    virtual void RetryPrices() = 0;             // once a second

    void OnEnable() override;
    void OnFrame() override;
    void OnDisable() override;
    bool IsBought() const;
    void ShowPriceLabel(Object* priceLabelRoot) const;      // unless it is bought
    static void ShowBadge(Label* text, int percent);

private:
    void Listen(bool isOn);
    void Refresh();
    void RefreshTimer();
    void SetPulse(bool isWanted);
    void OnPurchaseResult(bool) { Refresh(); }
    void OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo&);
    void OnLocalizationChange(std::string);

    double _nextTimerTextAt = 0, _nextPriceRefreshAt = 0;   // unscaled seconds
};
