#pragma once
#include "engine/tween/Ease.h"
#include "liveops/collection_bar/CollectionBarManager.h"
#include "liveops/collection_bar/ui/CollectionBarMilestoneItem.h"

class ProgressBar;

namespace CollectionBar {

// The bar itself: the way to the next milestone, its reward and the time left. The primary one, on the main menu, also
// shows and hides itself, takes the won tokens in and then offers what they have reached; any other only shows numbers.
// It goes by unscaled time.
class CollectionBarWidget : public Component {
public:
    static void RefreshAll();
    static void ForceVisibleForSeasonFlow();
    static void TryBeginMilestoneSequencesOnAll();  // on one of them
    static bool IsAnyMilestoneSequenceRunning();
    static bool IsAnyFillAnimationPlaying();

    void Refresh();
    void RefreshProgress();  // without the tokens that have yet to fly in
    void RefreshMilestones();
    void BindRewardSlotsToMilestone(const Milestone* milestone, SlotState state, bool animate);
    void SetProgress(int current, int max);
    void SetFillForTokenCount(int tokenCount) { SetFillForTokenCount(tokenCount, true, landFillDuration); }
    void SetFillForTokenCount(int tokenCount, bool animate, float duration);
    void TryBeginMilestoneCompletionSequence();
    bool IsMilestoneSequenceRunning() const { return _milestoneSequenceRunning; }
    bool IsFillAnimationPlaying() const { return _fillTween || _fillWalk; }

    // For the tokens' flight: from its first landing on, the bar walks from one count to the other.
    void BeginTokenFlyFillSession(int tokensBeforeGain, int tokensAfterGain);
    void BeginTokenFlyFillSession(int tokensBeforeGain);
    void OnFlyTokenLanded();
    void CommitFlyLandFill(int tokenCount);
    void EndTokenFlyFillSession();  // a walk under way goes on
    void ForceCompleteFlyFill(int tokenCount);

    // Set in the scene file.
    Ref<ProgressBar> progressFill;
    Ref<Label> progressText, timerText;
    Ref<Object> milestoneItemRoot;  // the names of its children say which reward each shows
    Ref<Button> widgetButton;
    Ref<Object> visibilityRoot;  // what is switched on and off
    bool controlVisibilityByRemote = true;  // it is the primary one
    bool openCanvasOnClick = true;
    float hideAnimDuration = 0.35f, clickPunchStrength = -0.12f, clickPunchDuration = 0.25f;
    float landFillDuration = 0.18f, flyFillMinDuration = 0.55f, flyFillMaxDuration = 1.05f, flySegmentIconHold = 0.28f;
    Ease flyFillEase = Ease::OutCubic;

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnStart() override { Refresh(); }
    void OnDisable() override;

private:
    static std::vector<CollectionBarWidget*> Instances();
    void ResolveRewardSlots();
    void OnTimerUpdate(int seconds);
    void OnClicked();
    void RefreshTimer();
    void ShowContent();
    void ShowImmediate();
    void Hide();
    void ResetLook();
    bool IsViewHeld() const { return _milestoneSequenceRunning || _flySessionActive || _fillWalk; }
    bool IsBoundTo(const Milestone* milestone, SlotState state) const;
    int TokensBeforeTheFlight() const;

    void SchedulePendingTokenGainFlyAnimation();
    Routine CoTryPlayPendingTokenGainFly();
    void OnTokenGainFlyCompleted();
    Routine CoAfterTokenGainFlyThenMilestones();
    Routine CoMilestoneCompletionSequence();
    void OfferBatch(const std::vector<Milestone>& due);

    void ApplyProgressVisual(Segment view);
    void AnimateFillTo(Segment view, float duration, Ease ease = Ease::OutQuad);
    void KillFillTweens();
    void TryBindRewardForDisplayTokens(int tokenCount, bool animate);
    void StartFlyFillAnimation(int end);
    Routine CoFlyFillThroughSegments(int start, int end);
    void FillSegment(const Milestone& milestone, int from, int to);
    void ShowEndOfFlight(int tokenCount);

    std::vector<Ref<CollectionBarMilestoneItem>> rewardSlots;
    Ref<Tween> _hideTween, _clickScaleTween, _fillTween;
    Routine _fillWalk, _pendingFly, _afterFly;
    bool _hasBeenShown = false, _milestoneSequenceRunning = false;
    int _lastBoundMilestoneIndex = -1;
    SlotState _lastBoundState = SlotState::Hidden;
    int _displayedTokenCount = -1;  // until something was shown
    Segment _shownProgress;  // by bar and text, also on the way
    bool _flySessionActive = false, _flyFillStarted = false;
    int _flySessionStartTokens = 0, _flySessionEndTokens = 0;
};

// A panel around a secondary bar, which it keeps up to date.
class CollectionBarPopup : public Component {
public:
    void Open();
    void Refresh();
    void Close() { object->SetActive(false); }

    Ref<CollectionBarWidget> progressBar;

protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    void OnDataUpdate(const CollectionBarData&) { Refresh(); }
};

}
