#include "game/board/buckets/Area.h"

bool Area::CanPlaceBucket(const Bucket*, int&) const { return false; }  // unbuilt
bool Area::TrySetBucket(Bucket*) { return false; }  // unbuilt
void Area::ClearBucket() {}  // unbuilt
void Area::ReplaceBucket(Bucket*) {}  // unbuilt
bool Area::IsVacantForNewBucketMove() { return false; }  // unbuilt
void Area::Paint(BallTypes, int, const Material*) {}  // unbuilt
void Area::ClearPaintLock() {}  // unbuilt
void Area::CheckBucketShake() {}  // unbuilt
int Area::CountVacantAreasForFailCheck() { return 0; }  // unbuilt
Object* Area::FindBucketArea(const Bucket*, const std::vector<Object*>&) { return nullptr; }  // unbuilt
void Area::OnDestroy() {}  // unbuilt
