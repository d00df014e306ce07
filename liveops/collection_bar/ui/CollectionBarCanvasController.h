#pragma once
#include "liveops/collection_bar/CollectionBarAnalytics.h"
#include "liveops/collection_bar/CollectionBarManager.h"
#include "liveops/foundation/IMainMenuFeature.h"

namespace CollectionBar {

class CollectionBarOnboarding;
class CollectionBarProgressRewards;
class CollectionBarRewardPopup;
class CollectionBarStartOnboardingPopup;

// Keeps Play from being pressed while the season's start or the onboarding is up.
class CollectionBarMainMenuTutorialGate {
public:
    static void SetForceBlockPlay(bool block);  // the onboarding's latch
    static void RefreshMainMenuPlayButton();
    static bool ShouldBlockMainMenuPlay();
    static void PrepareForMainMenuLevelLoad();  // closes a claim and the list, unless Play is blocked

private:
    static PerRun<bool> s_forceBlockPlay;
};

// Owns the collection bar's popups, and decides which of them a visit to the main menu brings. One for each visit.
class CollectionBarCanvasController : public Component, public IMainMenuFeature {
public:
    static CollectionBarCanvasController* Find();  // none outside the main menu

    // ---- what comes by itself
    void CheckCollectionBar();  // now, or when the menu is free; an open popup stays
    bool MayOpenByItself() const;
    bool TryShowRewardLeftBehind();
    bool TryRecoverPendingRewards();
    bool TryShowNextClaimableReward(Callback<void()> onClaimed);
    void ShowRewardPopup(const CollectionBarRewardData& rewardData, Callback<void()> onClaimed);
    void ShowRewardPopup(const Milestone* milestone, Callback<void()> onClaimed);
    void OpenStartOnboardingPopup();
    void HandleSeasonStartPopupConfirmed();
    void OpenOnboardingPopup(Callback<void()> onComplete = nullptr);
    void OpenOnboardingPopupAfterInfo() { OpenOnboardingPopup(); }
    void PresentWhatIsLeft();  // once a popup is done: a run may have begun behind it, or the onboarding waited

    // ---- what the player opens and closes
    void Open(ImpressionTrigger trigger);
    void OpenMainPopup(std::optional<ImpressionTrigger> trigger = std::nullopt);  // the bar alone, without a popup
    void OpenFromWidget();
    void OpenProgressRewardsPopup();
    void SuppressWidgetOpenBriefly(float seconds);
    void CloseAllPopups();
    void Close() { CloseAllPopups(); }
    void CloseProgressRewardsPopup();
    void CloseClaimPopupsForLevelLoad();
    void ForceDismissAllOverlaysOutsideMainMenu() { CloseAllPopups(); }

    // ---- what is up, and what wants to be
    bool IsRewardPopupOpen() const;
    bool IsOnboardingUiActive() const;
    bool IsStartOnboardingUiActive() const;
    bool IsAnyAutoFlowPopupOpen() const {
        return IsRewardPopupOpen() || IsStartOnboardingUiActive() || IsOnboardingUiActive();
    }
    bool IsAnyPopupOpen() const;
    bool IsExclusivePopupBlockingWidgetOpen() const { return IsAnyAutoFlowPopupOpen(); }
    bool IsExclusiveUiBusy() const;
    bool IsUiBusy() const { return IsExclusiveUiBusy() || HasTokenGainToShow(); }
    bool WantsExclusiveMainMenuPopup() const;
    bool WantsToPresentMainMenuFlow() const;
    bool IsWidgetOpenSuppressed() const;
    bool IsProgressRewardsOpenPermitted() const { return _progressRewardsOpenPermit; }

    MenuFeature Feature() const override { return MenuFeature::CollectionBar; }
    bool IsShowingOnMainMenu() const override { return IsExclusiveUiBusy(); }
    bool WantsToOpenOnMainMenu() const override { return WantsExclusiveMainMenuPopup(); }
    bool HasTokenGainToShow() const override;
    void CheckOnMainMenu() override { CheckCollectionBar(); }
    bool ShouldBlockMainMenuPlay() const override {
        return CollectionBarMainMenuTutorialGate::ShouldBlockMainMenuPlay();
    }
    void PrepareForMainMenuLevelLoad() override { CollectionBarMainMenuTutorialGate::PrepareForMainMenuLevelLoad(); }

    // Set in the scene file.
    Ref<CollectionBarRewardPopup> rewardPopupController;
    Ref<CollectionBarProgressRewards> progressRewardsPopup;
    Ref<CollectionBarStartOnboardingPopup> startOnboardingPopup;
    Ref<CollectionBarOnboarding> onboardingPopup;

protected:
    void OnWake() override;
    void OnStart() override { CoOnSceneLoadedDelay(); }

private:
    Routine CoOnSceneLoadedDelay();
    Routine CoDeferredCheckCollectionBarOnMainMenu();
    void CheckCollectionBarInternal();
    void PrepareHudAndScheduleTokenFliesOnly();

    Routine _coDeferredCheckCollectionBarOnMainMenu;
    bool _progressRewardsOpenPermit = false;
    bool _hasWaitedItsLongest = false;  // only during the presentation that follows
    double _suppressWidgetOpenUntilRealtime = 0;
};

}
