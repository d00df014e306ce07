#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "engine/tween/Tween.h"
#include "game/flow/BusSystem.h"
#include "game/flow/UIManager.h"
#include "game/flow/tutorial/TutorialPanel.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"

namespace {
// Reminds a player who hasn't done so for a while that holding the screen speeds the belts up. Once in a level at most,
// and never in one with a tutorial. Part of the gameplay scene.
class ReminderTutorialPanel : public Component {
public:
    Ref<Object> container, handVisual, circleVisual;  // set in the scene file

protected:
    void OnStart() override;
    void OnFrame() override;

private:
    static constexpr float IdleSeconds = 30, LearnedAfterSeconds = 1.5f;

    Routine ShowAnimation();
    void OnEmptyAreaClicked(bool pressed);

    bool oneTime = false;  // shown, or not needed
    bool TapAndHold = false;
    float holdDuration = 0;
    Routine waiting;
};
}

TYPE_TABLE(ReminderTutorialPanel, Component, FIELD(container), FIELD(handVisual), FIELD(circleVisual));

void ReminderTutorialPanel::OnStart() {
    if (!InitializeManager::instance || !InitializeManager::instance->IsConveyorHoldFeatureActive())
        return SetEnabled(false);
    BusSystem::OnEmptyAreaClicked->Add(this, &ReminderTutorialPanel::OnEmptyAreaClicked);
    waiting = ShowAnimation();
}

Routine ReminderTutorialPanel::ShowAnimation() {
    co_await Seconds(IdleSeconds);
    const LevelManager* manager = LevelManager::instance;
    if (oneTime || !manager || !manager->selectedLevel || manager->selectedLevel->hasTutorial ||
        UIManager::IsTutorialShown() || manager->IsGameEnded())
        co_return;
    oneTime = true;
    container->SetActive(true);
    TutorialPanel::Pulse(handVisual, circleVisual);
}

void ReminderTutorialPanel::OnEmptyAreaClicked(bool pressed) {
    holdDuration = 0;
    TapAndHold = pressed;
    Tweens::Kill(handVisual);
    Tweens::Kill(circleVisual);
    container->SetActive(false);
    waiting.Stop();
    if (!oneTime) waiting = ShowAnimation();
}

void ReminderTutorialPanel::OnFrame() {
    if (TapAndHold) holdDuration += Time::Delta();
    if (holdDuration >= LearnedAfterSeconds) oneTime = true;
    if (LevelManager::instance && LevelManager::instance->isSuccess) container->SetActive(false);
}
