#include "game/board/obstacles/CoveringBox.h"
#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "game/board/buckets/Bucket.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"

Object* CoveringBox::Place(
    LevelBase* levelBase, const Template* prefab, const char* kind, int row, int column, Grid*& originGrid) {
    if (!prefab) return nullptr;
    if (!levelBase->GridAt(row + 1, column + 1))
        LogError("{0} of ({1}, {2}) position can't be spawned, out of grid area!", kind, row, column);
    else if (levelBase->TryGetGrid(row, column, originGrid)) return prefab->Create(levelBase->bucketParent);
    else LogError("Well this is an impossible condition, how did you achieve this?");  // it begins before the board
    return nullptr;
}

void CoveringBox::Cover(const LevelBase* levelBase, const Grid* originGrid) {
    for (Vector2Int step : {Vector2Int(0, 0), Vector2Int(1, 0), Vector2Int(0, 1), Vector2Int(1, 1)})
        BlockBucket(levelBase->GridAt(originGrid->row + step.x, originGrid->column + step.y));
    object->SetPosition((coveredGrids.front()->Position() + coveredGrids.back()->Position()) / 2.0f);
}

void CoveringBox::BlockBucket(Grid* cell) {
    coveredGrids.push_back(cell);
    cell->boxesAbove++;
    if (!cell->bucket()) return;
    cell->bucket()->BlockByFeature(this);
    blockedBuckets.push_back(cell->bucket());
}

void CoveringBox::ReleaseBuckets() {
    for (Grid* cell : coveredGrids)
        if (cell) cell->boxesAbove--;
    for (Bucket* bucket : blockedBuckets)
        if (bucket) bucket->ReleaseByFeature(this);
    LevelBase* level = LevelBase::instance.Get();
    if (!level) return;
    level->UpdateAllBucketsAroundCheck();
    level->CheckAllCarriersForMovement();
    level->CheckFail();
}
