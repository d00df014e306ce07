#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

// Tells whether a bucket has a free way to the front row. Made by the first level root, serves all
// levels of the run. It keeps nothing: each question reads the board as it is.
class BucketPathfinder : public Component {
public:
    static PerRun<Ref<BucketPathfinder>> instance;

    bool CanReachRowZero(const Bucket* bucket) const;           // false too while something holds the bucket
    bool FloodFillToRowZero(int startRow, int startColumn) const;
    bool IsPositionWalkable(int column, int row) const;
    // Something is on its way to this cell: a thrown bucket, one that a carrier pushes, a sliding stack of rings.
    // Whoever brings a bucket to a cell asks this first, and once more when the bucket sets off; its own claim doesn't
    // count.
    static bool IsReserved(const Grid* grid, const Component* asking = nullptr);
    void UpdateAllBucketsPathfinding();  // every bucket decides anew whether it may be tapped
    void UpdateBucketPathfinding(Bucket* bucket);
    void DebugVisualizeGrid() const;  // the board in the log
    static std::string GetPathString(const std::vector<Vector2Int>& visited);  // x = column, y = row

    bool enableDebugLogs = false;

protected:
    void OnWake() override;
};
