#include "game/board/buckets/Bucket.h"

void Bucket::SetGridPosition(int, int) {}  // unbuilt
void Bucket::UpdateWorldPosition() {}  // unbuilt
void Bucket::SetClickabe(bool) {}  // unbuilt
bool Bucket::canMovedByBooster() const { return false; }  // unbuilt
bool Bucket::HasAnyFeature() const { return false; }  // unbuilt
bool Bucket::BlockedFromShuffle() const { return false; }  // unbuilt
void Bucket::BlockByFeature(IBucketBlocker*) {}  // unbuilt
void Bucket::ReleaseByFeature(IBucketBlocker*) {}  // unbuilt
void Bucket::SetClicked() {}  // unbuilt
void Bucket::SetAroundBuckets() {}  // unbuilt
bool Bucket::CanMoveToArea() const { return false; }  // unbuilt
void Bucket::ToggleAllSwitchBuckets() {}  // unbuilt
float Bucket::MaxFillPercent() const { return 0; }  // unbuilt
bool Bucket::CanCollectBalls() const { return false; }  // unbuilt
BallTypes Bucket::FillBallType() const { return {}; }  // unbuilt
void Bucket::IncreasePercent(float) {}  // unbuilt
const std::vector<Ref<Object>>& Bucket::ballPoints() { static std::remove_cvref_t<const std::vector<Ref<Object>>&> none; return none; } // unbuilt
bool Bucket::TryGetEmptyBallPoint(Object*&) { return false; }  // unbuilt
std::vector<Ball*> Bucket::GetBalls() const { return {}; }  // unbuilt
void Bucket::RevealHiddenBucket() {}  // unbuilt
void Bucket::CheckAndRevealHiddenBuckets() {}  // unbuilt
std::vector<Bucket*> Bucket::GetAdjacentBuckets(const Grid*) { return {}; }  // unbuilt
std::vector<Bucket*> Bucket::GetAdjacentBuckets(Vector2Int) { return {}; }  // unbuilt
void Bucket::DecreaseCrateCount() {}  // unbuilt
void Bucket::CheckAndTriggerNearbyBoxingBoxes() {}  // unbuilt
void Bucket::CheckAndTriggerNearbyBoxingBoxes(Vector3) {}  // unbuilt
void Bucket::ChangeBucketColor(const Material*, bool) {}  // unbuilt
void Bucket::UpdateBucketColor() {}  // unbuilt
void Bucket::AnimateBlendShapes(float, float) {}  // unbuilt
void Bucket::AnimatorUp() {}  // unbuilt
void Bucket::AnimatorDown(Callback<void()>) {}  // unbuilt
void Bucket::SetText() {}  // unbuilt
void Bucket::UpdateTextColor(BallTypes) {}  // unbuilt
void Bucket::ResetTextColor() {}  // unbuilt
void Bucket::AdjustIceCountTextPosition() {}  // unbuilt
void Bucket::PrepareMultibucketForFill() {}  // unbuilt
void Bucket::DisableObjectsBeforeMove() {}  // unbuilt
void Bucket::SetOutline(bool, bool) {}  // unbuilt
void Bucket::SetShine(bool) {}  // unbuilt
void Bucket::SetShake(bool) {}  // unbuilt
void Bucket::PlayInvalidClickShakeFeedback() {}  // unbuilt
void Bucket::ShowInsufficientAreaWarning() {}  // unbuilt
void Bucket::OnStart() {}  // unbuilt
void Bucket::OnDestroy() {}  // unbuilt
