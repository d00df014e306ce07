/*
 * Brings a level to life, keeps the cells of its board and cleans up after it. StartLevel reads
 * the speeds and gathers the belts, then sets their points up a frame later, while SetUpBuckets
 * runs beside it with waits of its own: it fills the lists of buckets and tunnels, prepares them
 * and ends with the first check for a win or a fail. The cells lie row by row in one flat list,
 * which CreateGrids must size before PlaceGrid fills it; every lookup goes through GridAt.
 * Teardown takes back the event handler and resets what is shared between levels.
 */
#include "game/level/LevelBase.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/base/EnumName.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Camera.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/buckets/SendBoxDispatcher.h"
#include "game/board/obstacles/BoosterBlock.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/conveyor/ArmsFollower.h"
#include "game/conveyor/ConveyorArms.h"
#include "game/conveyor/CustomSplineFollower.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameDatas.h"
#include "game/flow/GameManager.h"
#include "game/flow/ScriptableManager.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include <algorithm>
#include <glm/geometric.hpp>

TYPE_TABLE(LevelBase, Component, FIELD(bucketParent), OPTIONAL_FIELD(levelCamera), METHOD(StartRightArmsFollowers),
    METHOD(StartLeftArmsFollowers), METHOD(StopRightArmsFollowers), METHOD(StopLeftArmsFollowers));

PerRun<Ref<LevelBase>> LevelBase::instance;

// ---- life

void LevelBase::OnWake() {
    instance = this;
    // The dispatcher's state is shared and not part of the level, so it is reset here as well as
    // in OnDestroy.
    SendBoxDispatcher::Reset();
    if (!BucketPathfinder::instance) Object::Create("BucketPathfinder")->AddComponent<BucketPathfinder>();
    FrameCamera();
}

// OnDisable kills the speed tweens, which may leave the speeds part of the way. Once the finishing
// boost has been given, they are therefore set straight to their final values.
void LevelBase::OnEnable() {
    if (!one) return;
    conveyorSpeed = _finishConveyorSpeed;
    followerSpeed = _finishFollowerSpeed;
    ApplySpeedsToKnownConveyors();
}

// The instance may still point to a level that is being torn down; callers get null for that one
// too.
LevelBase* LevelBase::InPlay() {
    LevelBase* level = instance;
    return level && !level->object->IsBeingDestroyed() ? level : nullptr;
}

void LevelBase::OnStart() { StartLevel(); }
void LevelBase::OnDisable() { KillConveyorSpeedTweens(); }

void LevelBase::OnDestroy() {
    KillConveyorSpeedTweens();
    BusSystem::OnEmptyAreaClicked->Remove(this, &LevelBase::OnEmptyAreaClicked);
    SendBoxDispatcher::Reset();
    Conveyor::ResetAllSpeedBoosts();
    CustomSplineFollower::ClearSplineLengthCache();
}

// All of the type in the scene, as far as they are switched on.
template <class T> static std::vector<Ref<T>> FindEnabled() {
    std::vector<Ref<T>> found;
    for (T* component : FindAll<T>())
        if (component->IsEnabled()) found.push_back(component);
    return found;
}

Routine LevelBase::StartLevel() {
    // Without an InitializeManager the defaults of RemoteInGameSetting apply. Both speeds must be
    // set before SetupConveyorPoints, which hands them to the belt and its points.
    const RemoteInGameSetting speeds =
        InitializeManager::instance ? InitializeManager::instance->remoteInGameSetting : RemoteInGameSetting();
    conveyorSpeed = speeds.conveyorSpeed;
    followerSpeed = speeds.followerSpeed;
    BusSystem::OnEmptyAreaClicked->Add(this, &LevelBase::OnEmptyAreaClicked);
    conveyors = FindEnabled<Conveyor>();
    conveyorArms = FindEnabled<ConveyorArms>();
    armsFollowers = FindEnabled<ArmsFollower>();
    boosterBlocks = FindEnabled<BoosterBlock>();
    // Not awaited: it goes on beside this routine, so neither may count on the other being done.
    SetUpBuckets();
    co_await NextFrame();  // the first one has enough to do, and the cover still lies on the level
    SetupConveyorPoints();
    co_await EndOfFrame();
    ApplySavedConveyorUiBoostIfNeeded();
}

// Elements have placed buckets of their own by the end of the first frame.
Routine LevelBase::SetUpBuckets() {
    co_await EndOfFrame();
    buckets.clear();
    tunnels.clear();
    for (Object* child : bucketParent->Children()) {
        if (auto* bucket = child->Get<Bucket>()) buckets.push_back(bucket);
        if (auto* tunnel = child->Get<Tunnel>()) tunnels.push_back(tunnel);
    }
    // Buckets waiting in a tunnel are its children, not those of bucketParent, so the first loop
    // misses them. The search keeps a bucket from being listed twice.
    for (Tunnel* tunnel : tunnels)
        for (Object* child : tunnel->object->Children())
            if (auto* waiting = child->Get<Bucket>();
                waiting && std::find(buckets.begin(), buckets.end(), waiting) == buckets.end())
                buckets.push_back(waiting);
    co_await Seconds(0.1f);
    // Walked by number with the size read anew, so a bucket added during a call is reached too.
    // All send boxes are ready before the second loop lets the first bucket look around.
    for (size_t i = 0; i < buckets.size(); i++)
        if (buckets[i]) buckets[i]->sendBox.Initialize(buckets[i]);
    for (size_t i = 0; i < buckets.size(); i++)
        if (buckets[i]) buckets[i]->SetAroundBuckets();
    DisableAllChainBuckets();
    CreatePlaceholderBuckets();
    SendBoxDispatcher::SetupDesignatedTargets();
    // An empty level has to ask CheckWin, since CheckFail returns at once when there are no
    // buckets.
    co_await Seconds(1);  // the belt is full by then
    // Where nothing can move no other event would ask.
    if (buckets.empty()) CheckWin();
    else CheckFail();
}

// They stand for a tunnel's next bucket while it slides out, so that others find the cell taken.
void LevelBase::CreatePlaceholderBuckets() {
    const LevelManager* manager = LevelManager::instance.Get();
    const Template* prefab = manager && manager->levelConfig ? manager->BucketPrefab() : nullptr;
    if (!prefab) return;
    const GameDatas& settings = ScriptableManager::Settings();
    for (Tunnel* tunnel : tunnels) {
        if (!tunnel || tunnel->direction == TunnelDirection::None) continue;
        const Vector2Int step = StepOf(tunnel->direction);
        // The step holds rows in x and columns in y. Rows grow towards smaller z, hence the minus:
        // a step of (1, 0) with rows 2 apart gives an offset of -2 along z.
        const Vector3 offset(
            float(step.y) * settings.bucketColumnSpacing, 0, float(-step.x) * settings.bucketRowSpacing);
        // SetUpBuckets has read the children of bucketParent by now, so it does not take this one
        // for a real bucket.
        Object* placeholder = prefab->Create(tunnel->Position() + offset, Quaternion(1, 0, 0, 0), bucketParent);
        placeholder->name = "PlaceholderBucket_" + tunnel->object->name + "_" + EnumName(tunnel->direction);
        placeholder->SetActive(false);
        // The parts are switched off one by one as well, so switching on the placeholder itself
        // would still show none of them.
        for (Object* part : placeholder->Children()) part->SetActive(false);
        placeholderBuckets.push_back(placeholder);
    }
}

// ---- cells

void LevelBase::CreateGrids(int rows, int columns, float newFrontRowZ) {
    rowCount = rows;
    columnCount = columns;
    frontRowZ = newFrontRowZ;
    grids.assign(size_t(rows * columns), nullptr);
}

// Row and column must lie on the board, as nothing checks them here. With 5 columns, row 2 and
// column 3 give place 13.
void LevelBase::PlaceGrid(Grid* grid, int row, int column) {
    grid->SetGridPosition(row, column);
    grids[size_t(row * columnCount + column)] = grid;
}

Grid* LevelBase::GridAt(int row, int column) const {
    // The column needs its own check: with 5 columns, row 1 and column 5 would give place 10,
    // which is the first cell of row 2.
    const bool isOnBoard = row >= 0 && row < rowCount && column >= 0 && column < columnCount;
    return isOnBoard ? grids[size_t(row * columnCount + column)].Get() : nullptr;
}

// The assignment is meant: grid is always written, and is null whenever the result is false. In
// the overload below, x is the row and y the column.
bool LevelBase::TryGetGrid(int row, int column, Grid*& grid) const { return (grid = GridAt(row, column)); }
bool LevelBase::TryGetGrid(Vector2Int position, Grid*& grid) const { return (grid = GridAt(position.x, position.y)); }

bool LevelBase::TryGetGrid(Vector3 worldPosition, Grid*& grid) const {
    const GameDatas& settings = ScriptableManager::Settings();
    const Vector3 point = bucketParent->PointToLocal(worldPosition);
    // Columns are centred on the parent. With 5 of them, 1 apart, the middle is column 2, and a
    // local x of -1.8 gives 0.2, so column 0. Four columns have their middle at 1.5, between two
    // cells.
    const int column = RoundToInt(float(columnCount - 1) * 0.5f + point.x / settings.bucketColumnSpacing);
    // Row 0 lies at frontRowZ: with that at 3 and rows 1 apart, a local z of 1 is row 2. Points
    // off the board round to rows or columns that GridAt turns down.
    const int row = RoundToInt((frontRowZ - point.z) / settings.bucketRowSpacing);
    return TryGetGrid(row, column, grid);
}

Object* LevelBase::GetPlaceholderBucket(Vector3 worldPosition) const {
    Object* nearest = nullptr;
    float reach = 0.5f;
    for (Object* placeholder : placeholderBuckets) {
        // A missing placeholder is given the current reach as its distance, so the next line skips
        // it.
        const float distance = placeholder ? glm::distance(placeholder->Position(), worldPosition) : reach;
        if (distance >= reach) continue;
        nearest = placeholder;
        // Each find narrows the reach: after one at 0.4 only a nearer one can replace it. Exactly
        // 0.5 is already too far. Placeholders that are switched off are found as well.
        reach = distance;
    }
    return nearest;
}

// Gives 0, 1, 2 and so on if it starts at 0. The counter stays one above the last id, and
// CheckAllDirectionsForMovement sizes its list by it.
int LevelBase::GetAvailableDirectionGroupID() { return directionGroupID++; }

// ---- the tutorial of holding the screen ends with a press beside the board

void LevelBase::OnEmptyAreaClicked(bool pressed) {
    const GameManager* game = GameManager::instance.Get();
    // Only the press counts, not the release, and only on level 2 with the hold feature on and no
    // replay running.
    const bool isHoldTutorial = pressed && game && !game->IsQaReplayActive() && game->level == 2 &&
                                InitializeManager::instance &&
                                InitializeManager::instance->IsConveyorHoldFeatureActive();
    if (!isHoldTutorial) return;
    if (auto* tutorial = Get<TutorialManager>()) tutorial->CompleteStage();
}
