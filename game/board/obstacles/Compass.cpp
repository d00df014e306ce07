/*
 * Lets one of up to four neighbouring buckets go and holds the others. Initialize picks the
 * neighbouring cells to watch, and every finished move makes SwitchState turn the direction by a
 * quarter and renew the holds. Between moves, OnGridBucketChanged holds buckets that arrive and
 * releases those that leave for a slot. The cells, the indicators and the steps share one order,
 * that of the directions, so one index serves them all.
 */
#include "game/board/obstacles/Compass.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshMoves.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ElevatorBase.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include <algorithm>

TYPE_TABLE(Compass, Component, FIELD(movePart), FIELD(indicators), FIELD(activeColor), FIELD(disabledColor));

using Way = CompassData::Direction;

// (row, column), in the order of the directions
static constexpr Vector2Int steps[] = {{-1, 0}, {0, 1}, {1, 0}, {0, -1}};

// Direction 3 wraps round to 0. A value outside 0 to 3 is logged and becomes Forward.
Way Compass::NextDirection(Way direction) const {
    if (int(direction) >= 0 && int(direction) < 4) return Way((int(direction) + 1) % 4);
    LogLine(LogLevel::Error, this, "This direction has no next direction defined!");
    return Way::Forward;
}

// A quarter turn for each direction, so 3 gives 270 degrees.
float Compass::AngleFromDirection(Way direction) const {
    if (int(direction) >= 0 && int(direction) < 4) return 90 * float(direction);
    LogLine(LogLevel::Error, this, "This direction has no angle defined!");
    return 0;
}

void Compass::Initialize(const CompassData& data, Grid* grid) {
    currentGrid = grid;
    grid->isBarrier = true;
    LevelBase::instance->onMoveDone.Add(this, &Compass::SwitchState);
    const bool isKnown = int(data.direction) >= 0 && int(data.direction) < 4;
    currentDirection = isKnown ? data.direction : NextDirection(data.direction);        // which logs it
    if (movePart) movePart->SetLocalEuler({0, AngleFromDirection(currentDirection), 0});
    for (int i = 0; i < 4; i++) {
        Grid* cell;
        // Cells that are off the board, walls or barriers leave their entry empty, and the other
        // methods skip it. This is decided once, here; a barrier that goes later isn't looked at
        // again.
        if (LevelBase::instance->TryGetGrid(Vector2Int(grid->row, grid->column) + steps[i], cell) && !cell->isWall &&
            !cell->isBarrier)
            checkGrids[i] = cell;
        ShowIndicator(i, false);
        if (!checkGrids[i]) continue;
        cell->onBucketChanged.Add(this, &Compass::OnGridBucketChanged);
        HoldOrRelease(cell->bucket(), i);
    }
}

// The compass is the key of its own hold. With direction 1, buckets at 0, 2 and 3 are blocked and
// the one at 1 is released.
void Compass::HoldOrRelease(Bucket* bucket, int direction) {
    if (!bucket) return;
    if (direction == int(currentDirection)) bucket->ReleaseByFeature(this);
    else bucket->BlockByFeature(this);
}

void Compass::SwitchState() {
    // Turns first, because the visuals and the holds below both go by the new direction.
    currentDirection = NextDirection(currentDirection);
    UpdateVisual();
    for (int i = 0; i < 4; i++)
        if (Bucket* bucket = checkGrids[i] ? checkGrids[i]->bucket() : nullptr) {
            HoldOrRelease(bucket, i);
            // Follows the change of the hold, so that it works with the new state.
            bucket->SetAroundBuckets();
        }
}

void Compass::OnGridBucketChanged(Grid* grid, Bucket* previousBucket) {
    if (previousBucket && previousBucket->grid == grid) previousBucket->ReleaseByFeature(this);  // into a slot
    // A bucket that arrives is held unless the needle points at its cell. If the needle points at
    // an empty entry, no cell matches and every newcomer is held.
    if (grid != checkGrids[int(currentDirection)] && grid->bucket()) grid->bucket()->BlockByFeature(this);
}

// The test for null matters: a null cell would otherwise equal an empty entry and count as a
// neighbour.
bool Compass::IsBeside(const Grid* cell) const {
    return cell && std::ranges::any_of(checkGrids, [=](const Grid* each) { return each == cell; });
}

// Opens the cell at once, without waiting for OnDestroy, which doesn't touch isBarrier.
void Compass::ReleaseGridBlockImmediate() {
    if (currentGrid) currentGrid->isBarrier = false;
    ReleaseAllBucketLocks();
}

void Compass::ReleaseAllBucketLocks() {
    for (const Grid* cell : checkGrids)
        if (Bucket* bucket = cell ? cell->bucket() : nullptr) {
            bucket->ReleaseByFeature(this);
            bucket->SetAroundBuckets();
        }
}

// ---- what it shows

void Compass::UpdateVisual() {
    // Stops a turn that is still running, so that two quick moves don't leave two tweens pulling
    // at the needle.
    if (partTween) partTween->Kill();
    if (movePart)
        partTween =
            &Tweens::LocalRotate(movePart, {0, AngleFromDirection(currentDirection), 0}, 0.3f).SetEase(Ease::OutCubic);
    for (int i = 0; i < 4; i++) ShowIndicator(i, true);
}

void Compass::ShowIndicator(int direction, bool animate) const {
    // The template may have fewer than four indicators; directions without one show nothing.
    MeshRenderer* mark = direction < int(indicators.size()) ? indicators[size_t(direction)].Get() : nullptr;
    if (!mark) return;
    // Off where no cell is watched.
    mark->object->SetActive(checkGrids[direction]);
    if (!checkGrids[direction]) return;
    const Color color = direction == int(currentDirection) ? activeColor : disabledColor;
    if (animate) {
        // Works because the fade below is given the mark as its target; an earlier fade would
        // otherwise run on against the new one.
        Tweens::Kill(mark);
        MeshMoves::Fade(mark, color.a, 0.3f).SetTarget(mark);
        return;
    }
    mark->OwnMaterial().SetColor({color.r, color.g, color.b});      // only the renderer fades
    mark->alpha = color.a;
}

void Compass::OnDestroy() {
    // Outside play, the level and its cells are not touched.
    if (!LevelBase::InPlay()) return;
    LevelBase::instance->onMoveDone.Remove(this, &Compass::SwitchState);
    // The cells may outlast the compass and must not call it afterwards.
    for (Grid* cell : checkGrids)
        if (cell) cell->onBucketChanged.Remove(this, &Compass::OnGridBucketChanged);
    ReleaseAllBucketLocks();
}

void LevelManager::SpawnCompass(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.compasses.empty()) return;
    const std::string path = PrefabFolderPath() + "Compass";
    const auto* prefab = LoadAsset<Template>(path);
    if (!prefab) return LogError("Compass prefab not found at Resources/{0}", path);
    for (const CompassData& data : levelData.compasses) {
        if (ElevatorBase::KeepsOut("compass", levelData, {data.row, data.column})) continue;
        Object* placed = PlaceOnBoard(prefab, data.row, data.column, Format("Compass_{0}_{1}", data.row, data.column));
        auto* compass = placed->Get<Compass>();
        if (!compass) continue;
        if (Grid * grid; levelBase->TryGetGrid(data.row, data.column, grid)) compass->Initialize(data, grid);
        else LogError("Compass grid is outside of grid!");
        levelBase->compasses.push_back(compass);
    }
}
