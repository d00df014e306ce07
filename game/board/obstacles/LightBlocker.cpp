/*
 * Runs a light that keeps its board cell closed until its whole group may go. SpawnLights places
 * the lights and only then lets them look at the cells they watch. A red light looks again after a
 * move, when a watched cell loses its bucket, or through NotifyBlockingRedWatchesMayHaveChanged.
 * If all its cells are free it turns yellow and reports to LightGroupCoordinator, which calls
 * BeginGreenResolve on the members once the whole group is yellow. The green bulb, the squash and
 * FinishDestroy follow, and the cell that opens may set off further lights.
 */
#include "game/board/obstacles/LightBlocker.h"
#include "engine/async/Routine.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/LightBlockerVisualTransitions.h"
#include "game/board/obstacles/LightGroupCoordinator.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include <algorithm>

TYPE_TABLE(LightBlocker, Component, OPTIONAL_FIELD(visualScaleRoot), OPTIONAL_FIELD(redVisual),
    OPTIONAL_FIELD(yellowVisual), OPTIONAL_FIELD(greenVisual), FIELD(stand), FIELD(watchMarks));

// By the bits of the mask, as (row, column).
static constexpr struct {
    int bit;
    Vector2Int step;
} neighbours[] = {{1, {-1, 0}}, {2, {1, 0}}, {4, {0, 1}}, {8, {0, -1}}};

// The low four bits win if one of them is set, so 17 gives 1. Otherwise the step decides: (-1, 0)
// gives 1. A step to no direct neighbour, such as (0, 0), gives 8, so the result is never 0.
int LightBlocker::NormalizeWatchMask(int watchMask, int watchRowDelta, int watchColumnDelta) {
    if (watchMask & 15) return watchMask & 15;
    for (const auto& neighbour : neighbours)
        if (neighbour.step == Vector2Int(watchRowDelta, watchColumnDelta)) return neighbour.bit;
    return 8;
}

// Needs only the level data, no placed light. Row 1, column 2 with mask 9 gives (0, 2) and (1, 1).
std::vector<Vector2Int> LightBlocker::WatchedCells(const LightData& data) {
    const int mask = NormalizeWatchMask(data.watchMask, data.watchRowDelta, data.watchColumnDelta);
    std::vector<Vector2Int> cells;
    for (const auto& neighbour : neighbours)
        if (mask & neighbour.bit) cells.push_back(Vector2Int(data.row, data.column) + neighbour.step);
    return cells;
}

void LightBlocker::Initialize(int groupId, int watchMask, int watchRowDelta, int watchColumnDelta, Grid* grid) {
    _groupId = groupId;
    _watchMask = NormalizeWatchMask(watchMask, watchRowDelta, watchColumnDelta);
    _occupiedGrid = grid;
    ResolveVisualReferences();
    // Read after ResolveVisualReferences, which may only just have found visualScaleRoot.
    _initialScale = (visualScaleRoot ? visualScaleRoot.Get() : object)->LocalScale();
    // If there is a bucket, that is what gets blocked; an empty cell is closed by its own flags
    // instead. ReleaseBucketBlock tells the two apart by _blockedBucket and isLightBlocked.
    if (grid) {
        _blockedBucket = grid->bucket();
        if (_blockedBucket) _blockedBucket->BlockByFeature(this);
        else {
            grid->canAcceptBucket = false;
            grid->isLightBlocked = true;
        }
        grid->isWall = false;
    }
    ShowStand();
    ShowWatchedCells();
    Phase = LightBlockPhase::BlockingRed;
    _visualFx->SnapToPhase(Phase);
    LightGroupCoordinator::Register(this, groupId);
    if (!LevelBase::instance || !grid) return;
    LevelBase::instance->onMoveDone.Add(this, &LightBlocker::OnMoveDoneRefresh);
    grid->onBucketChanged.Add(this, &LightBlocker::OnOwnCellChanged);
    for (const auto& neighbour : neighbours)
        if (Grid * cell; _watchMask & neighbour.bit &&
                         LevelBase::instance->TryGetGrid(Vector2Int(grid->row, grid->column) + neighbour.step, cell))
            cell->onBucketChanged.Add(this, &LightBlocker::OnWatchedCellChanged);
}

void LightBlocker::ResolveVisualReferences() {
    if (Object* model = object->Find("ModelHolder")) {
        if (!visualScaleRoot) visualScaleRoot = model;
        if (!redVisual) redVisual = model->Find("Red");
        if (!yellowVisual) yellowVisual = model->Find("Yellow");
        if (!greenVisual) greenVisual = model->Find("Green");
    }
    _visualFx = Get<LightBlockerVisualTransitions>();
    if (!_visualFx) _visualFx = object->AddComponent<LightBlockerVisualTransitions>();
    _visualFx->Bind(redVisual, yellowVisual, greenVisual);
}

// It stands on the lid of a bucket, or on the ground once a mover has taken that away.
void LightBlocker::ShowStand() {
    if (stand) stand->SetActive(!_occupiedGrid || !_occupiedGrid->bucket());
}

// A mark at each watched cell, in the colour of the group.
void LightBlocker::ShowWatchedCells() {
    static constexpr uint32_t colors[] = {0x48c8f0, 0xffc81e, 0xff7fb0, 0x8fe070};
    // Child i belongs to neighbours[i], so the order of the children matters, and a fifth child is
    // left alone. Colours repeat after four groups: 5 & 3 is 1, so group 5 looks like group 1.
    for (int i = 0; watchMarks && i < watchMarks->ChildCount() && i < 4; i++) {
        Object* mark = watchMarks->Child(i);
        mark->SetActive(_watchMask & neighbours[i].bit);
        if (auto* renderer = mark->GetInChildren<MeshRenderer>(true))
            renderer->OwnMaterial().SetColor(Color::Hex(colors[_groupId & 3]));
    }
}

// ---- red, while something stands where it looks

bool LightBlocker::IsNeighborCellClear(Vector2Int step) const {
    // A cell off the board counts as taken, so a light that looks there stays red.
    // IsWatchCellClear has already checked the level and the light's own cell.
    Grid* cell;
    return LevelBase::instance->TryGetGrid(Vector2Int(_occupiedGrid->row, _occupiedGrid->column) + step, cell) &&
           !cell->isWall && !cell->isBarrier && !cell->isLightBlocked && !cell->bucket();
}

bool LightBlocker::IsWatchCellClear() const {
    // A mask of 0, as before Initialize, needs its own test: all_of would find nothing watched and
    // answer true.
    if (!LevelBase::instance || !_occupiedGrid || _watchMask == 0) return false;
    return std::all_of(std::begin(neighbours), std::end(neighbours),
        [this](const auto& neighbour) { return !(_watchMask & neighbour.bit) || IsNeighborCellClear(neighbour.step); });
}

void LightBlocker::OnMoveDoneRefresh() {
    if (!IsActiveAndEnabled() || Phase != LightBlockPhase::BlockingRed || !IsWatchCellClear()) return;
    // The phase is set first because the coordinator reads it. The bulbs start before the notice:
    // the last light of a group gets BeginGreenResolve within that call, and a later
    // PlayRedToYellow would stop the sequence that leads to PlaySquashThenDestroy.
    Phase = LightBlockPhase::WatchClearYellow;
    _visualFx->PlayRedToYellow();
    LightGroupCoordinator::NotifyMemberTurnedYellow(_groupId);
}

// Carriers and send boxes take buckets away between the moves, and there may be no next one.
void LightBlocker::OnWatchedCellChanged(Grid* cell, Bucket*) {
    if (!cell->bucket() && Phase == LightBlockPhase::BlockingRed) LookAgainAtEndOfFrame();
}

Routine LightBlocker::LookAgainAtEndOfFrame() {
    co_await EndOfFrame();                      // a tunnel may fill the cell at once
    OnMoveDoneRefresh();
}

void LightBlocker::NotifyBlockingRedWatchesMayHaveChanged() {
    const LevelBase* level = LevelBase::InPlay();
    if (!level) return;
    for (LightBlocker* light : std::vector(level->lightBlockers))           // they leave the list
        if (light) light->OnMoveDoneRefresh();
}

// ---- green, and gone

void LightBlocker::BeginGreenResolve() {
    // Only yellow passes, so a second call cannot start the bulbs and the squash again.
    if (!IsActiveAndEnabled() || Phase != LightBlockPhase::WatchClearYellow) return;
    Phase = LightBlockPhase::ResolvingGreen;
    _visualFx->PlayYellowToGreen([self = Ref<LightBlocker>(this)] { self->PlaySquashThenDestroy(); });
}

void LightBlocker::PlaySquashThenDestroy() {
    if (_scaleTween) _scaleTween->Kill();
    // Only the height changes, and its target is at least 0.25: a height of 1 goes to 0.35, one of
    // 0.5 to 0.25 instead of 0.175.
    const Vector3 flat(_initialScale.x, std::max(0.35f * _initialScale.y, 0.25f), _initialScale.z);
    _scaleTween = &Tweens::Scale(visualScaleRoot ? visualScaleRoot.Get() : object, flat, 0.5f)
                       .SetEase(Ease::InOutSine)
                       .OnComplete([self = Ref<LightBlocker>(this)] { self->FinishDestroy(); });
}

void LightBlocker::FinishDestroy() {
    // The light is still in the level's list here, but the look that the release starts passes it
    // by, since it is no longer red. CheckFail comes last and so finds the cell given back.
    ReleaseBucketBlock();
    LeaveLevel();
    object->Destroy();
    if (LevelBase* level = LevelBase::InPlay()) level->CheckFail();
}

void LightBlocker::ForceReleaseAndDestroy() {
    if (_visualFx) _visualFx->KillSequence();
    if (_scaleTween) _scaleTween->Kill();
    // Unlike in FinishDestroy, the light leaves the list before the release: it may still be red,
    // and the look at the end of the release could turn it yellow while it goes.
    LeaveLevel();
    ReleaseBucketBlock();
    object->Destroy();
}

void LightBlocker::LeaveLevel() {
    LightGroupCoordinator::Unregister(this, _groupId);
    LevelBase* level = LevelBase::InPlay();
    if (!level) return;
    level->onMoveDone.Remove(this, &LightBlocker::OnMoveDoneRefresh);
    std::erase_if(level->lightBlockers, [this](LightBlocker* light) { return light == this; });
}

void LightBlocker::ReleaseBucketBlock() {
    // Takes effect once, for whichever of FinishDestroy, ForceReleaseAndDestroy and OnDestroy gets
    // here first.
    if (std::exchange(_released, true)) return;
    if (Bucket* bucket = std::exchange(_blockedBucket, nullptr)) {
        bucket->ReleaseByFeature(this);
        bucket->SetAroundBuckets();
    }
    if (_occupiedGrid && _occupiedGrid->isLightBlocked) {  // else something else may have closed it since
        _occupiedGrid->isLightBlocked = false;
        _occupiedGrid->canAcceptBucket = true;
    }
    // Has to follow the clearing of the flags, because IsNeighborCellClear reads isLightBlocked of
    // this cell.
    NotifyBlockingRedWatchesMayHaveChanged();
    LevelBase* level = LevelBase::InPlay();
    if (!level) return;
    level->CheckAllCarriersForMovement();
    LookAtBoardAgain();
    level->ReevaluateAllBoxingBoxTriggers();
}

// Gives the cell back too when the object is destroyed in some other way than the two above; after
// those, ReleaseBucketBlock returns at once.
void LightBlocker::OnDestroy() {
    LightGroupCoordinator::Unregister(this, _groupId);
    if (!LevelBase::InPlay()) return;
    LevelBase::instance->onMoveDone.Remove(this, &LightBlocker::OnMoveDoneRefresh);
    ReleaseBucketBlock();
}

void LevelManager::SpawnLights(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.lights.empty()) return;
    const std::string path = PrefabFolderPath() + "Light";
    const auto* prefab = LoadAsset<Template>(path);
    if (!prefab) return LogWarning("Light prefab not found at Resources/{0}", path);
    // No light may look before this loop ends: a later one can still close an empty cell that an
    // earlier one watches, or clear isWall on it.
    for (const LightData& data : levelData.lights) {
        Grid* grid;
        if (!levelBase->TryGetGrid(data.row, data.column, grid)) {
            LogError("Light is outside of grid at row={0} column={1}", data.row, data.column);
            continue;
        }
        Object* placed = PlaceOnBoard(
            prefab, data.row, data.column, Format("Light_{0}_{1}_g{2}", data.row, data.column, data.groupId));
        auto* light = placed->Get<LightBlocker>();
        if (!light) light = placed->AddComponent<LightBlocker>();
        AddWallDestroyerChild(placed);
        light->Initialize(data.groupId, data.watchMask, data.watchRowDelta, data.watchColumnDelta, grid);
        levelBase->lightBlockers.push_back(light);
    }
    LightBlocker::NotifyBlockingRedWatchesMayHaveChanged();     // a group is complete before it can turn green
}
