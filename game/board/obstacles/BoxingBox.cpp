/*
 * Throws the buckets of a box onto the free cells nearest to it, wherever they are on the board.
 * Buckets set it off through CheckAndTriggerNearbyBoxingBoxes, and OnFrame does so when no
 * neighbour is left; both paths end in TriggerBoxingBox. That reserves every free cell and starts
 * the routine, which throws until cells or buckets run out and then closes or shrinks the box. The
 * level's boxingBoxes list, which OnStart fills, is how the others find a box.
 */
#include "game/board/obstacles/BoxingBox.h"
#include "engine/async/Routine.h"
#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/flow/GameDatas.h"
#include "game/flow/ScriptableManager.h"
#include "game/flow/SoundManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "game/level/WallPartManager.h"
#include <algorithm>
#include <glm/geometric.hpp>

TYPE_TABLE(BoxingBox, ThrowingBox, FIELD(glove));

static constexpr float JUMP_ANIM_DURATION = 0.6f;

void BoxingBox::OnStart() {
    if (LevelBase::instance) LevelBase::instance->boxingBoxes.push_back(this);
    SpawnBuckets();
}

// ---- opening

static bool HasNeighbour(const LevelBase& level, const Grid& cell) {
    // Looks at the four direct neighbours; a bucket on a diagonal doesn't count.
    for (Vector2Int step : {Vector2Int(-1, 0), Vector2Int(1, 0), Vector2Int(0, -1), Vector2Int(0, 1)})
        if (const Grid* beside = level.GridAt(cell.row + step.x, cell.column + step.y); beside && beside->bucket())
            return true;
    return false;
}

// With no bucket left beside it nobody can set it off any more, so it does that itself.
void BoxingBox::OnFrame() {
    const LevelBase* level = LevelBase::instance.Get();
    // If no cell is free, TriggerBoxingBox leaves isTriggered unset, so this tries again in the
    // next frame.
    if (!isTriggered && !nestedBucketQueue.empty() && grid && level && level->isCountingDown &&
        !HasNeighbour(*level, *grid))
        TriggerBoxingBox();
}

void BoxingBox::TriggerBoxingBox() {
    if (isTriggered || nestedBucketQueue.empty() || !grid) return;
    const std::vector<Ref<Grid>> cells = GetAvailablePositionsAround();
    // A full board must not mark the box as triggered, or later calls would be turned away
    // although nothing was thrown.
    if (cells.empty()) return;
    isTriggered = true;
    OpenBoxLidAndLaunchBalls(cells);
}

void Bucket::CheckAndTriggerNearbyBoxingBoxes() { CheckAndTriggerNearbyBoxingBoxes(object->Position()); }

void Bucket::CheckAndTriggerNearbyBoxingBoxes(Vector3 position) {
    LevelBase* level = LevelBase::instance.Get();
    if (!level) return;
    const GameDatas& settings = ScriptableManager::Settings();
    // The larger spacing and a small margin reach the direct neighbours both ways. With spacings
    // of 1 and 1.2, for example, the reach is 1.3, while a diagonal neighbour is about 1.56 away
    // and stays out.
    const float reach = std::max(settings.bucketRowSpacing, settings.bucketColumnSpacing) + 0.1f;
    for (size_t i = 0; i < level->boxingBoxes.size(); i++) {
        BoxingBox* box = level->boxingBoxes[i];
        if (box && !box->IsTriggered() && glm::distance(box->Position(), position) <= reach) box->TriggerBoxingBox();
    }
}

// Lets each bucket that is neither moving nor on the area set off the boxes near it from where it
// stands, without having to leave.
void LevelBase::ReevaluateAllBoxingBoxTriggers() {
    if (boxingBoxes.empty()) return;
    // Walks by index and reads the size each time, so the loop stays valid if the list grows while
    // boxes open.
    for (size_t i = 0; i < buckets.size(); i++)
        if (Bucket* bucket = buckets[i]; bucket && !bucket->isOnArea && !bucket->isMoving)
            bucket->CheckAndTriggerNearbyBoxingBoxes();
}

// Needs a board, since the level is used unchecked. It reserves all free cells, more than there
// may be buckets for, and returns a copy of that list with the nearest first.
std::vector<Ref<Grid>> BoxingBox::GetAvailablePositionsAround() {
    const LevelBase* level = LevelBase::instance.Get();
    for (int row = 0; row < level->RowCount(); row++)
        for (int column = 0; column < level->ColumnCount(); column++)
            if (Grid* cell = level->GridAt(row, column); CanTakeBucket(cell) && !BucketPathfinder::IsReserved(cell))
                reservedGrids.push_back(cell);
    const auto distance = [this](const Grid* cell) { return glm::distance(cell->Position(), Position()); };
    // The sort is stable, so equally near cells keep the order in which they were found: of two at
    // the same distance above and below the box, the one in the lower-numbered row comes first.
    std::stable_sort(reservedGrids.begin(), reservedGrids.end(),
        [&](const Ref<Grid>& a, const Ref<Grid>& b) { return distance(a) < distance(b); });
    return reservedGrids;
}

Routine BoxingBox::OpenBoxLidAndLaunchBalls(std::vector<Ref<Grid>> cells) {
    SoundManager::Play("BoxingBox");
    TurnLid(-90);
    co_await Seconds(0.5f);
    // With three buckets and ten cells the three nearest are used, at about 0.5, 0.6 and 0.7
    // seconds. The first wait gives the lid, which turns for 0.3 seconds, time to open.
    for (size_t i = 0; i < cells.size() && !nestedBucketQueue.empty(); i++) {
        LaunchBallToPosition(cells[i], JUMP_ANIM_DURATION);
        co_await Seconds(0.1f);
    }
    // The lid shuts only over buckets that found no cell. An empty box keeps it open and shrinks
    // like that.
    if (!nestedBucketQueue.empty()) {
        co_await Seconds(0.2f);
        TurnLid(0);
        co_await Seconds(0.3f);
    }
    // Buckets in the air have to land before the box closes or goes away.
    co_await Until([this] { return flying == 0; });
    nestedBucketQueue.empty() ? Shrink() : Close();
}

// Any angle but 0 means open: the glove grows to 1 and the count shrinks to 0. The count goes in
// 0.1 seconds but takes 0.3 to come back.
void BoxingBox::TurnLid(float degrees) {
    const bool isOpen = degrees != 0;
    if (boxRenderer && boxRenderer->ChildCount() > 0)
        Tweens::LocalRotate(boxRenderer->Child(0), {degrees, 0, 0}, 0.3f).SetEase(Ease::OutBack);
    if (glove) Tweens::Scale(glove, isOpen ? 1 : 0, 0.3f).SetEase(isOpen ? Ease::OutBack : Ease::InBack);
    if (ballCountText) Tweens::Scale(ballCountText->object, isOpen ? 0 : 1, isOpen ? 0.1f : 0.3f);
}

// ---- the builder's part

void LevelManager::SpawnBoxingBoxes(LevelBase* levelBase, const LevelData& levelData) {
    const std::string path = PrefabFolderPath() + "BoxingBox";
    const auto* prefab = levelData.boxingBoxes.empty() ? nullptr : LoadAsset<Template>(path);
    if (!prefab) return;
    for (const BoxingBoxData& data : levelData.boxingBoxes) {
        if (!data.isActive) continue;
        Object* placed =
            PlaceOnBoard(prefab, data.row, data.column, Format("BoxingBox_{0}_{1}", data.row, data.column));
        if (auto* box = placed->Get<BoxingBox>()) box->Initialize(data.nestedBallTypes);
        Grid* cell;
        // Without a cell on the grid the box stays where it was placed, but no cell is marked as
        // its own.
        if (!levelBase->TryGetGrid(data.row, data.column, cell)) continue;
        cell->isBoxingBoxGrid = true;
        WallPartManager::HideWallAt(cell);
    }
}

// Boxes know their cells once they have started.
Routine LevelManager::CheckBoxingBoxAssignmentsAfterInitialization(Ref<LevelBase> levelBase, int rows, int columns) {
    co_await EndOfFrame();
    co_await EndOfFrame();
    // The level is held by a Ref and asked for at each cell, because it may have gone during the
    // two waits.
    for (int row = 0; row < rows; row++)
        for (int column = 0; column < columns; column++)
            if (Grid* cell = levelBase ? levelBase->GridAt(row, column) : nullptr) cell->CheckAndAssignBoxingBox();
}
