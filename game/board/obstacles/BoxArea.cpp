/*
 * Makes a chest throw its queued buckets onto watched cells that are free. Initialize fixes the
 * watched cells and listens for finished moves; each of these leads through OnBucketMoved to
 * Trigger, which reserves free cells and starts the opening routine. The routine throws a bucket
 * at each cell and asks for more cells until none is found, then shrinks or closes the chest and
 * looks at the board again. While isTriggered is set no second opening can start, and isWatching
 * makes OnFrame repeat a look that found nothing to use.
 */
#include "game/board/obstacles/BoxArea.h"
#include "engine/async/Routine.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshMoves.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/flow/ScriptableManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "game/level/WallPartManager.h"
#include <algorithm>

TYPE_TABLE(BoxArea, ThrowingBox, FIELD(indicatorParent));

static constexpr float JUMP_ANIM_DURATION = 0.3f;
namespace {
// The order matters: the values go to MeshMoves::BlendShape as shape numbers, 0 for Squashed and 1
// for Open.
enum Form { Squashed, Open };                   // blend shapes of the box
}

// ---- at the start

void BoxArea::Initialize(const BoxAreaData& data, Grid* newGrid) {
    grid = newGrid;
    // Set before SetGridListeners runs, which leaves out walls, so the chest can't watch its own
    // cell even if the middle bit (bit 4) is set.
    grid->isWall = true;
    WallPartManager::HideWallAt(grid);
    SetGridListeners(int(data.checkArea));
    if (GamePanel* hud = UIManager::Hud())
        hud->OnMoveBlockedBucketPanelToggled.Add(this, &BoxArea::OnMoveABucketTriggered);
    nestedBalls = data.nestedBallTypes;
    // Taken before the lid first scales the text, because SetLid sets scales as a share of this
    // one.
    if (ballCountText) textDefaultScale = ballCountText->object->LocalScale().y;
    PlaceMarkers();
}

// One bit for each cell of the square round the box, row by row. Walls never open.
void BoxArea::SetGridListeners(int checkArea) {
    LevelBase* level = LevelBase::instance.Get();
    if (!level) throw MissingReference("Box area couldn't set grid listeners! LevelBase is null!");
    for (int bit = 0; bit < 9; bit++) {
        Grid* cell;
        // Bit / 3 - 1 is the row step and bit % 3 - 1 the column step. For example 34 sets bits 1
        // and 5: bit 1 gives (-1, 0), the cell one row before, and bit 5 gives (0, 1), the next
        // cell in the same row. TryGetGrid must come before the tests on the cell, which it fills
        // in.
        if ((checkArea >> bit & 1) && level->TryGetGrid(grid->row + bit / 3 - 1, grid->column + bit % 3 - 1, cell) &&
            !cell->isWall && !cell->isBarrier)
            checkGrids.push_back(cell);
    }
    level->onMoveDone.Add(this, &BoxArea::OnBucketMoved);
}

void BoxArea::PlaceMarkers() {
    if (!indicatorParent) return;
    for (int i = 0; i < indicatorParent->ChildCount(); i++) {
        // Markers are handed out in the order of checkGrids. Spare ones are switched off, and
        // cells beyond the number of markers get none.
        const bool isUsed = i < int(checkGrids.size());
        if (isUsed) indicatorParent->Child(i)->SetPosition(checkGrids[size_t(i)]->Position());
        indicatorParent->Child(i)->SetActive(isUsed);
    }
}

void BoxArea::OnDestroy() {
    if (GamePanel* hud = UIManager::Hud())
        hud->OnMoveBlockedBucketPanelToggled.Remove(this, &BoxArea::OnMoveABucketTriggered);
}

// The booster lifts the buckets that it can take; the markers rise with them.
void BoxArea::OnMoveABucketTriggered(bool isPanelOpen) {
    if (!indicatorParent) return;
    // A move still under way is finished first, so that two tweens don't pull at the same parent.
    // The target is a fixed local height, so repeated toggles don't add up.
    if (moveABlockTween) moveABlockTween->Complete();
    moveABlockTween = &Tweens::LocalMoveY(indicatorParent, isPanelOpen ? Bucket::MOVE_BUCKET_OFFSET : 0, 0.15f);
}

bool BoxArea::IsInCheckArea(const Grid* cell) const {
    return grid && (grid == cell || std::any_of(checkGrids.begin(), checkGrids.end(),
                                        [cell](const Grid* each) { return each == cell; }));
}

// ---- opening

// A cell without a bucket may still be closed, as by a light: the chest then keeps an eye on it.
void BoxArea::OnBucketMoved() {
    if (isTriggered) return;                    // it looks again once it has closed
    Trigger();
    // Trigger sets isTriggered when it starts a throw, so reading the flag again tells whether
    // this look succeeded. If it did not, a watched cell without a bucket is reason enough to look
    // again in the next frame.
    isWatching = !isTriggered &&
                 std::any_of(checkGrids.begin(), checkGrids.end(), [](const Grid* cell) { return !cell->bucket(); });
}

void BoxArea::OnFrame() {
    if (isWatching) OnBucketMoved();
}

void BoxArea::Trigger() {
    if (isTriggered || nestedBucketQueue.empty()) return;
    // This call also reserves the cells that it returns. With none found nothing was reserved, and
    // the chest stays ready for the next look.
    const std::vector<Ref<Grid>> cells = GetAvailablePositionsAround();
    if (cells.empty()) return;
    isTriggered = true;
    OpenBoxLidAndLaunchBalls(cells);
}

// Takes cells in the order of checkGrids and stops at the number of buckets left: with two buckets
// and five free cells, the first two are taken. Reserved cells are passed over, so that two
// elements don't send a bucket to the same place.
std::vector<Ref<Grid>> BoxArea::GetAvailablePositionsAround() {
    std::vector<Ref<Grid>> cells;
    for (const Ref<Grid>& cell : checkGrids)
        if (cells.size() < nestedBucketQueue.size() && CanTakeBucket(cell) && !BucketPathfinder::IsReserved(cell))
            cells.push_back(cell);
    reservedGrids.insert(reservedGrids.end(), cells.begin(), cells.end());
    return cells;
}

// The cells are taken by value because the routine outlives the call in Trigger, whose own list is
// gone by the first wait.
Routine BoxArea::OpenBoxLidAndLaunchBalls(std::vector<Ref<Grid>> cells) {
    SoundManager::Play("BoxingBox");
    SetLid(100);
    co_await Seconds(0.1f);
    // Asking again after each round also fills cells that came free during the throws. With three
    // cells in the first round the launches come about 0.2, 0.3 and 0.4 seconds after the start.
    for (; !cells.empty(); cells = GetAvailablePositionsAround())
        for (size_t i = 0; i < cells.size(); i++) {
            // The bucket rises for as long as the wait below lasts, so it is up before it is
            // launched.
            MoveNextBucket(0.42f, 0.1f);
            SetHeight(0);
            co_await Seconds(0.1f);
            LaunchBallToPosition(cells[i], JUMP_ANIM_DURATION);
            SetHeight(100);
        }
    MoveNextBucket(0, 0.1f);
    co_await Seconds(0.2f);
    SetLid(0);
    // The lid may shut while buckets are in the air, but the chest must not close or shrink for
    // good before the last has landed.
    co_await Until([this] { return flying == 0; });
    co_await Seconds(0.3f);
    if (indicatorParent) indicatorParent->SetActive(!nestedBucketQueue.empty());
    nestedBucketQueue.empty() ? Shrink() : Close();
    // Moves made while the chest was open were turned away by isTriggered, so the look is made up
    // for here.
    OnBucketMoved();
}

// The next one looks out of the open box before it jumps.
void BoxArea::MoveNextBucket(float height, float seconds) {
    if (!nestedBucketQueue.empty() && nestedBucketQueue.front())
        Tweens::MoveY(nestedBucketQueue.front()->object, Position().y + height, seconds);
}

// Weight 100 opens the lid and scales the count to (1 - 100 / 100) * textDefaultScale = 0; weight
// 0 shuts it and brings the count back to its first size. The old text tween is killed so that it
// can't work against the new one.
void BoxArea::SetLid(float weight) {
    const float seconds = ScriptableManager::AvailableDuration(0.2f);
    if (MeshRenderer* box = boxRenderer ? boxRenderer->Get<MeshRenderer>() : nullptr)
        MeshMoves::BlendShape(box, Open, weight, seconds).SetEase(Ease::OutExpo);
    if (!ballCountText) return;
    Tweens::Kill(ballCountText->object);
    Tweens::Scale(ballCountText->object, (1 - weight / 100) * textDefaultScale, seconds).SetEase(Ease::OutExpo);
}

// Weight 0 stretches the box to its full height and 100 squashes it, so each throw goes 0, launch,
// 100.
void BoxArea::SetHeight(float weight) {
    if (MeshRenderer* box = boxRenderer ? boxRenderer->Get<MeshRenderer>() : nullptr)
        ScriptableManager::EaseAsAvailable(
            MeshMoves::BlendShape(box, Squashed, weight, ScriptableManager::AvailableDuration(0.2f)));
}

// ---- the builder's part

void LevelManager::SpawnBoxArea(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.boxAreas.empty()) return;
    const auto* prefab = LoadAsset<Template>(PrefabFolderPath() + "BoxArea");
    if (!prefab) return LogError("Box Area prefab not found at Resources/Prefabs/BoxArea");
    for (const BoxAreaData& data : levelData.boxAreas) {
        auto* box = PlaceOnBoard(prefab, data.row, data.column, Format("BoxArea_{0}_{1}", data.row, data.column))
                        ->Get<BoxArea>();
        if (!box) continue;
        Grid* cell;
        // A box outside the grid is still listed below, but without Initialize it watches no cells
        // and hears of no moves.
        if (levelBase->TryGetGrid(data.row, data.column, cell)) box->Initialize(data, cell);
        else LogError("Box area is outside of grid!");
        levelBase->boxAreas.push_back(box);
    }
}
