/*
 * Keeps a cell and its bucket in step: AssignBucket changes the cell's side and tells listeners,
 * and SetBucket then also updates the bucket.
 */
#include "game/level/Grid.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BoxingBox.h"
#include "game/level/LevelBase.h"
#include <glm/geometric.hpp>

TYPE_TABLE(Grid, Component, FIELD(row), FIELD(column));

void Grid::AssignBucket(Bucket* newBucket) {
    // Only logged; the bucket is assigned all the same.
    if (newBucket && !canAcceptBucket)
        LogLine(LogLevel::Error, this, "This grid supposed to be always empty but a bucket is assigned!");
    Bucket* previous = _bucket;
    _bucket = newBucket;
    onBucketChanged.Raise(this, previous);
}

void Grid::SetBucket(Bucket* newBucket) {
    // Skipped for a bucket that is new to the board or set again on its own cell.
    if (newBucket->grid && newBucket->grid != this) newBucket->TellHoldersOfNewCell();  // before others take hold
    AssignBucket(newBucket);
    newBucket->grid = this;
    newBucket->SetGridPosition(row, column);
}

bool Grid::IsEmpty() const {
    return !_bucket && !isWall && !isTunnel && !isBarrier && !isLightBlocked && !isCageBlocked;
}

void Grid::SetGridPosition(int newRow, int newColumn) {
    row = newRow;
    column = newColumn;
}

void Grid::CheckAndAssignBoxingBox() {
    if (!LevelBase::instance) return;
    for (BoxingBox* box : LevelBase::instance->boxingBoxes) {
        // The first box nearer than half a unit wins: one at 0.4 is taken, one at exactly 0.5 is
        // not.
        if (!box || glm::distance(box->Position(), Position()) >= 0.5f) continue;
        boxingBox = box;
        box->grid = this;
        isBoxingBoxGrid = isWall = true;        // also where a line or a light has opened it
        return;
    }
}
