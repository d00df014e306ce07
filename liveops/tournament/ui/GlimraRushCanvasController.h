#pragma once
#include "liveops/foundation/IMainMenuFeature.h"
#include "liveops/tournament/GlimraRushManager.h"

class Popup;

namespace GlimraRush {

class GlimraRushFinishedPopup;
class GlimraRushInfoPopup;
class GlimraRushOnboarding;
class GlimraRushPersonalProgressPopup;
class GlimraRushPopup;
class GlimraRushProgressRewards;
class GlimraRushRewardPopup;
class GlimraRushStartOnboardingPopup;

// Opens the tournament's popups, one at a time: for its button, and by itself when a season has ended or the first
// win asks for the tutorial. Part of the main menu; its object stays on.
class GlimraRushCanvasController : public Component, public IMainMenuFeature {
public:
    static GlimraRushCanvasController* Find();  // none outside the menu

    void Open(ImpressionTrigger trigger);  // whatever fits the season
    void OpenStartOnboardingPopup();
    void OpenMainPopup(ImpressionTrigger trigger);
    void OpenTutorial();
    void OpenOnboardingPopupAfterInfo();
    void OpenRewardPopup();
    void OpenPersonalProgressPopup();
    void OpenFinishedPopup();
    void OpenProgressRewardsPopup();
    void Close();
    void CheckGlimraRush();  // on arriving at the menu

    bool IsTutorialUiActive() const;
    bool IsGlimraRushUiOpen() const;

    MenuFeature Feature() const override { return MenuFeature::Rush; }
    bool IsShowingOnMainMenu() const override { return IsGlimraRushUiOpen(); }
    void CheckOnMainMenu() override { CheckGlimraRush(); }
    bool ShouldBlockMainMenuPlay() const override;

    // Set in the scene file.
    Ref<GlimraRushPopup> rushPopup;
    Ref<GlimraRushInfoPopup> infoPopup;
    Ref<GlimraRushRewardPopup> rewardPopup;
    Ref<GlimraRushPersonalProgressPopup> personalProgressPopup;
    Ref<GlimraRushProgressRewards> progressRewardsPopup;
    Ref<GlimraRushFinishedPopup> finishedPopup;
    Ref<GlimraRushStartOnboardingPopup> startOnboardingPopup;
    Ref<GlimraRushOnboarding> onboardingPopup;
    Ref<Object> backgroundRaycastBlocker;

protected:
    void OnStart() override;
    void OnDisable() override;

private:
    std::vector<Component*> Popups() const;
    void Show(Component* popup);
    void FadeOut();
    template <class AnyPopup> void Begin(const Ref<AnyPopup>& popup) {
        Show(popup.Get());
        popup->Initialize();
    }
    void SyncInput();
    void OnDataUpdate(const GlimraRushData& data);
    Routine PresentInTurn();
    void StartHydrationWait();
    Routine WaitForTutorialState();

    Routine check;  // a new one replaces it
    Routine hydrationWait;
};

// Keeps the player from playing on until the tournament has explained itself, and while one of its popups is open.
class GlimraRushMainMenuTutorialGate {
public:
    static bool IsFirstWinTutorialPending(const GlimraRushData& data);
    static bool IsTutorialDue();  // pending, in a running season
    static bool ShouldBlockMainMenuPlay();
    static void SetForceBlockPlay(bool block);
    static void RefreshMainMenuPlayButton();
};

}
