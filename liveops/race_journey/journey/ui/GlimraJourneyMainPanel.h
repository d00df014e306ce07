#pragma once
#include "liveops/foundation/IMainMenuFeature.h"
#include "liveops/race_journey/journey/GlimraJourneyLiveOpsAnalytics.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"

class Panel;

namespace GlimraJourney {

class GlimraJourneyFailPopup;
class GlimraJourneyInfoPopup;
class GlimraJourneyNextStagePopup;
class GlimraJourneyRewardClaimPanel;
class GlimraJourneyStartPopup;
class MiniGamePanel;
class StageGateAnimator;
class StageTrackPanel;

// All screens of the hub, from the template Journey/Views.
class GlimraJourneyViews : public Component {
public:
    void HideAllSubPanels();

    std::vector<Ref<StageTrackPanel>> stageTrackPanels;  // by stage
    Ref<MiniGamePanel> miniGamePanel;
    Ref<GlimraJourneyRewardClaimPanel> rewardClaimPanel;
    Ref<GlimraJourneyStartPopup> startPopup;
    Ref<GlimraJourneyFailPopup> failPopup;
    Ref<GlimraJourneyNextStagePopup> nextStagePopup;
    Ref<GlimraJourneyInfoPopup> infoPopup;
};

// The journey's hub on the main menu: decides which of its screens shows, and leads from one to the next. Every way
// out ends in Close. Its object stays on; the screens are made when one is first needed.
class GlimraJourneyMainPanel : public Component, public IMainMenuFeature {
public:
    static GlimraJourneyMainPanel* Find();  // none outside the menu

    void CheckGlimraJourney();  // presents what is due, as soon as the menu is free
    bool IsUiOpenOrFading() const;
    void Close();

    // None of them opens while the journey isn't available.
    void OpenStartPopup(ImpressionTrigger trigger);
    void OpenIntroPopup() { OpenStartPopup(ImpressionTrigger::Automatic); }
    void OpenInfoPopup(Callback<void()> onFinished, ImpressionTrigger trigger);
    void OpenTrack(bool animateAdvance, Callback<void()> onPortalReached, ImpressionTrigger trigger);
    void OpenTrackForStage(
        int stageIndex, bool animateAdvance, Callback<void()> onPortalReached, ImpressionTrigger trigger);
    void OpenMiniGame(ImpressionTrigger trigger);
    void OpenRewardClaim(ImpressionTrigger trigger, bool isColdRecovery);
    void OpenFailPopup(ImpressionTrigger trigger);
    void OpenNextStagePopup(int completedStageIndex, int nextStageReqWins, ImpressionTrigger trigger);
    StageTrackPanel* GetTrackPanelForStage(int stageIndex);
    StageTrackPanel* GetCurrentStageTrackPanel();

    // From a track through its gate to the cards.
    bool PrepareMiniGameBehindGate(const StageGateAnimator& gate);
    RectTransform* GetPreparedMiniGameRect();
    float GetPreparedMiniGameGateScale();
    Routine CoFinishMiniGameGateTransition(Ref<StageTrackPanel> track, float settleSeconds);

    MenuFeature Feature() const override { return MenuFeature::Journey; }
    bool IsShowingOnMainMenu() const override { return IsUiOpenOrFading(); }
    bool WantsToOpenOnMainMenu() const override;
    void CheckOnMainMenu() override { CheckGlimraJourney(); }
    bool HasPendingLevelResultPresentation() const override;
    bool TryPresentPendingLevelResultImmediate() override;

    // Set in the scene file.
    const Template* viewsForm = nullptr;
    Ref<Object> canvasBackdrop;

protected:
    void OnStart() override;
    void OnDestroy() override;

private:
    GlimraJourneyViews& Views();
    Routine CoDeferredCheckGlimraJourney();
    void CheckGlimraJourneyInternal();
    void PresentPendingLevelResult();
    bool IsClaimShowing() const;
    bool BeginView(ImpressionTrigger trigger);
    void SetCanvasVisible(bool isVisible);
    void OpenPlainTrack() { OpenTrack(false, nullptr, ImpressionTrigger::Automatic); }
    void Join();
    void AskToConnect();
    void HandleMiniGameCompleted() { OpenRewardClaim(ImpressionTrigger::Automatic, false); }
    void OnRewardClaimed(int stageIndex);
    void OnDataUpdate(const GlimraJourneyData& data);

    Ref<GlimraJourneyViews> views;
    Routine deferredCheck;
    bool hasHadItsTurn = false;  // in this visit to the menu
    bool hasMissedItsTurn = false;  // as there was no journey then, or no trusted clock to invite by
};

}
