#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/foundation/IMainMenuFeature.h"
#include "liveops/offers/OfferPopupKind.h"

class EndlessOfferPanel;
class IAPManager;
class OfferPopupHudWidget;
class OfferPopupsCanvasController;
struct OfferPopupConfig;

enum class OfferPopupShowSource : int32_t { Unknown, AutoMainMenu, ManualMainMenu, DirectCanvasFallback };

// The main menu's one way to show an offer: it checks that it may, opens its panel, closes it when its campaign ends,
// and swaps it for the store's answer. One in the menu's scene.
class OfferPopupManager : public Component, public IMainMenuFeature {
public:
    static PerRun<Ref<OfferPopupManager>> Instance;

    bool Show(OfferPopupKind kind, const OfferPopupConfig* config, OfferPopupShowSource source);  // true: it is open
    static void RaiseOfferShown(OfferPopupKind kind, OfferPopupShowSource source);
    void CloseActiveOfferFromExit();
    bool TryShowEndlessPurchaseFailure();       // in place of an open endless panel
    void NotifyAutoOfferFlowAfterPurchaseSuccessContinue();
    static bool IsOnOffer(OfferPopupKind kind, const OfferPopupConfig& config);  // to this player, now
    static bool IsBlocked(const OfferPopupConfig& config);  // by another screen or a purchase
    static bool ShouldBlockDuringPurchase();
    static const char* KindToAnalyticsSlug(OfferPopupKind kind);
    static const char* ShowSourceToSlug(OfferPopupShowSource source);

    MenuFeature Feature() const override { return MenuFeature::Offers; }
    bool IsShowingOnMainMenu() const override;
    void CheckOnMainMenu() override;
    void RefreshMainMenuButtons() override;
    void RefreshMainMenuHud() override;

    // Set in the scene file.
    Ref<OfferPopupsCanvasController> canvas;
    Ref<EndlessOfferPanel> endlessOfferPanel;
    Ref<OfferPopupHudWidget> hudWidget;

protected:
    void OnWake() override;
    void OnEnable() override { FollowStore(); }
    void OnFrame() override;
    void OnDisable() override;

private:
    void FollowStore();
    void OnOfferStoreResult(const std::string& productId, bool isSuccess);
    bool IsActiveOfferOver();
    void ForgetActiveOffer();

    double _nextRetryAt = 0;                    // unscaled seconds
    Ref<IAPManager> _subscribedIap;
    bool _loggedMissingEndlessPanelReference = false;
    OfferPopupKind _activeKind = OfferPopupKind::None;
    OfferPopupShowSource _activeShowSource = OfferPopupShowSource::Unknown;
};

// Starts campaigns that are written into the scene file, for developers without remote settings. An end of 0: none.
class OfferPopupBootstrapper : public Component {
public:
    bool applyOnAwake = true;
    std::string buyAllCampaignId = "local_dev_buyall_v1", poLowCampaignId = "local_dev_po1_v1",
                poMidCampaignId = "local_dev_po2_v1", poHighCampaignId = "local_dev_po3_v1";
    int64_t buyAllEndUtcUnixSeconds = 0, poLowEndUtcUnixSeconds = 0, poMidEndUtcUnixSeconds = 0,
            poHighEndUtcUnixSeconds = 0;

protected:
    void OnWake() override;
};
