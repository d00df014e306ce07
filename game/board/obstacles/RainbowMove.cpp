/*
 * Places stacks of rings on the board and moves them when a bucket beside them leaves. The level
 * manager creates them and Initialize closes their cell. From then on the event for a starting
 * bucket leads to BuildPath, which collects the free cells in that direction, and to Slide, which
 * walks them one at a time with TumbleTo. During a step both the cell being left and the one being
 * entered are closed, and path tells others which cells are still to come.
 */
#include "game/board/obstacles/RainbowMove.h"
#include "engine/async/Routine.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/ObjectFiles.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BoxArea.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/board/obstacles/Carrier.h"
#include "game/board/obstacles/Direction.h"
#include "game/board/obstacles/LightBlocker.h"
#include "game/flow/BusSystem.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include <algorithm>
#include <cmath>

TYPE_TABLE(RainbowMove, Component, FIELD(moveDurationPerCell), FIELD(minMoveDuration), FIELD(circles),
    FIELD(circleJumpPower), FIELD(circleJumpDuration), FIELD(circleJumpDelay));

// ---- placement

void LevelManager::SpawnRainbowMoves(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.rainbowMoves.empty()) return;
    const std::string path = PrefabFolderPath() + "RainbowMove";
    // A template in the current prefab folder wins; without one the common one is used.
    const auto* prefab = LoadAsset<Template>(ObjectFiles::HasTemplate(path) ? path : "Prefabs/RainbowMove");
    if (!prefab) return LogWarning("RainbowMove prefab not found at Resources/Prefabs/RainbowMove");
    for (const RainbowMoveData& data : levelData.rainbowMoves) {
        Grid* cell;
        // Entries that lie off the board are passed over.
        if (!levelBase->TryGetGrid(data.row, data.column, cell)) continue;
        Object* placed =
            PlaceOnBoard(prefab, data.row, data.column, Format("RainbowMove_{0}_{1}", data.row, data.column));
        AddWallDestroyerChild(placed);
        auto* slider = placed->Get<RainbowMove>();
        if (!slider) continue;
        slider->Initialize(cell);
        // Also added when Initialize has switched it off. Such a slider has no occupied cell and
        // ignores buckets that leave.
        levelBase->rainbowMoves.push_back(slider);
    }
}

static bool IsLoopCell(int row, int column) {
    const auto& loops = LevelBase::instance->directions;
    return std::any_of(loops.begin(), loops.end(),
        [=](const Direction* each) { return each && each->row == row && each->column == column; });
}

void RainbowMove::Initialize(Grid* startGrid) {
    if (!startGrid) return;
    // The refusals come before anything is changed, so a slider that can't stand here leaves the
    // cell as it was.
    if (IsLoopCell(startGrid->row, startGrid->column)) {
        LogWarning("[RainbowMove] Direction üstüne yerleşemez. Devre dışı bırakıldı: {0}", object->name);
        return object->SetActive(false);
    }
    if (startGrid->bucket() || startGrid->isTunnel || !startGrid->canAcceptBucket) {
        LogWarning("[RainbowMove] Başlangıç gridi dolu ({0},{1}). Devre dışı bırakıldı: {2}", startGrid->row,
            startGrid->column, object->name);
        return object->SetActive(false);
    }
    // A second call moves the slider: the cell it held opens before the new one is closed.
    if (_occupiedGrid) Free(_occupiedGrid);
    _occupiedGrid = startGrid;
    // The cell is held shut by the two flags in Close, which Free can undo. A wall flag left over
    // would keep it shut after the rings have gone.
    startGrid->isWall = false;
    Close(startGrid);
    // Takes over the place of the cell but keeps its own height.
    object->SetPosition({startGrid->Position().x, Position().y, startGrid->Position().z});
    _circleStartLocalYs.clear();
    // A missing ring gets a 0, so that heights and rings share their indices. TumbleTo compares
    // the two sizes before it uses them.
    for (const Object* ring : circles) _circleStartLocalYs.push_back(ring ? ring->LocalPosition().y : 0);
}

void RainbowMove::OnEnable() { BusSystem::OnBucketStartedMoving->Add(this, &RainbowMove::OnBucketStartedMoving); }
void RainbowMove::OnDisable() { BusSystem::OnBucketStartedMoving->Remove(this, &RainbowMove::OnBucketStartedMoving); }

// ---- its cell

void RainbowMove::Close(Grid* cell) {
    cell->isBarrier = true;
    cell->canAcceptBucket = false;
}

void RainbowMove::Free(Grid* cell) {
    cell->isBarrier = false;
    cell->canAcceptBucket = true;
    // An open cell may clear the view of a light, so the lights have to look again.
    LightBlocker::NotifyBlockingRedWatchesMayHaveChanged();
}

// May run before it is destroyed, and again when it is: the cell may be someone else's by then.
void RainbowMove::ReleaseGridBlockImmediate() {
    if (_occupiedGrid) {
        _occupiedGrid->isBarrier = false;
        _occupiedGrid->canAcceptBucket = true;
        // Forgetting the cell keeps OnDestroy from opening it a second time, when something else
        // may already have closed it.
        _occupiedGrid = nullptr;
    }
    if (!LevelBase::instance) return;
    LevelBase::instance->UpdateAllBucketsAroundCheck();
    LevelBase::instance->ReevaluateAllBoxingBoxTriggers();
}

void RainbowMove::OnDestroy() {
    // In the middle of a step two cells are closed: the one it is leaving and the first of path,
    // which Slide closes before the tumble. Both must open, or they would stay shut for good.
    for (Grid* cell : {_occupiedGrid.Get(), _isMoving && !path.empty() ? path.front().Get() : nullptr})
        if (cell) Free(cell);
    if (LevelBase::instance)
        std::erase_if(LevelBase::instance->rainbowMoves, [this](const RainbowMove* each) { return each == this; });
}

bool RainbowMove::IsInReserveGrid(const Grid* cell) const {
    // Includes the cell it is tumbling into, because Slide takes that out of path only after the
    // arrival.
    return cell && std::any_of(path.begin(), path.end(), [cell](const Grid* ahead) { return ahead == cell; });
}

// ---- where it goes

static bool IsWatchedByBox(const Grid* cell) {
    const auto& boxes = LevelBase::instance->boxAreas;
    return std::any_of(
        boxes.begin(), boxes.end(), [cell](const BoxArea* box) { return box && box->IsInCheckArea(cell); });
}

bool RainbowMove::CanEnter(const Grid* cell) const {
    // Being empty is not enough: cells of elevators and loops, cells a box watches and cells
    // reserved by another mover also stop the rings.
    return cell->IsEmpty() && cell->TakesBuckets() && !cell->isElevatorGrid && !IsLoopCell(cell->row, cell->column) &&
           !IsWatchedByBox(cell) && !BucketPathfinder::IsReserved(cell, this);
}

static bool IsCarrierCell(const Grid* cell) {
    const auto& carriers = LevelBase::instance->carriers;
    return std::any_of(carriers.begin(), carriers.end(),
        [cell](const Carrier* each) { return each && each->row == cell->row && each->column == cell->column; });
}

// It crosses carriers but never comes to rest on one.
std::vector<Ref<Grid>> RainbowMove::BuildPath(Vector2Int way) const {
    std::vector<Ref<Grid>> cells;
    Grid* cell;
    // Goes on from the neighbour until a cell is off the board or refused. From 3 1 with way (-1,
    // 0) it tries 2 1, 1 1 and 0 1. If 0 1 is free but belongs to a carrier, it is dropped at the
    // end, and the rings stop on 1 1.
    for (Vector2Int at = Vector2Int(_occupiedGrid->row, _occupiedGrid->column) + way;
        LevelBase::instance->TryGetGrid(at, cell) && CanEnter(cell); at += way)
        cells.push_back(cell);
    while (!cells.empty() && IsCarrierCell(cells.back())) cells.pop_back();
    return cells;
}

void RainbowMove::OnBucketStartedMoving(Bucket* bucket) {
    const LevelBase* level = LevelBase::instance.Get();
    // While it slides, other departures are ignored; path must not be replaced while Slide is
    // working through it.
    if (_isMoving || !bucket || !_occupiedGrid || !level) return;
    const Vector2Int left(bucket->row, bucket->column),
        way = left - Vector2Int(_occupiedGrid->row, _occupiedGrid->column);
    // Exactly one step up, down, left or right adds up to 1. A diagonal neighbour gives 2 and the
    // slider's own cell 0.
    if (std::abs(way.x) + std::abs(way.y) != 1) return;
    for (const Carrier* carrier : level->carriers)          // one that is about to fill the place comes first
        if (carrier && carrier->grid && carrier->grid->bucket() && carrier->CalculateTargetGridPosition() == left)
            return;
    path = BuildPath(way);
    // The place just left gets no special treatment. If CanEnter refuses it, path is empty and the
    // rings stay.
    if (!path.empty()) Slide();
}

// ---- the way there

Routine RainbowMove::Slide() {
    _isMoving = true;
    while (!path.empty()) {
        const Ref<Grid> next = path.front(), last = _occupiedGrid;
        // Closed before the first ring jumps, so that nothing else moves in during the tumble. The
        // old cell opens only after the arrival.
        Close(next);
        Routine step = TumbleTo(next);
        co_await step;
        _occupiedGrid = next;
        path.erase(path.begin());
        if (last) Free(last);
    }
    LevelBase* level = LevelBase::instance;
    // _isMoving is still set during these two calls, so a bucket that they set going can't start a
    // second slide from inside this one. It is cleared before CheckFail, which then finds the
    // rings at rest.
    level->CheckAllCarriersForMovement();
    level->UpdateAllBucketsAroundCheck();
    _isMoving = false;
    level->CheckFail();
}

Routine RainbowMove::TumbleTo(Ref<Grid> cell) {
    const Vector3 from = Position(), to(cell->Position().x, from.y, cell->Position().z);
    // Without rings, or when their number no longer fits the heights noted in Initialize, the
    // whole object glides instead.
    if (circles.empty() || circles.size() != _circleStartLocalYs.size()) {
        // With the default values the larger one wins, so a cell takes 0.12 seconds.
        Tween& glide = Tweens::Move(object, to, std::max(moveDurationPerCell, minMoveDuration)).SetEase(Ease::Linear);
        co_await Finished(glide);
        co_return;
    }
    const Vector3 away = from - to;
    const float length = std::hypot(away.x, away.z);
    // A move of no length would divide by zero; with a zero direction the rings don't turn.
    const Vector2 way = length > 1e-5f ? Vector2(away.x, away.z) / length : Vector2(0);
    // The object jumps to the new cell at once and the rings are set back by the same distance, so
    // nothing seems to have moved yet. The offset is added in local space, so the object must be
    // neither turned nor scaled.
    object->SetPosition(to);
    for (Object* ring : circles)
        if (ring) ring->SetLocalPosition(ring->LocalPosition() + away);     // they follow one by one
    const size_t count = circles.size();
    std::vector<Ref<Tween>> jumps;
    for (size_t step = 0; step < count; step++) {
        // The ring that lies lowest at the moment goes first and lands on top, so the stack turns
        // over. With three rings the first tumble sends 0, 1, 2 to the heights of 2, 1, 0. The
        // next one sends 2, 1, 0 back to their own heights.
        const size_t i = _isReversed ? count - 1 - step : step;
        if (!circles[i]) continue;
        Object* ring = circles[i];
        jumps.push_back(&Tweens::LocalJump(
            ring, {0, _circleStartLocalYs[_isReversed ? i : count - 1 - i], 0}, circleJumpPower, 1, circleJumpDuration)
                .SetEase(Ease::Linear));
        // One full turn about the axis across the movement, so a ring ends as it began. Moving
        // towards +x gives way (-1, 0) and a turn of -360 about z.
        Tweens::LocalRotatePastFull(
            ring, ring->LocalEuler() + Vector3(-360 * way.y, 0, 360 * way.x), circleJumpDuration)
            .SetEase(Ease::Linear);
        // No pause after the last ring. Three rings take 2 * 0.06 + 0.25 = 0.37 seconds with the
        // default values.
        if (step + 1 < count) co_await Seconds(circleJumpDelay);
    }
    // The references become null when their tweens are gone, so this waits for every jump and not
    // just for the last one started.
    co_await Until(
        [&jumps] { return std::none_of(jumps.begin(), jumps.end(), [](const Tween* jump) { return jump; }); });
    // Changed only after the landing, since the loop above reads it again after each pause.
    _isReversed = !_isReversed;
}
