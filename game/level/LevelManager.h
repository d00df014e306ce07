#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

class CoreStreakInGame;
class Ground;
struct MetaLevelColor;

// Builds the level when the gameplay scene starts, says which art the board is made of, and carries
// out a win or a loss. One stands in each gameplay scene and goes with it.
class LevelManager : public Component {
public:
    static PerRun<Ref<LevelManager>> instance;
    static int& calculatedLevel();  // layout rank of the level, as the level choice gave it; outlives the scene

    // ---- the level
    const LevelData* selectedLevel = nullptr;
    Vector2Int levelDimensions{0, 0};  // (rows, columns)
    bool isLoopLevel = false;  // chosen from the loop after the main list
    static int DifficultyOf(const LevelData& level, int rank);  // 0 easy, 1 medium, 2 hard, 3 very hard
    int WinReward() const;  // coins
    const LevelConfig* levelConfig = nullptr;

    // ---- its end. A pending fail sets isFailed too; a continue or a booster clears it again.
    bool isSuccess = false;
    bool isFailed = false;
    bool IsGameEnded() const { return isSuccess || isFailed; }
    bool IsFailPending() const { return isFailed && !_failFinalized; }
    Event<> startEvent;  // the level is built
    Event<bool> endGameEvent;  // won, or lost for good

    void Success();
    void Fail(FailType failType);  // asks again after 2 s whether it is true
    void FailWithoutSecondCheck(FailType failType);
    void OnFail(FailType failType);
    void Abandon();  // the player leaves: nothing on the board wins or loses the level any more
    void ShowAffirmationText();  // a word of praise above the board
    Routine LiftCoverAnyway();  // in three seconds, unless it is closed anew until then

    // ---- what the art in use decides
    const Template* BallPrefab() const;
    const Template* FakeBallPrefab() const;  // balls that fly into buckets
    const Template* BucketPrefab() const;
    std::string PrefabFolderPath() const;  // "Prefabs_New/" or "Prefabs/"
    MetaLevel* metaLevel() const;  // the theme

    // ---- for element spawners
    Vector2 GridSpacing() const;  // x between rows, y between columns
    Vector3 CellPosition(int row, int column) const;  // below the level root's bucketParent
    Object* PlaceOnBoard(const Template* prefab, int row, int column, std::string name) const;
    static void AddWallDestroyerChild(Object* parent);  // the wall leaves room for it
    static constexpr float COLUMN_SPACING = 2, ROW_SPACING = 2;  // where no settings say otherwise
    static constexpr float ChainLinkAnchorElevationScale = 1.5f;

    // One spawner for each kind of element, run in this order; each stands in a file of its own.
    void SpawnObstacles(LevelBase* levelBase, const LevelData& levelData);
    void SpawnCarriers(LevelBase* levelBase, const LevelData& levelData);
    static void AssignNextCarriers(LevelBase* levelBase);
    void SpawnPins(LevelBase* levelBase, const LevelData& levelData);
    void SpawnCurtains(LevelBase* levelBase, const LevelData& levelData);
    void SpawnChains(LevelBase* levelBase, const LevelData& levelData);
    void SpawnBoxingBoxes(LevelBase* levelBase, const LevelData& levelData);
    void SpawnElevators(LevelBase* levelBase, const LevelData& levelData);
    void SpawnBarriers(LevelBase* levelBase, const LevelData& levelData);
    void SpawnLights(LevelBase* levelBase, const LevelData& levelData);
    void SpawnLines(LevelBase* levelBase, const LevelData& levelData);
    void SpawnBoxArea(LevelBase* levelBase, const LevelData& levelData);
    void SpawnCages(LevelBase* levelBase, const LevelData& levelData);
    void SpawnCompass(LevelBase* levelBase, const LevelData& levelData);
    void SpawnArrowBoxes(LevelBase* levelBase, const LevelData& levelData);
    void SpawnDirections(LevelBase* levelBase, const LevelData& levelData);
    static void AssignNextDirection(LevelBase* levelBase);
    void SpawnRainbowMoves(LevelBase* levelBase, const LevelData& levelData);
    void SpawnChainBoxes(LevelBase* levelBase, const LevelData& levelData);
    void SpawnBoxCrates(LevelBase* levelBase, const LevelData& levelData);
    void SpawnCandyBoxes(LevelBase* levelBase, const LevelData& levelData);
    void SpawnNumberBoxes(LevelBase* levelBase, const LevelData& levelData);
    void SpawnColorBoxes(LevelBase* levelBase, const LevelData& levelData);
    Routine CheckBoxingBoxAssignmentsAfterInitialization(Ref<LevelBase> levelBase, int rows, int columns);

    // ---- set in the scene file
    Ref<CanvasGroup> fader;  // covers the screen until the main belt is ready
    Ref<RaycastController> raycastController;
    Ref<CoreStreakInGame> coreStreak;
    Ref<Ground> ground;  // endless, so that it fits every display
    Ref<MeshRenderer> itemAreaRenderer;  // what lies between the belt and the slots
    Ref<Object> wallParent;
    Ref<WallPartManager> wallPartManager;  // found on wallParent
    Ref<MetaLevel> metaLevelRaw, metaLevelRawNew;
    std::vector<std::string> affirmTexts;  // words of praise: keys in the texts
    Ref<WorldText> affirmText;
    Ref<Object> affirmTextParent;  // moves it up
    const Template* ballPrefab = nullptr;
    const Template* ballPrefabNew = nullptr;
    const Template* fakeBallPrefab = nullptr;
    const Template* levelBasePrefab = nullptr;
    const Template* levelBasePrefabNew = nullptr;
    const Template* bucketPrefab = nullptr;
    const Template* bucketPrefabNew = nullptr;
    int numberOfLooping = 0;  // told to the analytics

protected:
    friend struct TypeTableOf<LevelManager>;
    void OnWake() override;
    void OnStart() override;
    void OnDestroy() override;

private:
    void ConstructLevel();
    void SpawnElements(LevelBase* levelBase, const LevelData& levelData);
    void PlaceBuckets(LevelBase* levelBase, const LevelData& levelData);
    void SetupRopeConnections(LevelBase* levelBase, const LevelData& levelData);
    void SetupGridSystem(LevelBase* levelBase, const LevelData& levelData);
    void PlaceConveyor(LevelBase* levelBase, const LevelData& levelData, const MetaLevelColor* theme);
    void SetUpTutorial(LevelBase* levelBase, const LevelData& levelData);
    const MetaLevelColor* SetLevelColor(const LevelData& levelData);
    Routine RefreshCameraLater();
    void AnalyticsOnStart();
    void DoFader();
    Routine OpenFader();
    static bool IsCurrentFailAttempt(
        const LevelManager* owner, const LevelBase* levelBase, bool wasQaReplay, int attemptGeneration);
    Task<void> ConfirmFail(FailType failType, Ref<LevelBase> levelBase, int attemptGeneration, bool wasQaReplay);

    int _failAttemptGeneration = 0;  // a pending attempt counts only while this is still its number
    bool _failFinalized = false;  // OnFail has run for the present loss
    int coverCalls = 0;  // of LiftCoverAnyway: the last one counts
    Ref<Sequence> affirmTextSequence;
};
