/*
 * Lays out a stage as a row of lids and puts the player on the one that matches the manager's win
 * count. Open stops whatever an earlier showing left running, makes the lids, sets them to a still
 * state, and then starts either the intro or the hop. Invite afterwards hands the track to the
 * player by showing buttons, tag and hint. Places are counted by wins throughout: 0 is the start,
 * 1 the first lid. Tweens on the panel's own parts carry the panel as target, while the lids stop
 * theirs themselves when SetupTrack resets them.
 */
#include "liveops/race_journey/journey/ui/StageTrackPanel.h"
#include "app/menu/MainMenu.h"
#include "app/menu/MainMenuFakeBallAnimation.h"
#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include "liveops/race_journey/journey/GlimraJourneyLocalization.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"
#include "liveops/race_journey/journey/ui/GlimraJourneyOnboardings.h"
#include "liveops/race_journey/journey/ui/StageGateAnimator.h"
#include "liveops/race_journey/journey/ui/TrackNodeDissolve.h"
#include <algorithm>
#include <cmath>

RECORD_TABLE(GlimraJourney::LidRoute, FIELD(places), FIELD(nearScale), FIELD(farScale));
TYPE_TABLE(GlimraJourney::StageTrackPanel, Panel, FIELD(targetStageIndex), FIELD(routes), FIELD(nodeForm),
    FIELD(nodeParent), FIELD(playerToken), FIELD(focusRig), FIELD(startNodePosition), FIELD(stageTitleText),
    FIELD(streakProgressText), FIELD(tapToPlayText), FIELD(playerTokenChrome), FIELD(hud), FIELD(tokenTrailParticle),
    FIELD(portalVortexParticle), FIELD(endJumpPoint), FIELD(stageGate), FIELD(playButton), FIELD(closeButton),
    FIELD(stageOnboarding), FIELD(playerTokenChromeFadeInDuration), FIELD(playerTokenChromeFadeInDelay),
    FIELD(endJumpPointAnticipationDuration), FIELD(endJumpPointFlightDuration), FIELD(endJumpPointFlightEndScale),
    FIELD(endJumpPointSettleDuration), FIELD(endJumpPointArcLeftOffset), FIELD(endJumpPointArcUpOffset),
    FIELD(endJumpPointFlightEase), FIELD(tapToPlayShowDelay), FIELD(tapToPlayFadeDuration),
    FIELD(introPlatformDuration), FIELD(introPlatformStagger));

namespace GlimraJourney {

using Words = GlimraJourneyLocalization;

void StageTrackPanel::OnWake() {
    playButton->onClick.Add(this, &StageTrackPanel::OnPlayClicked);
    closeButton->onClick.Add(this, &StageTrackPanel::OnCloseClicked);
}

int StageTrackPanel::StageIndex() const {
    return targetStageIndex >= 0 ? targetStageIndex : Journey().currentData.currentStageIndex;
}

// ---- opening and closing

void StageTrackPanel::Open(bool animateAdvance, Callback<void()> onPortalReached) {
    OnReachPortalComplete = std::move(onPortalReached);
    Active(true);
    StopMoving();
    const int needed = Journey().WinsNeeded(StageIndex());
    // A streak beyond the stage's need counts as full: 7 wins of 5 become 5. NodeOf relies on
    // this, as it does not check its range.
    const int wins = std::clamp(Journey().currentData.currentStreakInStage, 0, needed);
    // With no win there is no hop to show, and the track is set up as it stands.
    const bool advances = animateAdvance && wins > 0;
    MakeNodes(needed);
    // One win back when the hop is to be shown, so that AnimateAdvanceSequence has the last step
    // left to play.
    SetupTrack(advances ? wins - 1 : wins);

    if (advances) AnimateAdvanceSequence(wins);
    if (!animateAdvance) PlayIntroReveal(wins);
    // After the last win nobody is invited: the buttons stay hidden while the sequence goes on to
    // the gate. The tag is shown at once, because that sequence fades it out before the flight.
    if (advances && wins == needed) playerTokenChrome->alpha = 1;
    else if (animateAdvance || StageIndex() != 0 || !stageOnboarding->TryStart([this, wins] { Invite(wins); }))
        Invite(wins);
}

void StageTrackPanel::Close() {
    if (!object->IsActiveSelf()) return;
    StopMoving();
    Active(false);
}

void StageTrackPanel::StopMoving() {
    // Routines stop before the tweens, or one of them could start a new tween after the kill.
    StopAllRoutines();
    Tweens::Kill(this, true);
    tokenTrailParticle->Stop();
    stageOnboarding->HideImmediate();
    stageGate->ResetClosed();
    endJumpPoint->ResetInitialState();
    // The way through the gate fades the header out, and a reopened track needs it back.
    group()->alpha = hud->alpha = 1;
}

// ---- the layout

// However many the settings ask for; the nearer ones lie in front. More than the longest route has room for are smaller.
void StageTrackPanel::MakeNodes(int count) {
    // Route, places and sizes follow from the count alone, so lids made for the same number can
    // stay; SetupTrack refreshes their state.
    if (count == int(nodeObjects.size())) return;
    for (TrackNodeDissolve* node : std::exchange(nodeObjects, {})) node->object->DestroyNow();
    const auto roomy =
        std::ranges::find_if(routes, [count](const LidRoute& each) { return int(each.places.size()) >= count; });
    // If no route is long enough the last one is taken, so there must be at least one.
    const LidRoute& route = roomy != routes.end() ? *roomy : routes.back();
    const std::vector<Vector2>& places = route.places;
    // With 8 places and 10 lids each lid is made at 0.8 of its size; with enough places it stays
    // 1.
    const float size = std::min(1.0f, float(places.size()) / float(count));
    for (int i = 0; i < count; i++) {
        // The lids are spread evenly from the first place to the last. A single one goes to the
        // middle, which also avoids dividing by zero.
        const float share = count > 1 ? float(i) / float(count - 1) : 0.5f;
        float along = share * float(places.size() - 1);
        // 4 lids on 5 places fall at 0, 1.33, 2.67 and 4 and are rounded to 0, 1, 3 and 4. While
        // there are no more lids than places the steps are at least 1, so no two round to the same
        // place.
        if (size == 1) along = std::round(along);  // in a place of its own, so that none hides another
        // The last lid lies exactly on the last place, which has no leg after it. The cap makes it
        // the end of the leg before, so a route needs two places or more.
        const size_t leg = std::min(size_t(along), places.size() - 2);
        Object* node = Need(nodeForm).Create(nodeParent);
        node->name = Format("TrackNode{0}", i + 1);
        node->SetAsFirstSibling();
        node->SetLocalPosition({glm::mix(places[leg], places[leg + 1], along - float(leg)), 0});
        node->SetLocalScale(size * glm::mix(route.nearScale, route.farScale, share));
        nodeObjects.push_back(node->Get<TrackNodeDissolve>());
        nodeObjects.back()->numberText->SetText(std::to_string(i + 1));
    }
}

TrackNodeDissolve* StageTrackPanel::NodeOf(int wins) const {
    return wins > 0 ? nodeObjects[size_t(wins - 1)] : startNodePosition;
}

Vector3 StageTrackPanel::StandingPlace(int wins) const {
    constexpr float aboveLid = 64;
    // The player gets this as his own local position, so lids, start place and player must share
    // one coordinate frame.
    return NodeOf(wins)->object->LocalPosition() + Vector3(0, aboveLid, 0);
}

void StageTrackPanel::SetupTrack(int wins) {
    stageTitleText->SetKey(Words::TableName, Words::StageKey(Words::ClampStageNumber(StageIndex() + 1)));
    ShowCount(wins);
    for (int place = 0; place <= int(nodeObjects.size()); place++) {
        // The lid he stands on stays, as does the start place: with 3 wins of 5, lids 1 and 2 are
        // gone and 3, 4 and 5 are visible.
        if (place > 0 && place < wins) NodeOf(place)->SetPassedImmediate();
        else NodeOf(place)->ResetVisible();
    }
    playerToken->SetLocalPosition(StandingPlace(wins));
    playerToken->SetLocalScale(1);
    playerTokenChrome->alpha = 0;
    tapToPlayText->object->SetActive(false);
    ShowButtons(false);
}

void StageTrackPanel::ShowCount(int wins) {
    streakProgressText->SetText(Format("{0}/{1}", wins, int(nodeObjects.size())));
}

void StageTrackPanel::ShowButtons(bool areShown) {
    playButton->object->SetActive(areShown);
    closeButton->object->SetActive(areShown);
}

// A tap enters the next level where the hint promises it; before, it only closes the track.
void StageTrackPanel::OnPlayClicked() {
    // Read before the event goes out, since a listener may close the track or set it up anew,
    // which hides the hint.
    const bool isInvited = tapToPlayText->object->IsActiveSelf();
    OnPlayPressed();
    if (isInvited && MainMenu::instance) MainMenu::instance->playAnimation->StartAnimation();
}

// The lids pop in one after the other, the player with the one that he stands on.
void StageTrackPanel::PlayIntroReveal(int wins) {
    Sequence& reveal = Tweens::NewSequence();
    float start = 0;
    const auto popIn = [&](Object* thing) {
        // The size differs from lid to lid, so it is read before it is set to 0. SetupTrack must
        // have run by then.
        const Vector3 rest = thing->LocalScale();
        thing->SetLocalScale(0);
        reveal.Insert(start, Tweens::Scale(thing, rest, introPlatformDuration).SetEase(Ease::OutBack));
    };
    // With no win yet the start place and the player on it are there from the beginning. With 3
    // wins of 5 the places 0, 3, 4 and 5 appear, at 0, 0.07, 0.14 and 0.21 s by default; sunken
    // lids are skipped without leaving a gap in time.
    for (int place = wins > 0 ? 0 : 1; place <= int(nodeObjects.size()); place++) {
        if (NodeOf(place)->IsDissolved()) continue;
        popIn(NodeOf(place)->object);
        if (place == wins) popIn(playerToken);
        reveal.InsertCallback(start, [place] { SoundManager::Play("Collect", 0.8f + 0.06f * float(place)); });
        start += introPlatformStagger;
    }
    reveal.SetUnscaled().SetTarget(this);
}

// The track is the player's: buttons, his tag, and between the first win and the last the hint.
void StageTrackPanel::Invite(int wins) {
    ShowButtons(true);
    UiMoves::Fade(playerTokenChrome, 1, playerTokenChromeFadeInDuration)
        .SetDelay(playerTokenChromeFadeInDelay)
        .SetUnscaled()
        .SetTarget(this);
    // No hint at the start or on the last lid: with 5 lids it is shown for 1 to 4 wins.
    if (wins < 1 || wins >= int(nodeObjects.size())) return;
    tapToPlayText->SetAlpha(0);
    UiMoves::Fade(tapToPlayText, 1, tapToPlayFadeDuration)
        .SetDelay(tapToPlayShowDelay)
        .SetUnscaled()
        .SetTarget(this)
        .OnStart([this] { tapToPlayText->object->SetActive(true); });
}

}
