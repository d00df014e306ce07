#include "engine/async/Routine.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Button.h"
#include "engine/ui/Texts.h"
#include "liveops/foundation/LiveOpsScheduleManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/ui/EventButton.h"
#include "liveops/foundation/ui/RewardFlight.h"
#include "liveops/race_journey/journey/GlimraJourneyLocalization.h"
#include "liveops/race_journey/journey/ui/GlimraJourneyMainPanel.h"

namespace GlimraJourney {

using Schedule = LiveOpsScheduleManager;
using Words = GlimraJourneyLocalization;

// The journey's button on the main menu, beside an EventButton: there only while this player can play it. It shows the
// way through the three stages and the time left, and pulses when something waits.
class GlimraJourneyButton : public Component {
public:
    void RefreshWidgetState();

    Ref<Object> pulseAnimationTarget, clickAnimationTarget;  // what moves; else the whole button
    float pulseScale = 1.06f, pulseDuration = 1.2f;

protected:
    void OnWake() override { look = Get<EventButton>(); }
    void OnStart() override;

private:
    void ShowTime(bool isPreview);
    void SetPulse(bool isWanted);
    Object* TargetOr(const Ref<Object>& target) const { return target ? target.Get() : object; }
    void OnDataUpdate(const GlimraJourneyData&) { RefreshWidgetState(); }
    void OnTimerUpdate(int) { RefreshWidgetState(); }
    void OnButtonClicked();
    Routine EndLastRunAndInvite();

    Ref<EventButton> look;
    Ref<Tween> pulse, clickTween;
};

static float JourneyShare() {
    const GlimraJourneyData& data = Journey().currentData;
    const float ofStage =
        std::min(float(data.currentStreakInStage) / float(Journey().GetCurrentStageTargetWins()), 1.0f);
    return data.isOptedIn ? (float(data.currentStageIndex) + ofStage) / StageCount : 0;
}

void GlimraJourneyButton::OnStart() {
    Need<Button>(this).onClick.Add(this, &GlimraJourneyButton::OnButtonClicked);
    Texts::onChanged->Add(this, &GlimraJourneyButton::RefreshWidgetState);
    Schedule::OnJourneyRacePresentationChanged->Add(this, &GlimraJourneyButton::RefreshWidgetState);
    if (GlimraJourneyManager::instance) {
        Journey().onDataUpdate.Add(this, &GlimraJourneyButton::OnDataUpdate);
        Journey().onTimerUpdate.Add(this, &GlimraJourneyButton::OnTimerUpdate);
    }
    RefreshWidgetState();
}

void GlimraJourneyButton::RefreshWidgetState() {
    const GlimraJourneyManager* journey = GlimraJourneyManager::instance;
    // A tester looks at another weekday: seen as it would be then, but not to be pressed.
    const bool isPreview = Schedule::IsJourneyRacePresentationSimulationActive();
    const bool isShown = journey && journey->config.isActive && !journey->IsAllStagesCompleted() &&
                         !journey->IsLockedByLevel() &&
                         (isPreview ? Schedule::IsJourneyScheduledAtPresentationTime() : journey->IsScheduledNow());
    const bool isCalling =
        isShown && (!journey->currentData.isOptedIn || journey->currentData.HasPendingVaultContent());
    look->SetPresentation(isShown, !isPreview);
    look->SetBadgeText(isCalling ? "!" : "");
    SetPulse(isCalling);
    if (!isShown) return;
    ShowTime(isPreview);
    look->SetFill(JourneyShare());
}

void GlimraJourneyButton::ShowTime(bool isPreview) {
    int seconds = 0;
    int64_t projected = 0;
    if (isPreview && !Journey().currentData.isOptedIn && Schedule::TryGetJourneyRacePresentationUnixNow(projected))
        seconds = int(std::max<int64_t>(Schedule::GetJourneyPresentationScheduleWindowEndUnix() - projected, 0));
    else if (!Journey().RemainTimeInSeconds(seconds)) return look->ShowCall(Words::GetString(Words::KeyJoin));
    look->ShowTimer(Words::FormatTimer(TimeSpan::FromSeconds(seconds)));
}

void GlimraJourneyButton::SetPulse(bool isWanted) {
    if (clickTween || isWanted == bool(pulse)) return;
    if (pulse) pulse->Kill();
    Object* target = TargetOr(pulseAnimationTarget);
    target->SetLocalScale(1);
    if (isWanted)
        pulse = &Tweens::Scale(target, pulseScale, pulseDuration / 2)
                     .SetEase(Ease::InOutSine)
                     .SetLoops(-1, Loop::Yoyo)
                     .SetUnscaled();
}

void GlimraJourneyButton::OnButtonClicked() {
    GlimraJourneyMainPanel* hub = GlimraJourneyMainPanel::Find();
    if (!hub || !look->IsVisible()) return;
    SetPulse(false);  // the next tick takes it up again
    if (!clickTween)
        clickTween = &Tweens::PunchScale(TargetOr(clickAnimationTarget), Vector3(0.1f), 0.2f, 4, 0.5f).SetUnscaled();

    const GlimraJourneyData& data = Journey().currentData;
    if (Journey().IsRunOver()) EndLastRunAndInvite();
    else if (data.HasUnclaimedMiniGameReward()) hub->OpenRewardClaim(ImpressionTrigger::Manual, true);
    else if (data.HasPendingMiniGame()) hub->OpenMiniGame(ImpressionTrigger::Manual);
    else if (data.isOptedIn) hub->OpenTrack(false, nullptr, ImpressionTrigger::Manual);
    else hub->OpenStartPopup(ImpressionTrigger::Manual);
}

// No tick has noticed that its time is up, or its reward is waiting for another one to land.
Routine GlimraJourneyButton::EndLastRunAndInvite() {
    Journey().EndWhatIsOver();
    while (RewardFlight::IsUnderWay()) co_await NextFrame();
    GlimraJourneyMainPanel* hub = GlimraJourneyMainPanel::Find();
    if (!hub || hub->IsUiOpenOrFading() || MainMenuPopupCollision::IsAnotherShowing(MenuFeature::Journey)) co_return;
    hub->OpenStartPopup(ImpressionTrigger::Manual);
}

}

TYPE_TABLE(GlimraJourney::GlimraJourneyButton, Component, OPTIONAL_FIELD(pulseAnimationTarget),
    OPTIONAL_FIELD(clickAnimationTarget), FIELD(pulseScale), FIELD(pulseDuration));
