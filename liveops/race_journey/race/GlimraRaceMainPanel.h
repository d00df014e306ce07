#pragma once
#include "engine/base/Event.h"
#include "liveops/foundation/IMainMenuFeature.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"

class LocalizedText;

namespace GlimraRace {

class FindingPlayers;
class Progress;

// One look of the hub, from the template Race/Old or Race/New: all its popups, and the buttons on them.
class GlimraRaceLayout : public Component {
public:
    std::vector<Object*> Popups() const;

    Ref<Object> startPopup, introductionPanel, failPanel, cooldownPopup;
    Ref<FindingPlayers> findingPlayers;
    Ref<Progress> progress;
    Ref<Label> startPopupPrizeText, failTimerText, cooldownTimerText;
    Ref<LocalizedText> startPopupBeatAmountText, introPlayerCountText, introPrizeAmountText, introDescrText;
    std::vector<Ref<Object>> introAnimateObjs;
    std::vector<Ref<Button>> closeButtons;
    Ref<Button> startButton, introButton, findingButton, trackButton, continueButton, infoButton, claimButton;
};

// The race's hub on the main menu: shows what a level has done to the race, lets the player join, hands over the
// prize. Its object stays on and fades; the layout of this player's group is made when it is first needed.
class GlimraRaceMainPanel : public Component, public IMainMenuFeature {
public:
    static GlimraRaceMainPanel* Find();  // none outside the menu

    void CheckGlimraRace();  // presents what is due, as soon as the menu is free
    void Open(ImpressionTrigger trigger);
    void Close();
    bool IsGlimraRaceUiOpenOrFading() const;

    // Its buttons.
    void OnPressStart();
    void StartRace();  // on from the introduction
    void ShowIntroFromProgress() { ShowIntroduction(true); }
    void OnFindingTap();
    void OnProgressTap();
    void OnProgressClaim();

    MenuFeature Feature() const override { return MenuFeature::Race; }
    bool IsShowingOnMainMenu() const override { return IsGlimraRaceUiOpenOrFading(); }
    bool WantsToOpenOnMainMenu() const override;
    void CheckOnMainMenu() override { CheckGlimraRace(); }

    // For testers.
    void DebugOpenPanel() { Open(ImpressionTrigger::Manual); }
    void DebugClosePanel() { Close(); }
    void DebugOpenStartPopup();
    void DebugCloseStartPopup();
    void DebugOpenIntroductionPopup();
    void DebugCloseIntroductionPopup();
    void DebugOpenProgressPopup();
    void DebugCloseProgressPopup();
    void DebugOpenFailPopup();
    void DebugCloseFailPopup();
    void DebugOpenCooldownPopup();
    void DebugCloseCooldownPopup();
    void DebugCloseAllPopups() { CloseAllPopups(); }

    // Set in the scene file.
    const Template *oldRoot = nullptr, *newRoot = nullptr;
    bool fallbackIsGroupB = false;
    Ref<Object> canvasBackdrop;
    float overlayFadeInDuration = 0.3f, overlayFadeOutDuration = 0.3f;

protected:
    void OnStart() override;
    void OnLateFrame() override;

private:
    GlimraRaceLayout& Layout();
    void Bind();
    Routine DeferredCheck();
    void CheckGlimraRaceInternal();
    void AdvanceProgress();
    void PresentFailure();
    void ShowStartPopup();
    void ShowStartOrCooldown();
    void ShowCountdown(Object* popup);
    void ShowSecondsLeft(int seconds);
    void ShowIntroduction(bool showProgressAfter);
    void ShowProgress(bool advance);
    void ShowTrack();
    void OnTrackTap();
    void OnClaimShown();
    void OnTimerUpdate(int seconds);
    void OnDataUpdate(const GlimraRaceData& data);
    void CloseForAvailabilityLoss();
    void CloseAllPopups();
    void Hide(Ref<Object> GlimraRaceLayout::* popup);
    void SetAlpha(float target, Callback<void()> onComplete = nullptr);

    Ref<GlimraRaceLayout> layout;
    Ref<Tween> introSequence, openCloseTween;
    Routine deferredCheck;
    bool showProgressAfterIntro = false;
    bool hasMissedItsTurn = false;  // in this visit to the menu, as no race could be joined
};

}
