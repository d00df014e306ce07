/*
 * Keeps the speed and offer buttons back while the level's own tutorial runs and for a pause after
 * it, then lets a pulsing hand teach the speed button. The end of the level's tutorial starts a
 * delay that finishes in RefreshAll, which leads back here through TryShowOrHideSpeedUpTutorial.
 * That method picks between starting and stopping the hand from the saved phases and the state of
 * the screen. Starting and stopping also set the hud's flag, so the two must stay paired.
 */
#include "liveops/offers/conveyor_speed/ConveyorSpeedIngameOfferController.h"
#include "engine/tween/Tween.h"
#include "engine/ui/RectTransform.h"
#include "game/board/obstacles/Compass.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/LevelBase.h"
#include "liveops/offers/conveyor_speed/ConveyorSpeedOfferProduct.h"

using Controller = ConveyorSpeedIngameOfferController;
using Product = ConveyorSpeedOfferProduct;

// ---- the level's tutorial comes first

static bool IsFeatureLevelTutorialInProgress() {
    const TutorialManager* tutorial = TutorialManager::OfLevel();
    return tutorial && tutorial->IsToBePassed();
}

static bool HasCompassFeatureInCurrentLevel() {
    return LevelBase::instance && std::ranges::any_of(LevelBase::instance->compasses,
                                      [](const Compass* compass) { return compass && compass->object->IsActive(); });
}

bool Controller::IsFeatureTutorialBlockActive() const {
    return _featureTutorialPostDelayBlock || IsFeatureLevelTutorialInProgress();
}

// The block during the tutorial comes from TutorialManager, not from the flag, which is cleared
// here and stands for the pause afterwards.
void Controller::OnSampleFeatureTutorialStarted() {
    CancelFeatureTutorialPostDelay();
    StopSpeedUpTutorialPresentation();
    RefreshConveyorOfferButtonsInteractable();
}

void Controller::OnSampleFeatureTutorialEnded() {
    // Comes before the flag is set, because it clears that flag; it also ends a running delay, so
    // a second end event starts the pause afresh.
    CancelFeatureTutorialPostDelay();
    _featureTutorialPostDelayBlock = true;
    _featureTutorialDelayCo = CoRefreshAfterFeatureTutorialEndedDelay();
}

void Controller::CancelFeatureTutorialPostDelay() {
    _featureTutorialDelayCo.Stop();
    _featureTutorialPostDelayBlock = false;
}

// With the defaults 1 and 0 the compass wait falls back to 1, so a level with an active compass
// waits 2 seconds in all and another one 1.
Routine Controller::CoRefreshAfterFeatureTutorialEndedDelay() {
    const float wait = afterFeatureTutorialDelaySeconds;
    const float compassWait =
        compassAfterFeatureTutorialDelaySeconds > 0 ? compassAfterFeatureTutorialDelaySeconds : wait;
    if (wait > 0) co_await Seconds(wait);
    if (compassWait > 0 && HasCompassFeatureInCurrentLevel()) co_await Seconds(compassWait);
    // Has to be cleared before RefreshAll, which would otherwise still find the block and keep
    // both buttons hidden.
    _featureTutorialPostDelayBlock = false;
    RefreshAll();
}

// ---- its own: switch it on, switch it off

static void SyncSpeedUpTutorialGameplayBlock(bool isBlocked) {
    if (GamePanel* hud = UIManager::Hud()) hud->isConveyorSpeedUpTutorialOpen = isBlocked;
}

static void Show(Object* part, bool isShown) {
    if (part) part->SetActive(isShown);
}

static float RestScaleOf(const SpeedUpTutorialPhaseUi& phase) { return std::max(phase.handRestScale, 0.01f); }

bool Controller::IsAnyTutorialActive() const {
    const auto isActive = [](const Object* root) { return root && root->IsActiveSelf(); };
    return isActive(speedTutorialStepOn.tutorialRoot) || isActive(speedTutorialStepOff.tutorialRoot);
}

void Controller::TryShowOrHideSpeedUpTutorial() {
    const bool isEligible = conveyorSpeedUpButtonRoot->IsActive() && !_lastFinishSpeedLocked &&
                            !_lastSampleUiBlocksCanvas && !Product::SpeedUpTutorialFullyComplete() &&
                            !IsFeatureTutorialBlockActive() && MayUseSpeedButton() && !IsAnyOfferPanelOpen();
    // A boost that is already on, say from an earlier level, counts as the first step learnt, so
    // the hand goes on to the second.
    if (isEligible && Product::SpeedBoostOn()) Product::SetSpeedUpTutorialOnPhaseDone(true);
    // With the boost off, the first step done and the second not, nothing is due: the hand returns
    // once the player has switched the boost on again.
    const bool isDue =
        Product::SpeedBoostOn() ? !Product::SpeedUpTutorialOffPhaseDone() : !Product::SpeedUpTutorialOnPhaseDone();
    if (isEligible && isDue) StartSpeedUpTutorialPresentation();
    else StopSpeedUpTutorialPresentation();
}

void Controller::StartSpeedUpTutorialPresentation() {
    const bool isOffPhase = Product::SpeedUpTutorialOnPhaseDone() && !Product::SpeedUpTutorialOffPhaseDone();
    const SpeedUpTutorialPhaseUi& due = isOffPhase ? speedTutorialStepOff : speedTutorialStepOn;
    const SpeedUpTutorialPhaseUi& other = isOffPhase ? speedTutorialStepOn : speedTutorialStepOff;
    // A step without a hand of its own borrows the other's; with none in either, nothing is shown
    // and the board isn't blocked.
    const SpeedUpTutorialPhaseUi& pointing = due.hand ? due : other;
    if (!pointing.hand) return;
    Object* root = due.tutorialRoot ? due.tutorialRoot : other.tutorialRoot;
    // The steps may share their root, which then has to stay on.
    if (other.tutorialRoot.Get() != root) Show(other.tutorialRoot, false);
    Show(other.mask, false);
    if (other.hand) other.hand->object->SetActive(false);
    // After the other step's hand was switched off, since that may be the very hand borrowed here.
    for (Object* part : {root, due.mask.Get(), pointing.hand->object}) Show(part, true);
    StartHandPulse(pointing);
    SyncSpeedUpTutorialGameplayBlock(true);
}

static void DeactivateSpeedTutorialPhase(const SpeedUpTutorialPhaseUi& phase) {
    Show(phase.tutorialRoot, false);
    Show(phase.mask, false);
}

void Controller::StopSpeedUpTutorialPresentation() {
    StopHandPulse();
    DeactivateSpeedTutorialPhase(speedTutorialStepOn);
    DeactivateSpeedTutorialPhase(speedTutorialStepOff);
    SyncSpeedUpTutorialGameplayBlock(false);
}

void Controller::StartHandPulse(const SpeedUpTutorialPhaseUi& phase) {
    StopHandPulse();
    // The defaults give 0.5 * 0.88 = 0.44; the cap of 0.999 keeps the target below the rest scale,
    // so the hand still shrinks.
    const float smallest = RestScaleOf(phase) * Clamp(phase.handPulseShrinkMultiplier, 0.2f, 0.999f);
    Tween& pulse = Tweens::Scale(phase.hand->object, smallest, std::max(phase.handPulseHalfPeriod, 0.08f));
    _tutorialHandTween = &pulse.SetEase(Ease::InOutSine).SetLoops(-1, Loop::Yoyo).SetUnscaled();
}

void Controller::StopHandPulse() {
    if (_tutorialHandTween) _tutorialHandTween->Kill();
    // A pulse may be cut off halfway, so both hands go back to their rest scale, from which the
    // next pulse sets out.
    for (const SpeedUpTutorialPhaseUi* phase : {&speedTutorialStepOn, &speedTutorialStepOff})
        if (phase->hand) phase->hand->object->SetLocalScale(RestScaleOf(*phase));
}
