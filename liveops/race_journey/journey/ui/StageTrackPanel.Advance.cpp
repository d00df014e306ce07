// A win is shown happening: the hop, and after the stage's last one the way through the gate. All by game time.
#include "liveops/race_journey/journey/ui/StageTrackPanel.h"
#include "engine/base/Format.h"
#include "engine/platform/Haptics.h"
#include "engine/render/Particles.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include "liveops/race_journey/journey/ui/GlimraJourneyMainPanel.h"
#include "liveops/race_journey/journey/ui/StageGateAnimator.h"
#include "liveops/race_journey/journey/ui/TrackNodeDissolve.h"

namespace GlimraJourney {

Routine StageTrackPanel::AnimateAdvanceSequence(int wins) {
    const float speed = stageGate->TransitionSpeed();
    co_await Seconds(0.25f / speed);
    tokenTrailParticle->Restart();
    SoundManager::Play("BucketMove");
    Tweens::LocalJump(playerToken, StandingPlace(wins), 55, 1, 0.5f / speed).SetEase(Ease::OutQuad).SetTarget(this);
    Tweens::PunchScale(playerToken, Vector3(0.25f), 0.3f / speed, 4, 0.5f).SetTarget(this);
    co_await Seconds(0.18f / speed);
    // The lid sinks once the player is off it, 0.18 into the jump; the 0.32 waited afterwards
    // completes the 0.5. With the first win he leaves the start place, which does not sink.
    if (wins > 1) NodeOf(wins - 1)->PlayDissolve();
    co_await Seconds(0.32f / speed);
    NodeOf(wins)->Dip(playerToken);
    // At a speed of 1.25 this is 0.104 s, just longer than the 0.09 s in which Dip presses the lid
    // down, so the count changes as the lid begins to rise.
    co_await Seconds(0.13f / speed);
    tokenTrailParticle->Stop();
    ShowCount(wins);
    Tweens::PunchScale(streakProgressText->object->Parent(), Vector3(0.2f), 0.3f / speed, 2, 0.5f).SetTarget(this);
    Haptics::Play(Haptic::Light);
    SoundManager::Play("Collect");
    // Short of the last lid the show ends here; what follows leads to the gate.
    if (wins < int(nodeObjects.size())) co_return;

    const float anticipation = endJumpPointAnticipationDuration / speed;
    UiMoves::Fade(playerTokenChrome, 0, anticipation).SetTarget(this);
    Sequence& swell = Tweens::NewSequence().Append(Tweens::Scale(playerToken, 1.1f, anticipation / 2));
    swell.Append(Tweens::Scale(playerToken, 1, anticipation / 2).SetEase(Ease::InQuad)).SetTarget(this);
    co_await Seconds(anticipation);
    // Has to precede the flight. PlayDissolve kills the node's Dip, which also scales the player
    // and may not be over yet; it would go on writing the scale that the flight sets.
    NodeOf(wins)->PlayDissolve();
    FlyToEndPoint(endJumpPointFlightDuration / speed);
    co_await Seconds(endJumpPointFlightDuration / speed);

    // Clears the panel's own tweens, the flight among them, before the player's scale is taken
    // down to 0.
    Tweens::Kill(this, true);
    Tweens::Scale(playerToken, 0, 0.05f).SetEase(Ease::InQuad).SetTarget(this);
    tokenTrailParticle->Stop();
    endJumpPoint->PlayPressAnimation();
    Haptics::Play(Haptic::Heavy);
    SoundManager::Play("SendboxButton");
    // Shorter than the wait below by a tenth, so the gate stands still again before it opens.
    Tweens::PunchPosition(stageGate->object, {10, 0, 0}, 0.9f * endJumpPointSettleDuration / speed, 12, 0.5f)
        .SetTarget(this);
    co_await Seconds(endJumpPointSettleDuration / speed);
    PassThroughGate();
}

void StageTrackPanel::FlyToEndPoint(float seconds) {
    const Vector3 from = playerToken->LocalPosition();
    const Vector3 to = playerToken->Parent()->PointToLocal(endJumpPoint->LandingPosition());
    // The control point of a curve: 45% of the way, then moved left and up. From (0, 0) to (0,
    // 400) with offsets 80 and 50 it is (-80, 230), and half-way the player is at (-40, 215).
    const Vector3 bend = glm::mix(from, to, 0.45f) + Vector3(-endJumpPointArcLeftOffset, endJumpPointArcUpOffset, 0);
    const auto place = [this, from, bend, to](float u) {
        playerToken->SetLocalPosition(glm::mix(glm::mix(from, bend, u), glm::mix(bend, to, u), u));
        // The scale is held within its two ends even if the chosen ease overshoots; the position
        // may swing past.
        playerToken->SetLocalScale(glm::mix(1.0f, endJumpPointFlightEndScale, std::clamp(u, 0.0f, 1.0f)));
    };
    tokenTrailParticle->Restart();
    Tweens::Value(0, 1, seconds, place).SetEase(endJumpPointFlightEase).SetTarget(this);
}

Routine StageTrackPanel::PassThroughGate() {
    const Ref<GlimraJourneyMainPanel> hub = GlimraJourneyMainPanel::Find();
    // Asked before the opening starts, because the dive needs the prepared rectangle to compute
    // its zoom. If the hub declines, the gate opens without a dive and the panel reports through
    // its callback instead.
    const bool isSeamless = hub->PrepareMiniGameBehindGate(*stageGate.Get());
    if (isSeamless) stageGate->PlayOpenWithFocus(focusRig, hub->GetPreparedMiniGameRect(), nullptr);
    else stageGate->PlayOpen(nullptr);
    UiMoves::Fade(hud, 0, 0.25f).SetTarget(this);
    portalVortexParticle->Restart();
    Haptics::Play(Haptic::Medium);
    SoundManager::Play("Unlock");
    while (!stageGate->IsOpen()) co_await NextFrame();
    // The loop above asks the gate itself rather than waiting a computed time, since the gate runs
    // on unscaled time and this routine on game time.
    co_await Seconds(stageGate->Timed(0.12f));

    if (isSeamless) {
        hub->CoFinishMiniGameGateTransition(this, stageGate->Timed(0.45f));
        co_return;
    }
    if (OnReachPortalComplete) OnReachPortalComplete();
    hub->Close();
}

// ---- for testers

static PerRun<std::optional<GlimraJourneyData>> debugOriginalData;

void StageTrackPanel::DEBUG_PlayGateTransition() {
    // Read once and kept, because both the replay and the completion below may change which stage
    // is the present one.
    const int stage = StageIndex();
    Journey().currentData.stageRewardsClaimed.at(size_t(stage)) = false;
    ReplayLastWin(stage);
    Journey().CompleteStage(stage);
}

void StageTrackPanel::DEBUG_PlayGateTransitionNoSave() {
    GlimraJourneyData& data = Journey().currentData;
    // A repeated run starts again from the first copy, so the changes of several runs do not add
    // up and the copy stays the state from before the first.
    if (*debugOriginalData) data = **debugOriginalData;
    else *debugOriginalData = data.Clone();
    GlimraJourneyManager::SuppressSave = true;
    const int stage = StageIndex();
    data.CompleteStage(stage);
    data.stageRewardsClaimed.at(size_t(stage)) = false;
    data.miniGameState = MiniGameSaveData(stage, MiniGameLogic::GenerateBoard(Journey().config, Random::Stream()));
    ReplayLastWin(stage);
    // If the panel is not showing after the replay, the changed data is undone at once instead of
    // waiting for a later close.
    if (!object->IsActiveSelf()) RestoreDebugDataBackup();  // not one of the journey's days
}

void StageTrackPanel::ReplayLastWin(int stage) {
    GlimraJourneyData& data = Journey().currentData;
    data.currentStageIndex = stage;
    // A full count is what makes Open with animateAdvance go all the way: for a stage of 5 it lays
    // out 4 wins, hops to the fifth lid and goes on to the gate.
    data.currentStreakInStage = Journey().WinsNeeded(stage);
    data.isOptedIn = true;
    // The end can be moved later by this, but not earlier.
    data.eventEndTime = std::max(data.eventEndTime, Journey().GetScheduleEndTimeUnix());
    GlimraJourneyMainPanel::Find()->OpenTrackForStage(stage, true, nullptr, ImpressionTrigger::Manual);
}

void StageTrackPanel::RestoreDebugDataBackup() {
    // Taken out of its store first, so a second call finds nothing and returns without touching
    // data that has changed since.
    const std::optional<GlimraJourneyData> original = std::exchange(*debugOriginalData, std::nullopt);
    if (!original || !GlimraJourneyManager::instance) return;
    GlimraJourneyManager::SuppressSave = false;
    Journey().currentData = *original;
    // Listeners are told last, when the original data is already in place.
    Journey().onDataUpdate(*original);
}

}
