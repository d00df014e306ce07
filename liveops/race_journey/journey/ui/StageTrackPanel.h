#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Event.h"
#include "engine/tween/Ease.h"
#include "game/flow/Panel.h"

class LocalizedText;
class Particles;

namespace GlimraJourney {

class EndJumpPoint;
class GlimraJourneyStageOnboarding;
class StageGateAnimator;
class TrackNodeDissolve;

// The way over the water: a place for each lid from the first to the last, and how large these two are.
struct LidRoute {
    std::vector<Vector2> places;
    float nearScale = 1, farScale = 1;
};

// A stage of the journey, from the template Journey/Track: a lid on the water for each win that it needs, the player on
// the last one won, and the gate at the end. It keeps no progress: each opening reads the manager.
class StageTrackPanel : public Panel {
public:
    // With animateAdvance the last win is shown happening; one that completes the stage leads on through the gate.
    // The callback is for a gate that has no cards behind it.
    void Open(bool animateAdvance, Callback<void()> onPortalReached = nullptr);
    void Close();  // at any moment; doors and view are back home afterwards
    int TargetStageIndex() const { return targetStageIndex; }
    void SetTargetStageIndex(int index) { targetStageIndex = index; }

    Event<> OnPlayPressed, OnClosePressed;

    // For testers: the stage's last win once more. What the second one changes is undone when the hub closes.
    void DEBUG_PlayGateTransition();
    void DEBUG_PlayGateTransitionNoSave();
    static void RestoreDebugDataBackup();

    // Set in the templates. Seconds and pixels.
    int targetStageIndex = -1;  // −1: the journey's present stage
    std::vector<LidRoute> routes;  // from the shortest on: the first that has room for all lids is taken
    const Template* nodeForm = nullptr;
    Ref<Object> nodeParent, playerToken, focusRig;
    Ref<TrackNodeDissolve> startNodePosition;
    Ref<LocalizedText> stageTitleText;
    Ref<Label> streakProgressText, tapToPlayText;
    Ref<CanvasGroup> playerTokenChrome, hud;  // the tag above the player; header and counter
    Ref<Particles> tokenTrailParticle, portalVortexParticle;
    Ref<EndJumpPoint> endJumpPoint;
    Ref<StageGateAnimator> stageGate;
    Ref<Button> playButton, closeButton;
    Ref<GlimraJourneyStageOnboarding> stageOnboarding;
    float playerTokenChromeFadeInDuration = 0.35f, playerTokenChromeFadeInDelay = 0.45f;
    float endJumpPointAnticipationDuration = 0.2f, endJumpPointFlightDuration = 0.58f;
    float endJumpPointFlightEndScale = 0.38f, endJumpPointSettleDuration = 0.65f;
    float endJumpPointArcLeftOffset = 80, endJumpPointArcUpOffset = 50;
    Ease endJumpPointFlightEase = Ease::InOutQuad;
    float tapToPlayShowDelay = 1, tapToPlayFadeDuration = 0.25f;
    float introPlatformDuration = 0.35f, introPlatformStagger = 0.07f;

protected:
    void OnWake() override;

private:
    int StageIndex() const;
    void StopMoving();
    void MakeNodes(int count);
    void SetupTrack(int wins);
    TrackNodeDissolve* NodeOf(int wins) const;  // where the player stands with so many
    Vector3 StandingPlace(int wins) const;
    void ShowCount(int wins);
    void PlayIntroReveal(int wins);
    void ShowButtons(bool areShown);
    void Invite(int wins);
    void OnPlayClicked();
    void OnCloseClicked() { OnClosePressed(); }

    Routine AnimateAdvanceSequence(int wins);
    void FlyToEndPoint(float seconds);
    Routine PassThroughGate();
    void ReplayLastWin(int stage);

    std::vector<Ref<TrackNodeDissolve>> nodeObjects;  // the first is reached by the first win
    Callback<void()> OnReachPortalComplete;
};

}
