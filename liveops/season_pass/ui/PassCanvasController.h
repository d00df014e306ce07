#pragma once
#include "engine/async/Routine.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/foundation/IMainMenuFeature.h"

class Tween;

namespace GlimraPass {

class ShopInfoClosedOnboarding;

// All screens of the pass on the main menu: opens and closes them, fades their canvas, and sees to it that those which
// come by themselves come one at a time. Lives with the menu.
class PassCanvasController : public Component, public IMainMenuFeature {
public:
    static PerRun<Ref<PassCanvasController>> instance;
    static constexpr const char* SeasonButtonSource = "OpenGlimraPassButton";

    // PassCanvasController.cpp: what the player opens
    void OpenShop(const std::string& source);
    void OpenShopFromSeasonStartOnboarding();
    void RefreshShopContent(bool scrollToFirstClaimable);
    void CloseShop();
    void CloseAllItemDetailPopups();
    void OpenInfo();
    void CloseInfo();
    void CheckFirstTimeInfo();
    void OpenInfoIfFirstTimeAfterShopOnboarding();
    static bool HasUserClosedInfoForCurrentSeason();
    void OpenBuyChest() { Open(buyChestPanel); }
    void CloseBuyChest() { ClosePanelWithAnimation(buyChestPanel); }
    void OpenNewSeasonOffer() { Open(newSeasonOfferPanel); }
    void CloseNewSeasonOffer() { ClosePanelWithAnimation(newSeasonOfferPanel); }
    void CloseNewSeasonOfferAndOpenBuyChest();
    void CheckNewSeasonOffer() {}  // the offer never opens by itself
    bool IsShopOpen() const { return shopPanel->IsActive(); }
    bool IsAnyPanelOpen() const;

    void FadeIn();
    void FadeOut();
    void RevealSeasonStartOnboarding() { Reveal(); }
    void CloseRestoredSeasonStartOverlayIfUnowned();  // fades out once no screen is up
    bool IsPassRootCanvasBlockingConcurrentMainMenuUi() const;
    void ShowGlimraPassLockedMessage(Object* lockObj, int unlockLevel);
    static std::string WithUnlockLevel(const std::string& text, int unlockLevel);

    // PassCanvasController.Seasons.cpp: what comes by itself
    static void TryScheduleBattlePassChainIfMainMenu();
    void ScheduleMainMenuBattlePassPopupChain();
    void TryShowBattlePassPopupsOnMainMenu();
    static void MarkSeasonEndedInGamePending();
    static void MarkFinishedPopupDismissed();
    static void SaveUnclaimedAtSeasonEndSnapshot(int season);
    void CloseAll();  // the season is over
    void CloseBattlePassFinishedPopup();
    void CloseBattlePassFinishedClaimPopup();
    void PutOffClaimPopup() { isClaimPutOff = true; }  // until the next visit of the menu

    MenuFeature Feature() const override { return MenuFeature::Pass; }
    bool IsShowingOnMainMenu() const override { return IsPassRootCanvasBlockingConcurrentMainMenuUi(); }
    bool WantsToOpenOnMainMenu() const override;
    void CheckOnMainMenu() override;

    // Set in the scene file. Seconds.
    Ref<CanvasGroup> canvasGroup;
    Ref<Object> shopPanel, infoPanel, buyChestPanel, newSeasonOfferPanel;
    Ref<Object> battlePassFinishedPopup, battlePassFinishedClaimPopup;
    Ref<ShopInfoClosedOnboarding> shopInfoClosedOnboarding;
    Ref<Label> glimraPassLockedText;
    float fadeDuration = 0.3f, shopPanelScaleStart = 1.2f, scaleToNormalDuration = 0.25f, scrollToTopDuration = 0.6f;

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void ResolvePopupVariantReferences();
    void Open(Ref<Object>& panel);
    void ClosePanelWithAnimation(Object* panel);
    void HidePanels();
    void Reveal();
    bool IsAnythingUp() const;

    Routine CoDeferredTryShowBattlePassPopupsMainMenu();
    Routine WatchForLatePopups();
    void OnSeasonChanged(int season);
    void OnSeasonExpired();
    void EndSeason(int season, const char* cause);
    void ShowFinishedPopup(const char* cause);
    bool TryShowClaimPopup();
    void ContinueIntoNewSeason();

    Routine chain, watch;
    Ref<Tween> intro, lockedMessage;
    bool isClaimPutOff = false;
};

}
