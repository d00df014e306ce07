// The popups that frame a season: joining, the rules, the steps that explain the leaderboard, the end.
#pragma once
#include "engine/scene/Component.h"

namespace GlimraRush {

class GlimraRushLadder;
class GlimraRushLeaderboardRow;

// Invites the player; Start joins and begins a level at once.
class GlimraRushStartOnboardingPopup : public Component {
public:
    void Initialize();
    void OnStartClicked();
    void OnCloseClicked();

    Ref<Label> timerText;
    Ref<GlimraRushLadder> ladder;

protected:
    void OnWake() override;

private:
    void OnTimerUpdate(int seconds);
};

// The rules, beside a LayerSequence. After the first win the steps follow.
class GlimraRushInfoPopup : public Component {
public:
    void ShowTutorial();
    void OnIntroFinishClicked();
};

// Explains the leaderboard's popup part by part, beside a StepOverlay.
class GlimraRushOnboarding : public Component {
public:
    void Initialize();
    void Dismiss();  // the tutorial has been seen

    std::vector<Ref<Object>> litParts;  // by step
    Ref<GlimraRushLadder> ladder;  // the first one's …
    Ref<Object> ladderArrow;  // … which points at the player's stair

protected:
    void OnWake() override;

private:
    void OnStepShown(int step);
};

// The season is over: the best three, the player, and the way to the reward.
class GlimraRushFinishedPopup : public Component {
public:
    void Initialize();
    void OnClaimClicked();
    void OnCloseClicked();  // it won't open by itself again for this season

    Ref<GlimraRushLeaderboardRow> rank1Row, rank2Row, rank3Row, playerRow;
    Ref<Object> claimText;

protected:
    void OnWake() override;
    void OnDisable() override;
};

}
