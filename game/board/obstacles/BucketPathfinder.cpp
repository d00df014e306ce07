#include "game/board/obstacles/BucketPathfinder.h"

PerRun<Ref<BucketPathfinder>> BucketPathfinder::instance;

bool BucketPathfinder::CanReachRowZero(const Bucket*) const { return false; }  // unbuilt
bool BucketPathfinder::FloodFillToRowZero(int, int) const { return false; }  // unbuilt
bool BucketPathfinder::IsPositionWalkable(int, int) const { return false; }  // unbuilt
bool BucketPathfinder::IsReserved(const Grid*) { return false; }  // unbuilt
void BucketPathfinder::UpdateAllBucketsPathfinding() {}  // unbuilt
void BucketPathfinder::UpdateBucketPathfinding(Bucket*) {}  // unbuilt
void BucketPathfinder::DebugVisualizeGrid() const {}  // unbuilt
void BucketPathfinder::OnWake() {}  // unbuilt
