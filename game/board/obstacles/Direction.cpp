#include "game/board/obstacles/Direction.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/board/obstacles/Carrier.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include <algorithm>

TYPE_TABLE(Direction, Component, FIELD(visualObj));

static constexpr float StepTime = 0.2f;

// ---- placement

void LevelManager::SpawnDirections(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.directions.empty()) return;
    const auto* prefab = LoadAsset<Template>(PrefabFolderPath() + "Direction");
    if (!prefab) return LogWarning("Direction prefab not found at Resources/Prefabs/Direction");
    for (const CarrierData& data : levelData.directions) {
        if (!data.isActive) continue;
        const auto any = [&data](const auto&... all) {
            return (std::any_of(all.begin(), all.end(), [&data](const auto& each) {
                return each.row == data.row && each.column == data.column;
            }) || ...);
        };
        if (any(levelData.boxAreas, levelData.boxingBoxes, levelData.candyBoxes, levelData.compasses)) {
            LogWarning(
                "A loop can't lead through the element on cell {0} {1}, and so it never turns", data.row, data.column);
            continue;
        }
        Object* placed =
            PlaceOnBoard(prefab, data.row, data.column, Format("Direction_{0}_{1}", data.row, data.column));
        auto* loopCell = placed->Get<Direction>();
        if (!loopCell) continue;
        loopCell->Initialize(data.direction, -1, -1);
        if (Grid * cell; levelBase->TryGetGrid(data.row, data.column, cell)) {
            loopCell->currentGrid = cell;
            if (cell->bucket()) StandOnBelt(cell->bucket());
        }
        levelBase->directions.push_back(loopCell);
    }
    AssignNextDirection(levelBase);
    for (Direction* loopCell : levelBase->directions) loopCell->AssignGroupIDs();
}

void LevelManager::AssignNextDirection(LevelBase* levelBase) {
    const auto& all = levelBase->directions;
    for (Direction* loopCell : all) {
        const Vector2Int target = loopCell->CalculateTargetGridPosition();
        const auto next = std::find_if(all.begin(), all.end(),
            [&](const Direction* other) { return other != loopCell && other->GetCurrentGridPosition() == target; });
        if (levelBase->GridAt(target.x, target.y) && next != all.end()) loopCell->nextCarrier = *next;
    }
}

void Direction::Initialize(CarrierDirection newDirection, int newRow, int newColumn) {
    direction = newDirection;
    if (visualObj) {
        const bool isNewArt = InitializeManager::instance && InitializeManager::instance->remoteGameArt.useNewArt;
        const Vector2Int step = StepOf(direction);
        const Vector2 spacing = LevelManager::instance ? LevelManager::instance->GridSpacing() : Vector2(0);
        visualObj->SetLocalPosition(
            {spacing.y / 2 * float(step.y), visualObj->LocalPosition().y, -spacing.x / 2 * float(step.x)});
        visualObj->SetLocalEuler({0, ForWay(direction, {0.0f, 180.0f, 0.0f, -90.0f, 90.0f}), 0});
        const Vector3 scale = visualObj->LocalScale();
        visualObj->SetLocalScale(
            {scale.x, scale.y, ForWay(direction, {scale.z, 1.2f, isNewArt ? 1.2f : 0.9f, 0.8f, 0.8f})});
    }
    const Vector2Int cell = newRow < 0 || newColumn < 0 ? GetCurrentGridPosition() : Vector2Int(newRow, newColumn);
    row = cell.x;
    column = cell.y;
}

Vector2Int Direction::GetCurrentGridPosition() const { return NearestCell(Position()); }
Vector2Int Direction::CalculateTargetGridPosition() const { return GetCurrentGridPosition() + StepOf(direction); }

void Direction::AssignGroupIDs() {
    const bool isFirst = groupID < 0;
    if (isFirst) groupID = LevelBase::instance->GetAvailableDirectionGroupID();
    constexpr int Longest = 100;
    int steps = 0;
    for (Direction* next = nextCarrier; next && next != this && steps < Longest; next = next->nextCarrier, steps++)
        next->groupID = groupID;
    if (isFirst && Circuit().empty()) LogLine(LogLevel::Error, this, "Directions must complete a circle!");
}

// Two records may name one cell: a chain that comes to a cell twice is no circle either.
std::vector<Direction*> Direction::Circuit() {
    std::vector<Direction*> cells{this};
    while (Direction* next = cells.back()->nextCarrier) {
        if (next == this) return cells;
        if (std::any_of(cells.begin(), cells.end(),
                [next](const Direction* each) { return each->currentGrid == next->currentGrid; }))
            break;
        cells.push_back(next);
    }
    return {};
}

// ---- a turn

void Direction::ActivateCarrier() {
    if (!CanTurn()) return;
    moveCount++;
    if (!isMoving) Turn();
}

bool Direction::HasReservedCell() {
    const std::vector<Direction*> circuit = Circuit();
    return std::any_of(circuit.begin(), circuit.end(),
        [](const Direction* each) { return BucketPathfinder::IsReserved(each->currentGrid); });
}

// What stands on the other cells doesn't hold it, unless it would come out where nobody sees it.
bool Direction::CanTurn() {
    const std::vector<Direction*> circuit = Circuit();
    if (circuit.empty()) return false;
    for (const Direction* each : circuit) {
        const Grid* cell = each->currentGrid;
        if (!cell || cell->isTunnel || !cell->TakesBuckets() || (cell->bucket() && IsOnLift(cell->bucket())))
            return false;
    }
    const Bucket* bucket = currentGrid->bucket();
    return !bucket || !(IsHeldInPlace(bucket) || IsClosedToMovers(nextCarrier->currentGrid));
}

// The board changes for the whole loop at once; what one sees takes a little longer.
Routine Direction::Turn() {
    isMoving = true;
    for (; moveCount > 0; moveCount--) {
        if (HasReservedCell()) co_await Until([this] { return !HasReservedCell(); });  // what is coming lands first
        if (!CanTurn()) continue;  // the board may have changed since it was asked for
        std::vector<Direction*> circuit = Circuit();
        std::rotate(circuit.begin(), circuit.begin() + 1, circuit.end());  // this cell is the last to receive
        for (const Direction* each : circuit) each->NudgeArrow();
        std::vector<Ref<Bucket>> carried{WhatComesAlong()};
        for (size_t i = 0; i + 1 < circuit.size(); i++) carried.push_back(circuit[i]->WhatComesAlong());
        for (size_t i = 0; i < circuit.size(); i++) {
            const bool hasLeft = carried[i] && carried[i]->area;  // a bucket with wings may be off in the middle of it
            Receive(circuit[i]->currentGrid, hasLeft ? nullptr : carried[i].Get());
            if (circuit[i] != this) RevealIfFree(circuit[i]->currentGrid->bucket());
        }
        co_await Seconds(StepTime);
        RevealIfFree(currentGrid->bucket());
    }
    LookAtBoardAgain();
    isMoving = false;
    if (LevelBase::instance) LevelBase::instance->CheckFail();
}

// Not one that has left already, nor one that only keeps its place from within a tunnel.
Bucket* Direction::WhatComesAlong() const {
    Bucket* bucket = currentGrid->bucket();
    return bucket && !bucket->area && !IsInTunnel(bucket) ? bucket : nullptr;
}

void Direction::Receive(Grid* cell, Bucket* carried) {
    if (carried) {
        CarryTo(carried, cell->Position(), StepTime);
        cell->SetBucket(carried);
    } else {
        cell->AssignBucket(nullptr);
        Tunnel::CheckForTunnelDispenseFromCarrier(cell, true);
    }
}

void Direction::NudgeArrow() const {
    if (!visualObj) return;
    Tweens::Complete(visualObj);
    const Vector2Int step = StepOf(direction);
    Tweens::PunchPosition(visualObj, 0.15f * Vector3(step.y, 0, -step.x), 2 * StepTime, 1, 0);
}

void Direction::RevealIfFree(Bucket* bucket) {
    if (bucket && bucket->hidden.isHidden && BucketPathfinder::instance &&
        BucketPathfinder::instance->CanReachRowZero(bucket))
        bucket->RevealHiddenBucket();
}
