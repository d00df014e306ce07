/*
 * Runs bars that close a row of cells until the bucket behind their base leaves. The builder
 * places the base, finds that bucket and lays out the parts, each with a booster block where the
 * template allows. On start the pin listens to the holder's cell; when it becomes empty, the pin
 * slides out, and only at the end of that movement does Retracted free the blocks and open the
 * cells. Crossing pins share cells, so a cell opens only when no other active pin lies over it.
 */
#include "game/board/obstacles/PinBase.h"
#include "engine/async/Routine.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BoosterBlock.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/flow/SoundManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "game/level/WallPartManager.h"
#include <algorithm>
#include <glm/geometric.hpp>

TYPE_TABLE(PinBase, Component, FIELD(pinDirection), FIELD(pinCount));

// The way of a direction in the world, one cell long.
static Vector3 CellStep(PinDirection direction) {
    // A step holds rows in x and columns in y. Rows run against the z axis: a step of -1 row gives
    // +spacing.x in z, and a step of +1 column gives +spacing.y in x.
    const Vector2 spacing = LevelManager::instance->GridSpacing();
    const Vector2Int step = StepOf(direction);
    return {spacing.y * float(step.y), 0, -spacing.x * float(step.x)};
}

// ---- the bucket that holds it

void PinBase::SetPinDirection(PinDirection direction) {
    pinDirection = direction;
    FindAndAssignOppositeBucket();
}

void PinBase::FindAndAssignOppositeBucket() {
    // One cell against the pin's direction: a pin at column 1 that points Right is held from
    // column 0. Without a direction the present holder is kept.
    if (pinDirection != PinDirection::None) oppositeBucket = FindBucketAtPosition(Position() - CellStep(pinDirection));
}

Bucket* PinBase::FindBucketAtPosition(Vector3 worldPosition) {
    Bucket* nearest = nullptr;
    // Shrinks with each hit, so the nearest wins: with buckets at 0.4 and 0.2 it goes from 0.5 to
    // 0.4 to 0.2. One at exactly 0.5 is too far, and an empty entry is given the current reach so
    // that it is passed over.
    float reach = 0.5f;
    if (!LevelBase::instance) return nullptr;
    for (Bucket* bucket : LevelBase::instance->buckets) {
        const float distance = bucket ? glm::distance(bucket->Position(), worldPosition) : reach;
        if (distance >= reach) continue;
        nearest = bucket;
        reach = distance;
    }
    return nearest;
}

void PinBase::AssignOppositeBucket(Bucket* bucket) {
    oppositeBucket = bucket;
    LogInfo(
        "Pin {0} için ters yöndeki bucket manuel olarak atandı: {1}", object->name, bucket ? bucket->object->name : "");
}

void PinBase::SetupOppositeBucketClickEvent() {
    // Listens to the cell, not to the bucket, so it does not matter how the holder leaves. A pin
    // without a holder gets no signal and stays.
    if (oppositeBucket && oppositeBucket->grid)
        oppositeBucket->grid->onBucketChanged.Add(this, &PinBase::OnOppositeBucketChanged);
}

void PinBase::OnOppositeBucketChanged(Grid* grid, Bucket*) {
    // Another bucket in the holder's place still holds the pin.
    if (grid->bucket()) return;
    // Taken off before sliding, so later changes of this cell cannot start a second slide.
    grid->onBucketChanged.Remove(this, &PinBase::OnOppositeBucketChanged);
    SetPinActive(false);
}

// ---- standing

void PinBase::OnStart() {
    FindAndAssignOppositeBucket();
    SetupOppositeBucketClickEvent();
    for (BoosterBlock* block : boosterBlocks)
        if (block) block->SetBlockedByPin(this);            // before they first look round
    HoldBlocks();
}

Routine PinBase::HoldBlocks() {
    // The blocks learn of the pin in OnStart; their surroundings are read only at the end of the
    // frame, and the buckets found are then gathered in blockedBuckets.
    co_await EndOfFrame();
    auto* collider = object->AddComponent<Collider>();
    collider->center = {0, 0.3f, 0};
    collider->size = {0.4f, 0.4f, 0.4f};
    for (BoosterBlock* block : boosterBlocks) {
        if (!block) continue;
        block->DetectSurroundingObjects();
        blockedBuckets.insert(blockedBuckets.end(), block->detectedBuckets.begin(), block->detectedBuckets.end());
    }
}

// ---- sliding out

void PinBase::SetPinActive(bool active) {
    // Showing takes effect at once. Hiding does not: the object stays active until the slide has
    // ended, and only its collider goes off immediately.
    if (active) return object->SetActive(true);
    if (auto* collider = Get<Collider>()) collider->SetEnabled(false);
    AnimatePinBeforeDeactivate();
}

// The opposite of pinDirection and one unit long, whatever the grid spacing. Forward and None
// share the default.
Vector3 PinBase::GetMoveDirection() const {
    switch (pinDirection) {
        case PinDirection::Back: return {0, 0, 1};
        case PinDirection::Right: return {-1, 0, 0};
        case PinDirection::Left: return {1, 0, 0};
        default: return {0, 0, -1};
    }
}

void PinBase::AnimatePinBeforeDeactivate() {
    isSlidingOut = true;
    Sequence& slide = Tweens::NewSequence();
    // The two tweens run one after the other, 0.5 and then 0.2 seconds, so Retracted comes after
    // about 0.7 seconds. Until then the cells stay closed.
    slide.Append(Tweens::Move(object, Position() + GetMoveDirection(), 0.5f).SetEase(Ease::InQuad));
    slide.Append(Tweens::Scale(object, 0, 0.2f).SetEase(Ease::InBack));
    slide.LinkTo(object).OnComplete([self = Ref<PinBase>(this)] { self->Retracted(); });
}

// Where two pins cross, the second one opens the cell.
static bool IsUnderPin(const LevelBase& level, const Grid* cell) {
    return AnyOn<PinBase>(level.pins, [cell](const PinBase* pin) {
        return pin->object->IsActive() && std::ranges::find(pin->pinPartGrids, cell) != pin->pinPartGrids.end();
    });
}

void PinBase::Retracted() {
    isSlidingOut = false;
    SoundManager::Play("PinOut");
    FXPoolManager::PlayFX("particles/PinParticle", Position() + Vector3(0, 1, 0));
    for (BoosterBlock* block : boosterBlocks)
        if (block) {
            // The pin's hold is lifted first, and the surroundings are read again before the block
            // is told which cell to watch.
            block->RemovePinBlock();
            block->DetectSurroundingObjects();
            if (Grid * cell; LevelBase::instance && LevelBase::instance->TryGetGrid(block->Position(), cell))
                block->BreakWhenTaken(cell);
        }
    // Must come before the loop over the cells: IsUnderPin counts active pins, and this one would
    // otherwise find itself and open nothing.
    object->SetActive(false);
    // The slide ended at scale 0; this lets SetPinActive(true) show the pin at full size again.
    object->SetLocalScale(1);
    LevelBase* level = LevelBase::InPlay();
    if (!level) return;
    for (Grid* cell : pinPartGrids)
        if (cell && !IsUnderPin(*level, cell)) cell->isWall = false;
    LookAtBoardAgain();                         // distant buckets may have a way through the opened cells
    level->CheckAllCarriersForMovement();
    level->ReevaluateAllBoxingBoxTriggers();
    // Comes last, so the check for a lost level already sees the opened cells and whatever the
    // carriers have begun to move.
    level->CheckFail();
}

// ---- placing

static void SpawnPinParts(PinBase* pin, const PinData& data, const Template* partPrefab, LevelBase* levelBase) {
    const auto* blockPrefab = LoadAsset<Template>("Prefabs/BoosterBlock");
    // Starts at 1, since the base has its own cell: a base at 3 0 with two parts to the Right
    // covers 3 1 and 3 2. Without a direction there are no parts.
    for (int i = 1; i <= data.pinNumber && data.direction != PinDirection::None; i++) {
        const Vector3 position = pin->Position() + CellStep(data.direction) * float(i);
        if (Grid * cell;
            levelBase->TryGetGrid(position, cell) &&
            std::find(pin->pinPartGrids.begin(), pin->pinPartGrids.end(), cell) == pin->pinPartGrids.end()) {
            // Each cell is listed once. A position off the board adds no cell, but its part is
            // still placed.
            pin->pinPartGrids.push_back(cell);
            WallPartManager::HideWallAt(cell);
        }
        // The part is a child of the pin and slides out with it, whereas the booster block below
        // goes under bucketParent and stays on the board.
        Object* part = partPrefab->Create(pin->object);
        part->SetPosition(position);
        part->name = Format("PinPart_{0}_{1}", pin->object->name, i);
        Object* placed =
            blockPrefab ? blockPrefab->Create(position, Quaternion(1, 0, 0, 0), levelBase->bucketParent) : nullptr;
        auto* block = placed ? placed->Get<BoosterBlock>() : nullptr;
        if (!block) continue;
        block->waitTime = 0.5f;
        pin->boosterBlocks.push_back(block);
    }
}

void LevelManager::SpawnPins(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.pins.empty()) return;
    const auto *prefab = LoadAsset<Template>(PrefabFolderPath() + "PinBase"),
               *partPrefab = LoadAsset<Template>(PrefabFolderPath() + "PinPart");
    if (!prefab || !partPrefab) return;
    for (const PinData& data : levelData.pins) {
        Object* placed = PlaceOnBoard(prefab, data.row, data.column, Format("Pin_{0}_{1}", data.row, data.column));
        levelBase->pins.push_back(placed);
        auto* pin = placed->Get<PinBase>();
        if (!pin) continue;
        pin->SetPinDirection(data.direction);
        pin->SetPinCount(data.pinNumber);
        // It points to its own right side.
        placed->SetRotation(Euler({0, ForWay(data.direction, {0.0f, -90.0f, 90.0f, 0.0f, 180.0f}), 0}));
        // The parts come after the rotation: they are placed by world position, and turning the
        // pin later would swing them off their cells.
        SpawnPinParts(pin, data, partPrefab, levelBase);
    }
}
