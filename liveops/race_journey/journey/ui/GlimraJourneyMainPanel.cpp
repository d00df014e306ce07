#include "liveops/race_journey/journey/ui/GlimraJourneyMainPanel.h"
#include "app/menu/MainMenu.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Likeness.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/ui/RewardFlight.h"
#include "liveops/race_journey/journey/ui/GlimraJourneyPopups.h"
#include "liveops/race_journey/journey/ui/GlimraJourneyRewardClaimPanel.h"
#include "liveops/race_journey/journey/ui/MiniGamePanel.h"
#include "liveops/race_journey/journey/ui/StageGateAnimator.h"
#include "liveops/race_journey/journey/ui/StageTrackPanel.h"

TYPE_TABLE(GlimraJourney::GlimraJourneyViews, Component, FIELD(stageTrackPanels), FIELD(miniGamePanel),
    FIELD(rewardClaimPanel), FIELD(startPopup), FIELD(failPopup), FIELD(nextStagePopup), FIELD(infoPopup));
TYPE_TABLE(GlimraJourney::GlimraJourneyMainPanel, Component, FIELD(viewsForm), FIELD(canvasBackdrop));

namespace GlimraJourney {

using Arbiter = MainMenuPopupCollision;
using Status = GlimraJourneyManager::LevelStatus;

constexpr ImpressionTrigger Automatic = ImpressionTrigger::Automatic;

static bool CanPresentJourneyUi() {
    return GlimraJourneyManager::instance && Journey().IsFeatureAvailable() && !Journey().IsRunOver();
}

// The cards come first: they may be standing in a track's gate.
void GlimraJourneyViews::HideAllSubPanels() {
    miniGamePanel->Close();
    for (StageTrackPanel* track : stageTrackPanels) track->Close();
    rewardClaimPanel->Close();
    startPopup->Close();
    failPopup->Close();
    nextStagePopup->Close();
    infoPopup->Active(false);
}

// ---- life

GlimraJourneyMainPanel* GlimraJourneyMainPanel::Find() {
    return dynamic_cast<GlimraJourneyMainPanel*>(Arbiter::Find(MenuFeature::Journey));
}

void GlimraJourneyMainPanel::OnStart() {
    if (GlimraJourneyManager::instance) Journey().onDataUpdate.Add(this, &GlimraJourneyMainPanel::OnDataUpdate);
}

void GlimraJourneyMainPanel::OnDestroy() {
    if (GlimraJourneyManager::instance) Journey().onDataUpdate.Remove(this, &GlimraJourneyMainPanel::OnDataUpdate);
    StageTrackPanel::RestoreDebugDataBackup();
}

// Its days may begin, or a server tell the time, only while the menu is open.
void GlimraJourneyMainPanel::OnDataUpdate(const GlimraJourneyData&) {
    if (!CanPresentJourneyUi()) {
        if (IsUiOpenOrFading()) Close();
        hasMissedItsTurn = true;
    } else if (hasMissedItsTurn && Journey().CurrentTimeStampUTCNow()) CheckGlimraJourney();
}

GlimraJourneyViews& GlimraJourneyMainPanel::Views() {
    if (views) return *views.Get();
    views = Need(viewsForm).Create(object)->Get<GlimraJourneyViews>();
    for (StageTrackPanel* track : views->stageTrackPanels) {
        track->OnPlayPressed.Add(this, &GlimraJourneyMainPanel::Close);
        track->OnClosePressed.Add(this, &GlimraJourneyMainPanel::Close);
    }
    return *views.Get();
}

// ---- by itself

// Once it has had its turn nothing more opens by itself, so cards that were put aside keep nobody waiting.
bool GlimraJourneyMainPanel::WantsToOpenOnMainMenu() const {
    if (hasHadItsTurn || !CanPresentJourneyUi()) return false;
    return Journey().currentData.HasPendingVaultContent() || Journey().ShouldShowIntroPopup() ||
           HasPendingLevelResultPresentation();
}

bool GlimraJourneyMainPanel::HasPendingLevelResultPresentation() const {
    return CanPresentJourneyUi() && Journey().HasPendingLevelResultPresentation();
}

bool GlimraJourneyMainPanel::TryPresentPendingLevelResultImmediate() {
    if (!HasPendingLevelResultPresentation() || Arbiter::IsAnotherShowing(MenuFeature::Journey)) return false;
    deferredCheck.Stop();
    hasHadItsTurn = true;
    PresentPendingLevelResult();
    return true;
}

void GlimraJourneyMainPanel::CheckGlimraJourney() {
    if (!CanPresentJourneyUi()) {
        Close();
        hasMissedItsTurn = true;
        return;
    }
    hasMissedItsTurn = !Journey().CurrentTimeStampUTCNow();
    deferredCheck.Stop();
    hasHadItsTurn = false;
    deferredCheck = CoDeferredCheckGlimraJourney();
}

Routine GlimraJourneyMainPanel::CoDeferredCheckGlimraJourney() {
    constexpr int MostWaits = 150;  // half a minute
    for (int waits = 0; waits < MostWaits && Arbiter::ShouldDeferGlimraJourneyOnMainMenu(); waits++)
        co_await Seconds(0.2f);
    do co_await NextFrame();
    while (Arbiter::IsAnotherShowing(MenuFeature::Journey) || RewardFlight::IsUnderWay());  // of the run before
    hasHadItsTurn = true;
    CheckGlimraJourneyInternal();
}

void GlimraJourneyMainPanel::CheckGlimraJourneyInternal() {
    if (!CanPresentJourneyUi()) return;
    if (Journey().IsAllStagesCompleted()) {
        Journey().ClearPendingLevelResultPresentation();
        if (IsUiOpenOrFading()) Close();
    } else if (IsUiOpenOrFading()) Journey().ClearPendingLevelResultPresentation();  // the player was quicker
    else if (HasPendingLevelResultPresentation()) PresentPendingLevelResult();
    else if (Journey().currentData.HasPendingMiniGame()) OpenMiniGame(Automatic);
    else if (Journey().ShouldShowIntroPopup()) OpenIntroPopup();
}

void GlimraJourneyMainPanel::PresentPendingLevelResult() {
    const GlimraJourneyData& data = Journey().currentData;
    const Status status = Journey().LastLevelStatus();
    if (data.HasUnclaimedMiniGameReward()) OpenRewardClaim(Automatic, status == Status::None);
    else if (status == Status::Win) OpenTrack(true, nullptr, Automatic);
    else if (data.HasPendingMiniGame()) OpenMiniGame(Automatic);
    else OpenFailPopup(Automatic);
    Journey().ClearPendingLevelResultPresentation();
}

// ---- showing and hiding

bool GlimraJourneyMainPanel::IsUiOpenOrFading() const { return Need<CanvasGroup>(this).alpha > 0.01f; }
bool GlimraJourneyMainPanel::IsClaimShowing() const { return views && views->rewardClaimPanel->object->IsActiveSelf(); }

void GlimraJourneyMainPanel::SetCanvasVisible(bool isVisible) {
    const Ref group = Get<CanvasGroup>();
    Tweens::Kill(group);
    group->alpha = isVisible ? 1 : 0;
    group->interactable = group->blocksTouches = isVisible;
    canvasBackdrop->SetActive(isVisible);
    if (views) views->HideAllSubPanels();
}

bool GlimraJourneyMainPanel::BeginView(ImpressionTrigger trigger) {
    if (!CanPresentJourneyUi()) return false;
    SetCanvasVisible(true);
    GlimraJourneyLiveOpsAnalytics::TrackImpression(trigger);
    return true;
}

void GlimraJourneyMainPanel::Close() {
    deferredCheck.Stop();
    hasHadItsTurn = true;
    hasMissedItsTurn = false;
    if (IsUiOpenOrFading()) LeaveFadingLikeness(object, 0.2f);
    SetCanvasVisible(false);
    StageTrackPanel::RestoreDebugDataBackup();
    Arbiter::NotifyGlimraJourneyMainPanelFullyClosed();
}

// ---- from the invitation to the track

void GlimraJourneyMainPanel::OpenStartPopup(ImpressionTrigger trigger) {
    if (BeginView(trigger)) Views().startPopup->Open([this] { Join(); }, [this] { Close(); });
}

// Without a trusted clock a track would promise wins that don't count.
void GlimraJourneyMainPanel::AskToConnect() {
    Close();
    MainMenu::instance->ShowInfoText(Texts::Find("UIs", "Connect to the internet to join"));
}

void GlimraJourneyMainPanel::Join() {
    Journey().OptIn();
    if (!Journey().currentData.isOptedIn) return AskToConnect();
    if (Journey().ShouldShowInfoPopup()) OpenInfoPopup([this] { OpenPlainTrack(); }, Automatic);
    else OpenPlainTrack();
}

void GlimraJourneyMainPanel::OpenInfoPopup(Callback<void()> onFinished, ImpressionTrigger trigger) {
    if (!BeginView(trigger)) return;
    Views().infoPopup->Open([this, onFinished] {
        if (onFinished) onFinished();
        else Close();
        Journey().MarkInfoPopupSeen();
    });
}

void GlimraJourneyMainPanel::OpenTrack(
    bool animateAdvance, Callback<void()> onPortalReached, ImpressionTrigger trigger) {
    if (!CanPresentJourneyUi()) return Close();
    if (!Journey().CurrentTimeStampUTCNow() && !OfferPopupTime::IsTrustedTimeOnItsWay()) return AskToConnect();
    OpenTrackForStage(Journey().currentData.currentStageIndex, animateAdvance, std::move(onPortalReached), trigger);
}

void GlimraJourneyMainPanel::OpenTrackForStage(
    int stageIndex, bool animateAdvance, Callback<void()> onPortalReached, ImpressionTrigger trigger) {
    const bool fadesIn = !IsUiOpenOrFading();
    if (!BeginView(trigger)) return;
    GetTrackPanelForStage(stageIndex)->Open(animateAdvance, std::move(onPortalReached));
    if (!fadesIn) return;
    const Ref group = Get<CanvasGroup>();
    group->alpha = 0.05f;                       // which counts as open
    UiMoves::Fade(group, 1, 0.2f).SetUnscaled();
}

StageTrackPanel* GlimraJourneyMainPanel::GetTrackPanelForStage(int stageIndex) {
    return Views().stageTrackPanels.at(size_t(std::clamp(stageIndex, 0, StageCount - 1)));
}

StageTrackPanel* GlimraJourneyMainPanel::GetCurrentStageTrackPanel() {
    return GetTrackPanelForStage(Journey().currentData.currentStageIndex);
}

void GlimraJourneyMainPanel::OpenFailPopup(ImpressionTrigger trigger) {
    if (BeginView(trigger)) Views().failPopup->Open([this] { OpenPlainTrack(); }, [this] { Close(); });
}

// ---- through the gate

bool GlimraJourneyMainPanel::PrepareMiniGameBehindGate(const StageGateAnimator& gate) {
    return Views().miniGamePanel->PrepareForGateView(gate);
}

RectTransform* GlimraJourneyMainPanel::GetPreparedMiniGameRect() {
    return RectTransform::Of(Views().miniGamePanel->object);
}

float GlimraJourneyMainPanel::GetPreparedMiniGameGateScale() { return Views().miniGamePanel->LastGatePreviewScale; }

Routine GlimraJourneyMainPanel::CoFinishMiniGameGateTransition(Ref<StageTrackPanel> track, float settleSeconds) {
    Views().miniGamePanel->ClaimFullscreenAfterDive([this] { HandleMiniGameCompleted(); }, [this] { Close(); });
    GlimraJourneyLiveOpsAnalytics::TrackImpression(Automatic);
    track->stageGate->PrepareDoorsAsOverlay(object);
    const Ref<Tween> fade = &track->stageGate->FadeOutDoors(settleSeconds);
    while (fade) co_await NextFrame();
    if (track->stageGate->IsOpen()) track->Close();  // else it was closed, or opened anew, meanwhile
}

// ---- the cards and their reward

void GlimraJourneyMainPanel::OpenMiniGame(ImpressionTrigger trigger) {
    if (BeginView(trigger)) Views().miniGamePanel->Open([this] { HandleMiniGameCompleted(); }, [this] { Close(); });
}

void GlimraJourneyMainPanel::OpenRewardClaim(ImpressionTrigger trigger, bool isColdRecovery) {
    if (IsClaimShowing()) return;
    const bool isOverCards = views && views->miniGamePanel->object->IsActiveSelf();
    if (!BeginView(trigger) || !Journey().currentData.miniGameState) return Close();
    if (isOverCards) Views().miniGamePanel->StayUntilCovered();
    Views().rewardClaimPanel->object->SetAsLastSibling();
    const MiniGameSaveData& game = *Journey().currentData.miniGameState;
    Views().rewardClaimPanel->Open(
        game.wonRewardCoins, game.wonRewardBoosterType, game.wonRewardBoosterAmount,
        [this, stage = game.stageIndex] { OnRewardClaimed(stage); }, isColdRecovery);
}

void GlimraJourneyMainPanel::OnRewardClaimed(int stageIndex) {
    // There is no next stage, or the run has ended under the claim.
    if (!CanPresentJourneyUi() || !Journey().currentData.IsUnderWay()) Close();
    else OpenNextStagePopup(stageIndex, Journey().GetCurrentStageTargetWins(), Automatic);
}

void GlimraJourneyMainPanel::OpenNextStagePopup(
    int completedStageIndex, int nextStageReqWins, ImpressionTrigger trigger) {
    if (!BeginView(trigger)) return;
    Views().nextStagePopup->Open(
        completedStageIndex, nextStageReqWins, [this] { OpenPlainTrack(); }, [this] { Close(); });
}

}
