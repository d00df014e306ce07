// How LevelManager prepares the tutorial of a level that the player sees for the first time.
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/render/Camera.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/hud/BoosterButton.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/flow/GameManager.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/flow/UIManager.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"

static BoosterTypes ToBooster(targetButton button) {
    switch (button) {
        case targetButton::MoveBucket:
        case targetButton::Picker: return BoosterTypes::MoveBlockedBucket;
        case targetButton::FillBucket: return BoosterTypes::FillABucket;
        case targetButton::Shuffle: return BoosterTypes::Shuffle;
        case targetButton::Stash: return BoosterTypes::Stash;
        case targetButton::Mania: return BoosterTypes::Mania;
        default: return BoosterTypes::ExtraSlot;
    }
}

// The stage shows a booster: the player gets some, and the hand points at its button.
static void PointAtBooster(VroskTemplate::TutorialStage& stage, BoosterTypes type) {
    const Ref<BoosterButton> button = UIManager::instance && UIManager::instance->boosterPanel
                                          ? UIManager::instance->boosterPanel->GetButton(type)
                                          : nullptr;
    if (BoosterManager::instance && BoosterManager::instance->GetBoosterCount(type) < 1)
        BoosterManager::instance->AddBooster(type, 2);
    const InitializeManager* hub = InitializeManager::instance.Get();
    if (type == BoosterTypes::MoveBlockedBucket && hub && hub->remoteBoosterConfig &&
        hub->remoteBoosterConfig->useNewMove)
        stage.instruction = "Use Picker Box Booster";
    if (!button) return;
    stage.onStageStart = [button] { button->SetInteractable(true); };
    if (const Camera* camera = Camera::Main())
        stage.targetPos = camera->ScreenToWorld(button->Position()) + Vector3(1, 0, 1);
    LogInfo("<color=cyan> Tutorial Target Pos for Button: {0}, {1}, {2}</color>", stage.targetPos.x, stage.targetPos.y,
        stage.targetPos.z);
}

void LevelManager::SetUpTutorial(LevelBase* levelBase, const LevelData& levelData) {
    const GameManager* game = GameManager::instance.Get();
    if ((game && game->IsQaReplayActive()) || !levelData.hasTutorial || TutorialManager::IsShown(calculatedLevel()))
        return;
    auto* tutorial = levelBase->object->AddComponent<TutorialManager>();
    tutorial->textPos = levelData.tutorialHandWorldPosition;
    tutorial->saveCount = calculatedLevel();
    if (UIManager::instance && UIManager::instance->boosterPanel) UIManager::instance->boosterPanel->UpdateBoosterUI();
    for (const TutorialStage& from : levelData.tutorialStages) {
        VroskTemplate::TutorialStage stage{
            from.instruction, from.targetPos, from.handRotation, from.completeOnBoosterUse, from.clickableBuckets, {}};
        if (from.targetButton != targetButton::None) PointAtBooster(stage, ToBooster(from.targetButton));
        tutorial->stages.push_back(std::move(stage));
    }
    // The second level teaches to hold the screen, where that does something.
    if (game && game->level == 2 && InitializeManager::instance &&
        !InitializeManager::instance->IsConveyorHoldFeatureActive())
        tutorial->stages.clear();
}
