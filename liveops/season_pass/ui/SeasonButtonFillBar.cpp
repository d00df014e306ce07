/*
 * Draws progress to the next tier as an arc round the season button and keeps the badge in step
 * with it. Enabling and progress events both lead to ShowGainOrRefresh: a gain not yet shown goes
 * to PassTokenGainFlyAnimation if that can play it, otherwise it is played here in ticks, and
 * without a gain the arc goes to the current fill. Arc tweens have this component as target, so
 * one Kill stops them together.
 */
#include "liveops/season_pass/ui/SeasonButtonFillBar.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/ui/EventButton.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/ui/PassTokenGainFlyAnimation.h"
#include "liveops/season_pass/ui/SeasonButtonUI.h"
#include <algorithm>

TYPE_TABLE(GlimraPass::SeasonButtonFillBar, Component, FIELD(fillAmountMin), FIELD(fillAmountMax),
    FIELD(toFullDuration), FIELD(toEmptyDuration), FIELD(progressChangeDuration), FIELD(tokenTickDuration),
    FIELD(toFullEase), FIELD(toEmptyEase), FIELD(tokenTickHaptic));

namespace GlimraPass {

void SeasonButtonFillBar::OnEnable() {
    if (!PassProgression::instance) return;
    PassProgression::instance->OnProgressUpdated.Add(this, &SeasonButtonFillBar::OnProgressUpdated);
    ShowGainOrRefresh(true);
}

void SeasonButtonFillBar::OnDisable() {
    Tweens::Kill(this);
    // Ticks stopped midway have not cleared the pending gain, so the next OnEnable can show it
    // again.
    ticks.Stop();
    if (PassProgression::instance)
        PassProgression::instance->OnProgressUpdated.Remove(this, &SeasonButtonFillBar::OnProgressUpdated);
}

void SeasonButtonFillBar::OnProgressUpdated(int) { ShowGainOrRefresh(false); }

void SeasonButtonFillBar::ShowGainOrRefresh(bool instant) {
    // Progress may change while a gain is still being shown. A flight under way ignores the second
    // call, and running ticks are left alone, since a refresh would move the arc ahead of them.
    const int gain = PassTokenGainFlyAnimation::PendingGain();
    if (gain > 0 && PassTokenGainFlyAnimation::WillHandleTokenGain())
        PassTokenGainFlyAnimation::Instance->TryPlayTokenGainAnimation();
    else if (ticks) return;                     // they end at what the player has by then
    else if (gain > 0) ticks = PlayTokenGainTickAnimation(gain);
    else RefreshFill(instant);
}

// ---- the arc

void SeasonButtonFillBar::SetFillRange(float min, float max) {
    fillAmountMin = Clamp01(min);
    fillAmountMax = Clamp01(max);
}

float SeasonButtonFillBar::ProgressToFillAmount(float progress) const {
    // With the default range of 0.1 to 0.8, half progress gives 0.1 + 0.5 * 0.7 = 0.45.
    return fillAmountMin + Clamp01(progress) * (fillAmountMax - fillAmountMin);
}

void SeasonButtonFillBar::Show(float amount) {
    fillAmount = amount;
    const float range = fillAmountMax - fillAmountMin;
    // The button wants a part of the range, not of the circle, so 0.45 becomes 0.5 again. An empty
    // range would divide by zero and gives 0.
    EventButton::Of(this)->SetFill(range > 0 ? (amount - fillAmountMin) / range : 0);
}

Tween& SeasonButtonFillBar::Move(float amount, float seconds) {
    return Tweens::To([this] { return fillAmount; }, [this](float now) { Show(now); }, amount, seconds)
        .SetUnscaled()
        .SetTarget(this);
}

void SeasonButtonFillBar::SetFillAmount(float target, bool instant) {
    Tweens::Kill(this);
    // Written with min and max because std::clamp is undefined if the lower bound exceeds the
    // upper, and SetFillRange doesn't order them.
    target = std::min(std::max(target, fillAmountMin), fillAmountMax);
    if (instant || progressChangeDuration <= 0) Show(target);
    else Move(target, progressChangeDuration);
}

void SeasonButtonFillBar::SetFillForTokenCount(int tokenCount) {
    if (!PassProgression::instance) return;
    // Remembered as well as shown, so the next RefreshFill compares with what the player last saw.
    lastProgress = PassProgression::instance->GetFillProgressForTokenCount(tokenCount);
    SetFillAmount(ProgressToFillAmount(lastProgress), true);
}

void SeasonButtonFillBar::RefreshFill(bool instant) {
    if (!PassProgression::instance) return;
    constexpr float Full = 0.9999f;
    const float before = std::exchange(lastProgress, PassProgression::instance->CurrentFill());
    // The sweep plays only when progress rises from below full to full, such as 0.6 to 1. It is
    // skipped at the first refresh, where before is still -1, when the arc was full already, and
    // once after a sweep, which would otherwise repeat.
    if (std::exchange(hasJustSwept, false) || lastProgress < Full || before < 0 || before >= Full)
        return SetFillAmount(ProgressToFillAmount(lastProgress), instant);
    NotifyFillFullForNotification();
    PlayFullThenResetSequence();
}

void SeasonButtonFillBar::PlayFullThenResetSequence() {
    Tweens::Kill(this);
    Sequence& sweep = Tweens::NewSequence();
    sweep.Append(Move(fillAmountMax, toFullDuration).SetEase(toFullEase))
        .Append(Move(fillAmountMin, toEmptyDuration).SetEase(toEmptyEase));
    sweep.SetUnscaled().SetTarget(this).OnComplete([this] {
        hasJustSwept = true;
        if (ticks || !PassProgression::instance) return;  // the ticks go on from empty
        lastProgress = PassProgression::instance->CurrentFill();
        Show(ProgressToFillAmount(lastProgress));
    });
}

Routine SeasonButtonFillBar::PlayFullThenResetAndWait() {
    PlayFullThenResetSequence();
    // Waits for the time and not for the sequence, so the caller goes on even if the tween is
    // killed.
    co_await UnscaledSeconds(toFullDuration + toEmptyDuration);
}

Routine SeasonButtonFillBar::PlayTokenGainTickAnimation(int tokenCount) {
    Routine turn = MainMenuPopupCollision::CoWaitUntilGlimraRacePanelClosed(this);
    co_await turn;
    // The wait may have been long enough for the flight to become possible; it then takes over and
    // these ticks end.
    if (PassTokenGainFlyAnimation::WillHandleTokenGain())
        co_return PassTokenGainFlyAnimation::Instance->TryPlayTokenGainAnimation();

    const Ref<PassProgression> progression = *PassProgression::instance;
    const std::vector<int> boundaries = progression->GetBoundaries();
    const int totalAfter = progression->TotalTokens(), totalStart = std::max(totalAfter - tokenCount, 0);
    // The lower limit keeps a duration of zero or less from running through the tokens without
    // visible steps.
    const float tick = std::max(tokenTickDuration, 0.02f);
    SetFillForTokenCount(totalStart);
    UpdateNotificationForTokenCount(totalStart);
    // With 12 tokens after a gain of 4 and a boundary at 10, it starts at 8, ticks to 9, sweeps at
    // 10 and ticks on to 11 and 12. The badge is updated only at boundaries.
    for (int shown = totalStart; shown < totalAfter;) {
        if (tokenTickHaptic) Haptics::Play(Haptic::Light);
        if (std::ranges::find(boundaries, ++shown) != boundaries.end()) {
            Routine sweep = PlayFullThenResetAndWait();
            co_await sweep;
            UpdateNotificationForTokenCount(shown);
        } else {
            // Takes 0.6 of the tick, so the arc rests briefly before the next token: 0.072 of 0.12
            // seconds by default.
            Move(ProgressToFillAmount(progression->GetFillProgressForTokenCount(shown)), 0.6f * tick);
            co_await UnscaledSeconds(tick);
        }
    }
    // Asks for the total again, since more tokens may have come in during the ticks. Only then is
    // the gain cleared, and the badge recalculated from the real state.
    SetFillForTokenCount(progression->TotalTokens());
    PassProgression::ClearPendingTokenGain();
    NotifyFillFullForNotification();
}

// ---- the badge

void SeasonButtonFillBar::UpdateNotificationForTokenCount(int tokenCount) {
    // Counts rewards for the tokens shown so far, so the badge doesn't run ahead of the arc.
    if (PassProgression::instance)
        SetNotificationCountToTierIndex(PassProgression::instance->GetUnclaimedCountForTokenCount(tokenCount));
}

void SeasonButtonFillBar::SetNotificationCountToTierIndex(int count) {
    Need<SeasonButtonUI>(this).SetUnclaimedCount(count);
}
void SeasonButtonFillBar::NotifyFillFullForNotification() { Need<SeasonButtonUI>(this).RecalculateNotification(); }

}
