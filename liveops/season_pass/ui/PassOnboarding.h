// The pass explains itself: a popup at the start of each season, and three steps over its screen in the player's first.
#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "liveops/foundation/ui/StepOverlay.h"

namespace GlimraPass {

// The popup that opens a season and leads to the pass's screen.
class SeasonStartOnboarding : public Component {
public:
    static constexpr const char* KEY_DONE = "GlimraPass_SeasonStartOnboardingDone_{0}";
    static bool IsCompleteForSeason(int season);
    static bool MarkCompleteForCurrentSeason();
    static bool PersistCompleteForSeason(int season, const std::string& backendInstanceId = "");
    static std::string GetBoundBackendInstanceId(int) { return ""; }

    void Show() { object->SetActive(true); }
    void Hide() { object->SetActive(false); }

    Ref<Button> startButton;

protected:
    void OnWake() override;

private:
    void OnStartClicked();
};

// The steps over the pass's screen; a StepOverlay on the same object shows them. The first tap claims a reward.
class ShopInfoClosedOnboarding : public Component {
public:
    static constexpr const char* KEY_SHOWN = "GlimraPass_ShopInfoClosedOnboardingShown_{0}";
    static constexpr const char* KEY_DISMISSED = "GlimraPass_ShopInfoClosedOnboardingDismissed_{0}";
    static bool IsCompleteForSeason(int season);
    static bool IsShowingFirstClaimStepForTier(int tier);

    void TryShowAfterInfoClosed();
    void ShowRootDuringPassShopIntroScroll();  // unseen; it only keeps touches off
    void SetRaycastBlockerVisible(bool isVisible);
    void RestoreCompletedFromLocal();  // goes away, and stores nothing
    bool IsShowing() const { return object->IsActiveSelf(); }
    int FirstTapClaimTier() const { return firstTapClaimTier; }

    // The device alone knows whether it was seen.
    static bool IsLocallyCompleteForSeason(int season) { return IsCompleteForSeason(season); }
    static bool HasShownForSeason(int season);
    static bool IsCloudCompletionResolved() { return true; }
    static void AcceptLocalCompletionFallback(int, const std::string&, int64_t) {}
    void RestoreCompletedFromCloud() { RestoreCompletedFromLocal(); }

    // Set in the scene file.
    Ref<ScrollView> shopScrollRect;
    std::vector<Ref<Object>> litParts;  // by step
    Ref<Object> arrow;
    bool showEveryTimeForDebug = false;
    int firstTapClaimTier = 1;  // its free reward; 0: none

protected:
    void OnWake() override;
    void OnLateFrame() override;

private:
    bool IsDue() const;
    void OnStepShown(int step);
    void OnTapToContinueClicked(int step);
    void Dismiss();

    Ref<Object> pointedAt;
};

// Says which of the two is due. Stands above them, and lives with the menu.
class PassOnboardingManager : public Component {
public:
    static PerRun<Ref<PassOnboardingManager>> instance;

    bool TryShowSeasonStartOnboarding();
    void TryShowNextIncompleteStep();
    void TryShowShopOnboarding();
    bool IsOnboardingComplete() const;  // it is outstanding only in the player's first season
    bool IsSeasonStartOnboardingComplete() const;
    bool IsSeasonStartDue() const;
    bool IsSeasonStartStatePending() const;  // its popup is up
    bool IsShopOnboardingComplete() const;

    void NotifySeasonStartOnboardingCompleted() { OnOnboardingComplete(); }
    void NotifyShopOnboardingDismissed() { OnOnboardingComplete(); }
    void OnInfoPanelOpened() {}
    Event<> OnOnboardingComplete;  // after either

    // Set in the scene file.
    Ref<SeasonStartOnboarding> seasonStartOnboarding;
    Ref<ShopInfoClosedOnboarding> shopOnboarding;
    bool autoShowSeasonStartOnLoad = false;
    float autoShowDelaySeconds = 0.5f;

protected:
    int ExecutionOrder() const override { return -1; }
    void OnWake() override { instance = this; }
    void OnStart() override;

private:
    void ResolveSeasonStartVariantReference();
    Routine TryAutoShowSeasonStartAfterDelay();
};

// The rules on the info card, with the picture that fits the player's boosters.
class InfoPopupLayerSequence : public LayerSequence {
public:
    Ref<Image> unlockRewardsIcon;
    float delayBetweenLayers = 0.2f;  // from the one's end to the next one's start

protected:
    void OnEnable() override;
};

}
