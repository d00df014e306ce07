// How LevelManager prepares the tutorial of a level that the player sees for the first time.
#include "game/level/LevelManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/render/Camera.h"
#include "engine/scene/Need.h"
#include "engine/ui/RectTransform.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterButton.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"

using Stages = std::vector<VroskTemplate::TutorialStage>;

static const char* InstructionFor(BoosterTypes type) {
    constexpr const char* texts[BoosterTypesCount] = {"Use Add Slot Booster", "Use Move Box Booster",
        "Use Fill a Box Booster", "Use Shuffle Booster", "Use Stash Booster", "Use Mania Booster"};
    return texts[size_t(type)];
}

static bool CanBePressed(BoosterTypes type) {
    return BoosterManager::instance && BoosterManager::instance->IsBoosterUnlocked(type) &&
           BoosterManager::Catalogue().GetBoosterIndex(type) >= 0;
}

static void GiveForTutorial(BoosterTypes type) {
    constexpr int amount = 2, places = 3;       // that have a name of their own in the reports
    const RemoteBoosterConfig& list = BoosterManager::Catalogue();
    const int place = list.GetBoosterIndex(type);
    const SavesTogether saves;  // the gift and its report
    BoosterManager::instance->AddBooster(type, amount);
    ReportItem(list.GetBoosterIAP(type), amount, 0,
        Placement(int(Placement::give_starting_extra_slot) + (place < places ? place : 0)));
}

// The stage shows a booster: the player gets some, and the hand points at its button.
static void PointAtBooster(VroskTemplate::TutorialStage& stage, BoosterTypes type) {
    if (BoosterManager::instance->GetBoosterCount(type) < 1) GiveForTutorial(type);
    if (type == BoosterTypes::MoveBlockedBucket && BoosterManager::Catalogue().useNewMove)
        stage.instruction = "Use Picker Box Booster";
    const BoosterPanel* bar = UIManager::BoosterBar();
    const Ref<BoosterButton> button = bar ? bar->GetButton(type) : nullptr;
    if (!button) return;
    stage.button = button->lockedObj->Parent();
    stage.onStageStart = [button, place = stage.button] {
        button->SetInteractable(true);
        const Vector3 target = Camera::Main()->ScreenToWorld({Need<RectTransform>(place).OnDisplay(), 0});
        LogInfo("<color=cyan> Tutorial Target Pos for Button: ({0}, {1}, {2})</color>", target.x, target.y, target.z);
    };
}

// Levels are the same for all players, bars aren't. A stage whose booster this player can't press shows the one that
// the level unlocks instead, and is the last; without such a booster there is no tutorial.
static Stages StagesOf(const LevelData& levelData, int level) {
    Stages stages;
    for (const TutorialStage& from : levelData.tutorialStages) {
        stages.push_back(
            {from.instruction, from.targetPos, from.handRotation, from.completeOnBoosterUse, from.clickableBuckets});
        if (from.targetButton == targetButton::None) continue;
        if (const BoosterTypes named = TargetButtonExtension::ToBooster(from.targetButton); CanBePressed(named)) {
            PointAtBooster(stages.back(), named);
            continue;
        }
        int place;
        BoosterTypes unlocked;
        const RemoteBoosterConfig& list = BoosterManager::Catalogue();
        if (!list.IsTutorialLevel(level, place) || !list.TryGetBoosterAt(place, unlocked) || !CanBePressed(unlocked))
            return {};
        stages.back().instruction = InstructionFor(unlocked);
        PointAtBooster(stages.back(), unlocked);
        break;
    }
    return stages;
}

// One line on something new, which lies in the ring, until the first box leaves; the player may take any. The hand taps
// the one that shows what the line says.
static VroskTemplate::TutorialStage LessonOf(const LevelData& levelData, const LevelBase& levelBase, Vector2Int size) {
    VroskTemplate::TutorialStage stage{.instruction = levelData.lesson, .handRotation = {0, 0, 130}};
    for (int row = 0; row < size.x; row++)
        for (int column = 0; column < size.y; column++) stage.clickableBuckets.emplace_back(row, column);
    const Vector2 ring = levelData.lessonCell;
    const Vector2Int tap = levelData.lessonTap.x < 0 ? Vector2Int(ring) : levelData.lessonTap;
    if (const Grid* grid = levelBase.GridAt(tap.x, tap.y)) stage.cell = grid->object;
    const Vector2 away = (ring - Vector2(tap)) * LevelManager::instance->GridSpacing();
    stage.ringOffset = {away.y, 0, -away.x};
    return stage;
}

void LevelManager::SetUpTutorial(LevelBase* levelBase, const LevelData& levelData) {
    const GameManager* game = GameManager::instance.Get();
    if (!game || game->IsQaReplayActive() || TutorialManager::IsShown(calculatedLevel()) ||
        (!levelData.hasTutorial && levelData.lesson.empty()))
        return;
    auto* tutorial = levelBase->object->AddComponent<TutorialManager>();
    tutorial->textPos = levelData.tutorialHandWorldPosition;
    tutorial->saveCount = calculatedLevel();
    if (UIManager::instance && UIManager::instance->boosterPanel) UIManager::instance->boosterPanel->UpdateBoosterUI();
    if (!levelData.hasTutorial) {
        tutorial->takesPlaceOfBoosters = true;
        tutorial->stages = {LessonOf(levelData, *levelBase, levelDimensions)};
        return;
    }
    // The second level teaches to hold the screen, where that does something.
    if (game->level != 2 || InitializeManager::instance->IsConveyorHoldFeatureActive())
        tutorial->stages = StagesOf(levelData, game->level);
}
