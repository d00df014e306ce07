// The fill moves, and walks from milestone to milestone while tokens land.
#include "liveops/collection_bar/ui/CollectionBarWidget.h"
#include "engine/tween/Tween.h"
#include <algorithm>
#include <cmath>

namespace CollectionBar {

using Manager = CollectionBarManager;

void CollectionBarWidget::KillFillTweens() {
    if (_fillTween) _fillTween->Kill();
    // Cleared as well as killed, because the walk waits for as long as _fillTween is set.
    _fillTween = nullptr;
}

// The text counts along.
void CollectionBarWidget::AnimateFillTo(Segment view, float duration, Ease ease) {
    KillFillTweens();
    // Starts from what is on screen, so a fill that interrupts another goes on without a jump.
    const Segment start = _shownProgress;
    // A duration of 0 is how other methods set the bar at once. An unchanged fill is applied
    // directly too, so that its numbers still get updated.
    if (duration <= 0.01f || std::abs(view.fill01 - start.fill01) < 0.001f) return ApplyProgressVisual(view);
    const auto step = [=, this](float t) {
        // Halfway from 6 to 9 this is 7.5, shown as 8. The target is the new view's from the first
        // step on.
        const int number = int(std::lrint(Lerp(float(start.current), float(view.current), t)));
        ApplyProgressVisual({number, view.target, Lerp(start.fill01, view.fill01, t)});
    };
    _fillTween = &Tweens::Value(0, 1, duration, step).SetEase(ease).SetUnscaled().SetTarget(this);
}

// ---- the session of a flight

void CollectionBarWidget::BeginTokenFlyFillSession(int tokensBeforeGain) {
    BeginTokenFlyFillSession(
        tokensBeforeGain, Manager::instance ? Manager::instance->currentData.tokens : tokensBeforeGain);
}

// Puts the bar back to the count before the gain and holds it there until a token lands. The
// clamps keep the start at 0 or more and the end no lower than the start, so the walk doesn't run
// backwards.
void CollectionBarWidget::BeginTokenFlyFillSession(int tokensBeforeGain, int tokensAfterGain) {
    _fillWalk.Stop();
    _flySessionActive = true;
    _flyFillStarted = false;
    _displayedTokenCount = _flySessionStartTokens = std::max(tokensBeforeGain, 0);
    _flySessionEndTokens = std::max(tokensAfterGain, _flySessionStartTokens);
    AnimateFillTo(Manager::GetSegmentProgressForDisplayTokens(_displayedTokenCount), 0);
    TryBindRewardForDisplayTokens(_displayedTokenCount, false);
}

// The first token to land starts the walk for the whole gain; later ones find it started.
void CollectionBarWidget::OnFlyTokenLanded() {
    if (_flySessionActive && !_flyFillStarted) StartFlyFillAnimation(_flySessionEndTokens);
}

void CollectionBarWidget::EndTokenFlyFillSession() {
    // If no token has landed, the fill is started here. It must happen before the flag is cleared,
    // since OnFlyTokenLanded does nothing outside a session.
    OnFlyTokenLanded();
    _flySessionActive = false;
}

// Within a session the first call starts the walk, and a fill that is already moving is left
// alone. Otherwise the bar moves to the count directly, and the maximum keeps it from going back.
void CollectionBarWidget::CommitFlyLandFill(int tokenCount) {
    if (_flySessionActive) {
        _flySessionEndTokens = std::max(_flySessionEndTokens, tokenCount);
        if (!_flyFillStarted) return StartFlyFillAnimation(_flySessionEndTokens);
    }
    _displayedTokenCount = std::max({_displayedTokenCount, tokenCount, 0});
    if (_flySessionActive && IsFillAnimationPlaying()) return;
    AnimateFillTo(Manager::GetSegmentProgressForDisplayTokens(_displayedTokenCount), landFillDuration);
    TryBindRewardForDisplayTokens(_displayedTokenCount, true);
}

// Jumps to the given count, even a lower one. The flags are left so that late landings and
// EndTokenFlyFillSession start nothing more.
void CollectionBarWidget::ForceCompleteFlyFill(int tokenCount) {
    _fillWalk.Stop();
    _flySessionEndTokens = std::max(tokenCount, 0);
    _flySessionActive = false;
    _flyFillStarted = true;
    ShowEndOfFlight(_flySessionEndTokens);
}

void CollectionBarWidget::StartFlyFillAnimation(int end) {
    _flyFillStarted = true;
    _fillWalk.Stop();
    // Without an active widget or a manager there is no walk, and the bar goes straight to its
    // end.
    if (IsActiveAndEnabled() && Manager::instance) _fillWalk = CoFlyFillThroughSegments(_flySessionStartTokens, end);
    else ForceCompleteFlyFill(end);
}

// ---- the walk

Routine CollectionBarWidget::CoFlyFillThroughSegments(int start, int end) {
    // One turn for each segment: from 10 to 22, with milestones at 14 and 19, the walk goes 10 to
    // 14, 14 to 19 and 19 to 22.
    for (int cursor = start; cursor < end;) {
        const Milestone* ahead = Manager::instance->GetDisplayTargetMilestone(cursor);
        if (!ahead) break;
        const Milestone milestone = *ahead;  // the ladder may be replaced during a wait
        const int segmentEnd = std::min(end, milestone.tokensRequired);
        FillSegment(milestone, cursor, segmentEnd);
        while (_fillTween) co_await NextFrame();
        _displayedTokenCount = cursor = segmentEnd;
        // At the end, or past the last milestone, ShowEndOfFlight decides what stays on screen.
        if (cursor == end || !Manager::instance->GetFollowingMilestone(&milestone)) break;

        BindRewardSlotsToMilestone(&milestone, SlotState::ReadyToClaim, true);
        co_await UnscaledSeconds(flySegmentIconHold);
        TryBindRewardForDisplayTokens(cursor, true);
        // Moves on to the next segment after the full bar has been held: at 14 tokens 10/10
        // becomes 0/5.
        ApplyProgressVisual(Manager::GetSegmentProgressForDisplayTokens(cursor));
        co_await UnscaledSeconds(std::min(flySegmentIconHold, 0.12f));
    }
    ShowEndOfFlight(end);
}

// The further it has to go, the longer it takes.
void CollectionBarWidget::FillSegment(const Milestone& milestone, int from, int to) {
    const Segment start = Manager::GetSegmentProgressForMilestone(from, &milestone);
    const Segment end = Manager::GetSegmentProgressForMilestone(to, &milestone);
    if (!IsBoundTo(&milestone, SlotState::Locked))
        BindRewardSlotsToMilestone(&milestone, SlotState::Locked, milestone.milestoneIndex != _lastBoundMilestoneIndex);
    // Applied before the animation, which begins at whatever the bar shows.
    ApplyProgressVisual(start);
    AnimateFillTo(
        end, Lerp(flyFillMinDuration, flyFillMaxDuration, Clamp01((end.fill01 - start.fill01) / 0.85f)), flyFillEase);
}

// Exactly on a milestone the bar stays full.
void CollectionBarWidget::ShowEndOfFlight(int tokenCount) {
    _displayedTokenCount = tokenCount;
    // At 14 tokens this gives 10/10 with the reward ready, where the general look-up below would
    // already show 0/5 of the next segment.
    if (const Milestone* hit = Manager::instance ? Manager::instance->GetMilestoneAtExactTokens(tokenCount) : nullptr) {
        AnimateFillTo(Manager::GetSegmentProgressForMilestone(tokenCount, hit), 0);
        return BindRewardSlotsToMilestone(hit, SlotState::ReadyToClaim, false);
    }
    AnimateFillTo(Manager::GetSegmentProgressForDisplayTokens(tokenCount), 0);
    TryBindRewardForDisplayTokens(tokenCount, false);
}

}
