/*
 * Brings a level onto the gameplay scene and lifts the cover from it. Waking claims the single
 * instance and closes the cover; starting picks a level, reads its size and theme, and then places
 * root, buckets, ropes, cells, elements, belt and tutorial in that order, since later steps read
 * what earlier ones stored. The cover opens when the main belt reports ready, or after three
 * seconds if it doesn't. One switch for the art decides between two sets of prefabs, folders and
 * themes. Once the level stands, its buckets and balls are counted for the analytics.
 */
#include "game/level/LevelManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Camera.h"
#include "engine/render/Ground.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Scenes.h"
#include "engine/tween/Tween.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ElevatorBase.h"
#include "game/conveyor/Conveyor.h"
#include "game/conveyor/ConveyorArms.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/input/RaycastController.h"
#include "game/end_of_level/EndPanel.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameDatas.h"
#include "game/flow/GameManager.h"
#include "game/flow/ScriptableManager.h"
#include "game/flow/UIManager.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/MetaLevel.h"
#include "game/level/WallPartManager.h"
#include "liveops/foundation/core_streak/CoreStreakInGame.h"

// Holds what the scene sets. wallPartManager isn't among the fields, because ConstructLevel finds
// it on wallParent.
TYPE_TABLE(LevelManager, Component, FIELD(startEvent), FIELD(endGameEvent), FIELD(fader), FIELD(raycastController),
    FIELD(coreStreak), FIELD(ground), FIELD(itemAreaRenderer), FIELD(wallParent), FIELD(metaLevelRaw),
    FIELD(metaLevelRawNew), FIELD(affirmTexts), FIELD(affirmText), FIELD(affirmTextParent), FIELD(ballPrefab),
    FIELD(ballPrefabNew), FIELD(fakeBallPrefab), FIELD(levelBasePrefab), FIELD(levelBasePrefabNew), FIELD(bucketPrefab),
    FIELD(bucketPrefabNew), FIELD(numberOfLooping));

PerRun<Ref<LevelManager>> LevelManager::instance;

// Zero stands for "not set yet" and is turned into 1 on reading, so callers get at least the first
// level unless a negative number was stored. The result is a reference, and ConstructLevel writes
// through it.
int& LevelManager::calculatedLevel() {
    static PerRun<int> level;
    if (*level == 0) *level = 1;
    return *level;
}

// ---- life

void LevelManager::OnWake() {
    // A second manager in the scene stays idle: it never becomes the instance, and OnStart checks
    // for that before it builds.
    if (instance) return;
    instance = this;
    const InitializeManager* hub = InitializeManager::instance;
    // The instance is already set at this point, so OnStart also asks for the InitializeManager
    // and builds nothing while the other scene loads.
    if (!hub) return Scenes::Load("Initializer");           // the scene was opened directly
    levelConfig = hub->LoadedConfig();
    if (BoosterManager* boosters = BoosterManager::instance) {
        boosters->GetFeatureValuesFromInitializer();
        boosters->ResetExtraSlotUsageForNewLevel();         // before the bar looks whether one can be had
    }
    if (!fader) return;
    BusSystem::OnMainConveyorReady->Add(this, &LevelManager::DoFader);
    fader->object->SetActive(true);
    fader->alpha = 1;
    LiftCoverAnyway();
}

void LevelManager::OnStart() {
    if (instance == this && InitializeManager::instance) ConstructLevel();
}

void LevelManager::OnDestroy() { BusSystem::OnMainConveyorReady->Remove(this, &LevelManager::DoFader); }

// A belt whose balls don't add up is never ready. The player still gets to see the level, and a way out of it.
Routine LevelManager::LiftCoverAnyway() {
    // Each call takes a new number and only the latest may act. If a second call comes while the
    // first still waits, coverCalls is 2, and the first wakes with 1 and ends.
    const int call = ++coverCalls;
    co_await UnscaledSeconds(3);
    // An alpha below 1 means that DoFader has already run, so the usual opening isn't repeated and
    // the end panel is left alone.
    if (call != coverCalls || !fader || fader->alpha < 1) co_return;
    DoFader();
    if (UIManager::instance && UIManager::instance->endPanel) UIManager::instance->endPanel->UnlockEndLevelContinue();
}

void LevelManager::DoFader() {
    if (!fader || fader->alpha < 1) return;     // it was lifted before, and may be closing again
    fader->blocksTouches = false;               // the HUD takes touches as soon as the board does
    OpenFader();
}

// The level's first picture takes longer than the others: it is drawn below the cover, which then opens evenly.
Routine LevelManager::OpenFader() {
    // A reference of its own, so that the steps of the tween need the cover only and not this
    // manager.
    const Ref<CanvasGroup> cover = fader;
    // Just below full, so the scene is drawn beneath while the player still sees the cover. It
    // also tells DoFader that the opening has begun, and a second ready event does nothing.
    cover->alpha = CanvasGroup::AlmostOpaque;
    co_await NextFrame();
    if (cover->blocksTouches) co_return;        // it closes again
    // Half a second in unscaled time, so a paused or slowed game doesn't hold it up. The object is
    // switched off only at the end.
    Tweens::To([cover] { return cover->alpha; }, [cover](float alpha) { cover->alpha = alpha; }, 0, 0.5f)
        .SetUnscaled()
        .SetTarget(cover)
        .OnComplete([cover] { cover->object->SetActive(false); });
}

// ---- what the art in use decides

static bool UsesNewArt() { return InitializeManager::instance && InitializeManager::instance->remoteGameArt.useNewArt; }

// Without an InitializeManager the old art is used. Prefabs, folder and theme must all follow the
// same switch, or a board would mix both sets; the fake ball alone has one prefab for both.
const Template* LevelManager::BallPrefab() const { return UsesNewArt() ? ballPrefabNew : ballPrefab; }
const Template* LevelManager::FakeBallPrefab() const { return fakeBallPrefab; }
const Template* LevelManager::BucketPrefab() const { return UsesNewArt() ? bucketPrefabNew : bucketPrefab; }
std::string LevelManager::PrefabFolderPath() const { return UsesNewArt() ? "Prefabs_New/" : "Prefabs/"; }
MetaLevel* LevelManager::metaLevel() const { return UsesNewArt() ? metaLevelRawNew : metaLevelRaw; }

Vector2 LevelManager::GridSpacing() const {
    const GameDatas& settings = ScriptableManager::Settings();
    return {settings.bucketRowSpacing, settings.bucketColumnSpacing};
}

// ---- the build

void LevelManager::ConstructLevel() {
    if (Camera* camera = Camera::Main()) camera->ambientLight = UsesNewArt() ? 0.75f : 1;
    GameManager* game = GameManager::instance;
    int layoutRank = 1;
    // layoutRank and isLoopLevel are filled in by the call. The rank is kept in calculatedLevel
    // below, before SetUpTutorial reads it to see whether the tutorial was shown.
    selectedLevel = game ? game->PlayLevelData(layoutRank, isLoopLevel) : nullptr;
    // A missing GameManager ends here as well, which is why game can be used without a check
    // further down.
    if (!selectedLevel) {
        LogLine(LogLevel::Error, this, "[LevelManager] There is no level to play.");
        return Scenes::Load("MainMenu");
    }
    const LevelData& levelData = *selectedLevel;
    levelDimensions = levelData.GetLevelDimensions();
    // Has to come before SetLevelColor, which does its colouring only when a wall manager was
    // found.
    wallPartManager = wallParent ? wallParent->Get<WallPartManager>() : nullptr;
    const MetaLevelColor* theme = SetLevelColor(levelData);
    calculatedLevel() = layoutRank;

    const Template* rootPrefab = UsesNewArt() ? levelBasePrefabNew : levelBasePrefab;
    Object* root = rootPrefab ? rootPrefab->Create() : nullptr;
    LevelBase* levelBase = root ? root->Get<LevelBase>() : nullptr;
    // If the prefab gives no LevelBase, one that already stands in the scene is used.
    if (!levelBase) levelBase = FindFirst<LevelBase>();
    // Without a board the elements, belt and tutorial are skipped, but the panel is still reset
    // and the start event still raised.
    if (levelBase && levelBase->bucketParent && BucketPrefab()) {
        // Buckets must be there before ropes can tie them, and cells must exist before elements
        // are spawned, as these change or look up cells.
        levelBase->CreateGrids(levelDimensions.x, levelDimensions.y, levelBase->bucketParent->Position().z);
        PlaceBuckets(levelBase, levelData);
        SetupRopeConnections(levelBase, levelData);
        SetupGridSystem(levelBase, levelData);
        SpawnElements(levelBase, levelData);
        PlaceConveyor(levelBase, levelData, theme);
        SetUpTutorial(levelBase, levelData);
        // Put off to the end of the frame, so that the elements placed above are already there
        // when the walls are built.
        if (wallPartManager) wallPartManager->BuildAtEndOfFrame(levelBase);
        // This looks at the level's data and not at the tutorial just made, so a level with
        // tutorial stages starts without rockets even when the player has seen them before.
        if (coreStreak && (!levelData.hasTutorial || levelData.tutorialStages.empty()))
            coreStreak->CheckRockets(levelBase);
    }
    RefreshCameraLater();
    if (UIManager::instance && UIManager::instance->endPanel) UIManager::instance->endPanel->ResetForNewLevel();
    startEvent.Raise();
    if (!game->IsQaReplayActive()) AnalyticsOnStart();
    // The whole board is moved at once, after everything was placed by local positions.
    // CreateGrids was given the z from before this shift.
    if (UsesNewArt() && levelBase && levelBase->bucketParent) {
        Object* board = levelBase->bucketParent;
        board->SetLocalPosition(board->LocalPosition() + Vector3(0, 0, -0.5f));
    }
}

// Later ones see what earlier ones have placed, and clear walls that stand in their way.
void LevelManager::SpawnElements(LevelBase* levelBase, const LevelData& levelData) {
    SpawnObstacles(levelBase, levelData);
    SpawnCarriers(levelBase, levelData);
    SpawnPins(levelBase, levelData);
    SpawnCurtains(levelBase, levelData);
    SpawnChains(levelBase, levelData);
    SpawnBoxingBoxes(levelBase, levelData);
    SpawnElevators(levelBase, levelData);
    SpawnBarriers(levelBase, levelData);
    SpawnLights(levelBase, levelData);
    SpawnLines(levelBase, levelData);
    SpawnBoxArea(levelBase, levelData);
    SpawnCages(levelBase, levelData);
    SpawnCompass(levelBase, levelData);
    SpawnArrowBoxes(levelBase, levelData);
    SpawnDirections(levelBase, levelData);
    SpawnRainbowMoves(levelBase, levelData);
    SpawnChainBoxes(levelBase, levelData);
    SpawnBoxCrates(levelBase, levelData);
    SpawnCandyBoxes(levelBase, levelData);
    SpawnNumberBoxes(levelBase, levelData);
    SpawnColorBoxes(levelBase, levelData);
}

// "Oval_Long_3" is the template "Oval_Long": the last part only tells authors how much fits on it.
static std::string ConveyorTemplateName(const std::string& name) {
    // Cuts at the last underscore whatever follows it, so a "Long" name needs its count:
    // "Oval_Long" alone would become "Oval". A name without an underscore stays whole, since
    // substr then takes everything.
    return name.find("Long") != name.npos ? name.substr(0, name.rfind('_')) : name;
}

static std::string PlainConveyorFor(const LevelData& levelData) {
    const bool hasLeft = !levelData.leftTypeCreators.empty(), hasRight = !levelData.rightTypeCreators.empty();
    return hasLeft && hasRight ? "OvalTwoArms" : hasLeft ? "OvalLeftArm" : hasRight ? "OvalRightArm" : "Oval";
}

void LevelManager::PlaceConveyor(LevelBase* levelBase, const LevelData& levelData, const MetaLevelColor* theme) {
    const auto create = [&](const std::string& name) -> Conveyor* {
        const auto* prefab =
            name.empty() ? nullptr : LoadAsset<Template>((UsesNewArt() ? "Conveyors_New/" : "Conveyors/") + name);
        Object* belt = prefab ? prefab->Create(levelBase->object) : nullptr;
        auto* conveyor = belt ? belt->Get<Conveyor>() : nullptr;
        // A template that is only an arm counts as no belt, although ConveyorArms is a Conveyor
        // too.
        if (conveyor && !dynamic_cast<ConveyorArms*>(conveyor)) return conveyor;
        // Destroyed at once, so that the second try below doesn't leave two belts under the level
        // root.
        if (belt) belt->DestroyNow();           // an arm alone
        return nullptr;
    };
    Conveyor* conveyor = create(ConveyorTemplateName(levelData.conveyorName));
    if (!conveyor) conveyor = create(PlainConveyorFor(levelData));  // without a belt the level would never begin
    if (!conveyor) return;
    conveyor->object->name = "Conveyor";
    if (!theme) return;
    conveyor->ChangeWallMaterials(theme->ConveyorCornerMaterial);
    conveyor->ChangeShadowMaterials(theme->ConveyorShadowMaterial);
}

Routine LevelManager::RefreshCameraLater() {
    co_await Seconds(0.3f);
    // The level may have gone during the wait, so the instance is looked up only now.
    if (LevelBase::instance) LevelBase::instance->ForceApplyCameraSettings();
}

// In boxes and below lifts. They come onto the board later, and the level isn't won without them.
static int CountWaitingBuckets(const LevelData& level) {
    // Lifts are counted from the scene, so this must run after SpawnElements. A lift 2 wide and 3
    // high adds 6; a boxing box that isn't active adds nothing.
    int count = 0;
    for (const BoxingBoxData& box : level.boxingBoxes) count += box.isActive ? int(box.nestedBallTypes.size()) : 0;
    for (const BoxAreaData& box : level.boxAreas) count += int(box.nestedBallTypes.size());
    if (LevelBase::instance)
        for (const Object* placed : LevelBase::instance->elevators)
            if (const auto* lift = placed ? placed->Get<ElevatorBase>() : nullptr) count += lift->width * lift->height;
    return count;
}

void LevelManager::AnalyticsOnStart() {
    PuzzleAnalytics* analytics = PuzzleAnalytics::Instance;
    if (!analytics) return;
    analytics->ResetAttemptValues();
    int onScene = 0, inTunnels = 0, notBuckets = 0, balls = 0;
    for (const BucketData& bucket : selectedLevel->buckets) {
        notBuckets += bucket.color == BallTypes::None;
        // A tunnel counts by the buckets inside it and never as one itself. Two free coloured
        // buckets, a chained one, a tunnel with 4 and a lift of 2 by 3 give 2 + 4 + 6 = 12 to
        // clear.
        if (bucket.tunnelDirection != TunnelDirection::None) inTunnels += int(bucket.nestedBallTypes.size());
        else onScene += bucket.color != BallTypes::None && !bucket.isChain;
    }
    const int toClear = onScene + inTunnels + CountWaitingBuckets(*selectedLevel);
    analytics->AddMovesLeft(toClear);           // none left will mean that the level was won
    LogInfo(
        "<color=#ADFF2F> Buckets : {0}</color> | <color=#00BFFF> Scene : {1}</color> | <color=yellow> Tunnels : {2}</color> | <color=red> Not Bucket : {3}</color>",
        toClear, onScene, inTunnels, notBuckets);
    // Adds up the runs of the main belt and both arms: 20, 10 and 0 balls make 30, and 5 * 30 =
    // 150 is reported.
    for (const auto* runs :
        {&selectedLevel->typeCreators, &selectedLevel->rightTypeCreators, &selectedLevel->leftTypeCreators})
        for (const TypeCreator& run : *runs) balls += run.ballCount;
    analytics->OnGameStart(GameManager::instance->level, 5 * balls, selectedLevel->name, numberOfLooping);
}
