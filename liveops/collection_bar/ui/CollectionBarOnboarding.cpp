/*
 * Runs the two popups that open a season for the player. The first counts down until it is
 * confirmed, then hands over to the canvas controller, or straight to the manager if it was given
 * none. The second plays its steps on a StepOverlay, whose signals lead to OnFinished, where
 * completion is saved and the caller's callback runs. Both keep the main menu's Play button up to
 * date through the gate as they come and go.
 */
#include "liveops/collection_bar/ui/CollectionBarOnboarding.h"
#include "app/menu/MainMenu.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Need.h"
#include "engine/ui/Label.h"
#include "engine/ui/Popup.h"
#include "engine/ui/Texts.h"
#include "liveops/collection_bar/ui/CollectionBarCanvasController.h"
#include "liveops/collection_bar/ui/CollectionBarParts.h"
#include "liveops/foundation/ui/StepOverlay.h"

TYPE_TABLE(CollectionBar::CollectionBarStartOnboardingPopup, Component, FIELD(timerText), METHOD(StartOnboarding));
TYPE_TABLE(CollectionBar::CollectionBarOnboarding, Component, FIELD(litParts), FIELD(tokenTexts), FIELD(showEveryTime),
    FIELD(verboseLogs));

namespace CollectionBar {

using Gate = CollectionBarMainMenuTutorialGate;

// ---- a new season

void CollectionBarStartOnboardingPopup::OnWake() {
    Texts::onChanged->Add(this, &CollectionBarStartOnboardingPopup::UpdateTimer);
    if (CollectionBarManager* manager = CollectionBarManager::instance) {
        manager->onTimerUpdate.Add(this, &CollectionBarStartOnboardingPopup::OnTimerUpdate);
        manager->onDataUpdate.Add(this, &CollectionBarStartOnboardingPopup::OnDataUpdate);
    }
}

void CollectionBarStartOnboardingPopup::Initialize(CollectionBarCanvasController* controller) {
    _canvasController = controller;
    Need<Popup>(this).Open();
}

void CollectionBarStartOnboardingPopup::OnEnable() {
    UpdateTimer();
    Gate::RefreshMainMenuPlayButton();
}

void CollectionBarStartOnboardingPopup::OnDisable() {
    _isHandling = false;
    Gate::RefreshMainMenuPlayButton();
}

void CollectionBarStartOnboardingPopup::UpdateTimer() {
    // The signals can arrive while the popup is off, so they are ignored then and OnEnable catches
    // up. With no time left the label reads Play instead of a countdown.
    if (object->IsActive()) timerText->SetText(SecondsLeft() > 0 ? HeaderTimerText(SecondsLeft()) : BarText("Play"));
}

void CollectionBarStartOnboardingPopup::StartOnboarding() {
    // Both buttons end here, and a second press must not confirm again. OnDisable opens the latch
    // for the next showing.
    if (std::exchange(_isHandling, true)) return;
    if (_canvasController) _canvasController->HandleSeasonStartPopupConfirmed();
    else if (CollectionBarManager::instance) CollectionBarManager::instance->ConfirmSeasonStart();
    object->SetActive(false);
}

// ---- the onboarding

bool CollectionBarOnboarding::HasCompletedOnboarding() {
    // Without a manager the answer is no, so TryShow would show the steps.
    return CollectionBarManager::instance && CollectionBarManager::instance->HasCompletedOnboardingForCurrentSeason();
}

void CollectionBarOnboarding::MarkOnboardingCompleted() {
    if (!CollectionBarManager::instance) return;
    const SavesTogether saves;
    CollectionBarManager::instance->MarkOnboardingCompletedForCurrentSeason();
    CollectionBarManager::instance->SaveData();
}

void CollectionBarOnboarding::OnWake() {
    const Ref steps = Get<StepOverlay>();
    steps->onStepShown.Add(this, &CollectionBarOnboarding::OnStepShown);
    steps->onTapEnabled.Add(this, &CollectionBarOnboarding::OnTapEnabled);
    steps->onStepTapped.Add(this, &CollectionBarOnboarding::OnStepTapped);
    steps->onFinished.Add(this, &CollectionBarOnboarding::OnFinished);
}

bool CollectionBarOnboarding::TryShow(Callback<void()> onComplete) {
    if (showEveryTime || !HasCompletedOnboarding()) {
        Initialize(std::move(onComplete));
        return true;
    }
    Note("TryShow skipped — Box of Treasure onboarding already completed (lifetime).");
    // The callback runs before the return, so a caller must not call it again on false.
    if (onComplete) onComplete();
    return false;
}

void CollectionBarOnboarding::Initialize(Callback<void()> onComplete) {
    _onComplete = std::move(onComplete);
    // Tells OnDisable that there is a block on Play to lift.
    _isActive = true;
    if (MainMenu::instance) MainMenu::instance->OnHomeButtonClicked();  // where the bar is
    // Each label takes the tokens for the difficulty at its own index, so the second shows those
    // for 2. The loop ends with the shorter list: a fourth label would keep its text.
    constexpr int difficulties[] = {0, 2, 3};
    if (const CollectionBarManager* manager = CollectionBarManager::instance)
        for (size_t i = 0; i < tokenTexts.size() && i < std::size(difficulties); i++)
            tokenTexts[i]->SetText(Format("+{0}", manager->config.GetTokensForWinMission(difficulties[i])));
    Need<StepOverlay>(this).Begin();
    Gate::SetForceBlockPlay(true);
    Note(Format("Initialize — panels={0}, starting step 0.", int(Need<StepOverlay>(this).stepPanels.size())));
}

void CollectionBarOnboarding::OnStepShown(int step) {
    if (step < int(litParts.size())) Need<StepOverlay>(this).Light(litParts[size_t(step)]);
}

void CollectionBarOnboarding::OnTapEnabled(int step) { Note(Format("Tap enabled on step {0}.", step)); }
void CollectionBarOnboarding::OnStepTapped(int step) {
    const int panels = int(Need<StepOverlay>(this).stepPanels.size()), next = step + 1;
    Note(Format("Tap received on step {0}.", step));
    // Only logs. With three panels, the tap on step 2 gives 3 and is noted as the last, but the
    // completion itself waits for the overlay's onFinished.
    if (next >= panels) Note(Format("Completing onboarding (step={0}, panels={1}).", next, panels));
}

// The overlay has switched the object off by now.
void CollectionBarOnboarding::OnFinished() {
    // Saved first, so that a callback that asks finds the onboarding completed.
    MarkOnboardingCompleted();
    // The member is emptied before the call, so the callback runs once and may itself start the
    // onboarding with a new one.
    if (const Callback<void()> onComplete = std::exchange(_onComplete, nullptr)) onComplete();
    Note("Dismiss complete.");
}

void CollectionBarOnboarding::Dismiss() {
    if (!_isActive) return;
    Need<StepOverlay>(this).Hide();
    OnFinished();
}

void CollectionBarOnboarding::OnDisable() {
    // Lifts the block only if an onboarding was running, however it was switched off. Nothing is
    // saved here and the callback is not run; the next Initialize replaces it.
    if (std::exchange(_isActive, false)) Gate::SetForceBlockPlay(false);
}

void CollectionBarOnboarding::Note(const std::string& line) const {
    if (verboseLogs) LogInfo("[CollectionBarOnboarding] {0}", line);
}

}
