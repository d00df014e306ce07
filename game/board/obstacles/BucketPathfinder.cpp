/*
 * Decides whether a bucket has a way over empty, unreserved cells to row 0. CanReachRowZero
 * settles the simple cases and leaves the rest to FloodFillToRowZero, which asks
 * IsPositionWalkable about each cell and spreads from the bucket's neighbours. The board is read
 * afresh from LevelBase at each call, so no result can go stale here. One instance lives across
 * scenes, and IsReserved also serves the boxes when they choose cells to throw at.
 */
#include "game/board/obstacles/BucketPathfinder.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BoxArea.h"
#include "game/board/obstacles/BoxingBox.h"
#include "game/board/obstacles/Carrier.h"
#include "game/board/obstacles/RainbowMove.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include <algorithm>

TYPE_TABLE(BucketPathfinder, Component, FIELD(enableDebugLogs));

PerRun<Ref<BucketPathfinder>> BucketPathfinder::instance;

void BucketPathfinder::OnWake() {
    // The first one stays; a later one destroys itself and leaves instance as it was.
    if (instance) return object->Destroy();
    instance = this;
    object->KeepAcrossScenes();
}

bool BucketPathfinder::CanReachRowZero(const Bucket* bucket) const {
    if (!bucket || !LevelBase::instance || LevelBase::instance->RowCount() == 0) {
        if (enableDebugLogs)
            LogInfo("CanReachRowZero: Null check failed for bucket {0}", bucket ? bucket->object->name : "");
        return false;
    }
    const auto log = [&](const char* pattern, bool result = false) {
        if (enableDebugLogs) LogLine(LogLevel::Info, bucket, pattern, bucket->row, bucket->column, result);
    };
    // Comes before the test for row 0, so a held bucket is refused even when it already stands
    // there.
    if (bucket->ice.isIce || bucket->crate.isCrate || bucket->lockObj.isLock || bucket->isBlocedFromAFeature()) {
        log("CanReachRowZero: Bucket [{0},{1}] blocked by basic conditions");
        return false;
    }
    if (bucket->row == 0) {
        log("CanReachRowZero: Bucket [{0},{1}] is on row 0 - clickable");
        return true;
    }
    const bool canReach = FloodFillToRowZero(bucket->row, bucket->column);
    log("CanReachRowZero: Bucket [{0},{1}] pathfinding result: {2}", canReach);
    return canReach;
}

// A bit for each column. A whole row spreads in one step, so that checking every bucket after every move costs next to
// nothing.
bool BucketPathfinder::FloodFillToRowZero(int startRow, int startColumn) const {
    const LevelBase* level = LevelBase::instance.Get();
    if (!level || level->RowCount() == 0) return false;
    if (startRow == 0) return true;
    // One 64-bit word holds a row, so rows and columns from 64 on are left out of the search.
    constexpr int MaxSize = 64;
    const int rows = std::min(level->RowCount(), MaxSize), columns = std::min(level->ColumnCount(), MaxSize);
    // A column outside the board gives no bit. This covers the left neighbour of column 0 and
    // avoids a shift by a negative number.
    const auto bit = [&](int column) { return column >= 0 && column < columns ? uint64_t(1) << column : 0; };
    // The empty rows at both ends let the loop below read row - 1 and row + 1 without a test for
    // the edge.
    uint64_t open[MaxSize + 2] = {}, reached[MaxSize + 2] = {};  // row r stands at r + 1, between two empty ones
    for (int row = 0; row < rows; row++)
        for (int column = 0; column < columns; column++)
            if (IsPositionWalkable(column, row)) open[row + 1] |= bit(column);

    const auto at = [&](int row, uint64_t bits) {
        // Drops rows outside the board and cells that are not open, so a closed neighbour doesn't
        // start the search.
        if (row >= 0 && row < rows) reached[row + 1] |= bits & open[row + 1];
    };
    at(startRow - 1, bit(startColumn));  // the start cell holds the bucket itself, so its neighbours begin
    at(startRow + 1, bit(startColumn));
    at(startRow, bit(startColumn - 1) | bit(startColumn + 1));
    // Repeats until a pass adds nothing. Bits are only ever added, so it must come to an end.
    for (bool spreads = true; spreads;) {
        spreads = false;
        // Going from the last row to the first carries new bits along within one pass. With a
        // bucket at row 3 and the column before it open, row 2 is the start, row 1 takes it from
        // row 2 and row 0 from row 1, all in the first pass.
        for (int row = rows; row >= 1; row--) {
            const uint64_t now = reached[row];
            // Each reached cell spreads one column to both sides, so 00100 becomes 01110, and
            // takes in what the rows next to it have reached. The mask with open removes closed
            // cells and bits shifted past the last column.
            const uint64_t next = (now | now << 1 | now >> 1 | reached[row - 1] | reached[row + 1]) & open[row];
            if (next == now) continue;
            reached[row] = next;
            spreads = true;
        }
        // Row 0 stands at index 1, so any bit there means that a way exists.
        if (reached[1]) return true;
    }
    return false;
}

// Takes the column first, unlike GridAt, which takes the row first. Swapped arguments would
// compile and ask about the wrong cell.
bool BucketPathfinder::IsPositionWalkable(int column, int row) const {
    const LevelBase* level = LevelBase::instance.Get();
    // Passes the answer through and logs its reason on the way. The size of the board goes along
    // each time, though only one pattern prints it.
    const auto answer = [&](bool isWalkable, const char* pattern) {
        if (enableDebugLogs)
            LogInfo(pattern, column, row, level ? level->RowCount() : 0, level ? level->ColumnCount() : 0);
        return isWalkable;
    };
    if (!level || level->RowCount() == 0) return answer(false, "IsPositionWalkable: Grids null for [{0},{1}]");
    if (row < 0 || row >= level->RowCount() || column < 0 || column >= level->ColumnCount())
        return answer(false, "IsPositionWalkable: Out of bounds [{0},{1}] - Grid size: {2}x{3}");
    const Grid* cell = level->GridAt(row, column);
    if (!cell) return answer(false, "IsPositionWalkable: Grid null for [{0},{1}]");
    if (!cell->IsEmpty()) return answer(false, "IsPositionWalkable: Wall at [{0},{1}]");
    // An empty cell can already be promised to a bucket on its way, and a path through it would
    // soon be shut.
    if (IsReserved(cell))
        return answer(
            false, "IsPositionWalkable: Grid at [{0},{1}] is reserved - NOT walkable (the grid will have bucket soon)");
    return answer(true, "IsPositionWalkable: Empty space at [{0},{1}] - walkable");
}

template <class T> static bool AnyReserves(const std::vector<Ref<T>>& all, const Grid* grid, const Component* asking) {
    // The element that asks is left out, so that its own reservation doesn't count against it.
    return std::any_of(
        all.begin(), all.end(), [=](const T* each) { return each && each != asking && each->IsInReserveGrid(grid); });
}

// Without a level nothing is reserved. An element that can reserve cells must be in one of these
// four lists to be respected here.
bool BucketPathfinder::IsReserved(const Grid* grid, const Component* asking) {
    const LevelBase* level = LevelBase::instance.Get();
    return level && (AnyReserves(level->boxingBoxes, grid, asking) || AnyReserves(level->boxAreas, grid, asking) ||
                        AnyReserves(level->carriers, grid, asking) || AnyReserves(level->rainbowMoves, grid, asking));
}

void BucketPathfinder::UpdateAllBucketsPathfinding() {
    LevelBase* level = LevelBase::instance.Get();
    if (!level) return;
    // By index, so that the loop stays valid if a bucket's update changes the list.
    for (size_t i = 0; i < level->buckets.size(); i++) UpdateBucketPathfinding(level->buckets[i]);
}

void BucketPathfinder::UpdateBucketPathfinding(Bucket* bucket) {
    if (bucket) bucket->SetAroundBuckets();
}

void BucketPathfinder::DebugVisualizeGrid() const {
    const LevelBase* level = LevelBase::instance.Get();
    if (!level || level->RowCount() == 0) return;
    std::string text = "Grid Durumu:\n";
    for (int row = 0; row < level->RowCount(); row++) {
        for (int column = 0; column < level->ColumnCount(); column++) {
            const Grid* cell = level->GridAt(row, column);
            // X is a missing cell, W a wall, a dot an empty cell and B a bucket. Walls are tested
            // first, so a bucket on a wall cell shows as W, and reservations don't show.
            text += !cell ? "X " : cell->isWall ? "W " : !cell->bucket() ? ". " : "B ";
        }
        text += "\n";
    }
    LogInfo("{0}", text);
}

// Keeps the given order and writes x before y: (2, 1) and (1, 1) become "(2,1) -> (1,1)".
std::string BucketPathfinder::GetPathString(const std::vector<Vector2Int>& visited) {
    std::vector<std::string> positions;
    for (Vector2Int position : visited) positions.push_back(Format("({0},{1})", position.x, position.y));
    return Join(positions, " -> ");
}
