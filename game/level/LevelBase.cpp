#include "game/level/LevelBase.h"

PerRun<Ref<LevelBase>> LevelBase::instance;

void LevelBase::CreateGrids(int, int, float) {}  // unbuilt
void LevelBase::PlaceGrid(Grid*, int, int) {}  // unbuilt
Grid* LevelBase::GridAt(int, int) const { return nullptr; }  // unbuilt
bool LevelBase::TryGetGrid(int, int, Grid*&) const { return false; }  // unbuilt
bool LevelBase::TryGetGrid(Vector2Int, Grid*&) const { return false; }  // unbuilt
bool LevelBase::TryGetGrid(Vector3, Grid*&) const { return false; }  // unbuilt
Object* LevelBase::GetPlaceholderBucket(Vector3) const { return nullptr; }  // unbuilt
int LevelBase::GetAvailableDirectionGroupID() { return 0; }  // unbuilt
void LevelBase::UpdateAllBucketsAroundCheck() {}  // unbuilt
void LevelBase::DisableAllChainBuckets() {}  // unbuilt
void LevelBase::CheckAllCarriersForMovement() {}  // unbuilt
void LevelBase::CheckAllCarriersAndRemoveBucket(Bucket*) {}  // unbuilt
void LevelBase::CheckAllDirectionsAndRemoveBucket(Bucket*) {}  // unbuilt
void LevelBase::CheckAllDirectionsForMovement() {}  // unbuilt
void LevelBase::ReevaluateAllBoxingBoxTriggers() {}  // unbuilt
void LevelBase::DecreaseBombBuckets(Bucket*) {}  // unbuilt
void LevelBase::DecreaseIceBuckets() {}  // unbuilt
void LevelBase::BucketMoved() {}  // unbuilt
void LevelBase::CheckAllBuckets() {}  // unbuilt
void LevelBase::CheckAndDisableToggleBuckets() {}  // unbuilt
void LevelBase::CheckWin() {}  // unbuilt
void LevelBase::CheckFail() {}  // unbuilt
bool LevelBase::CheckSecondAreaFail() { return false; }  // unbuilt
bool LevelBase::HasBlockingBucketMovementInProgress() { return false; }  // unbuilt
void LevelBase::GetConveyorBallSlotState(bool&, bool&) const {}  // unbuilt
void LevelBase::SetupConveyorPoints() {}  // unbuilt
void LevelBase::SpawnConveyorFollowers(Conveyor*, int, const std::string&, float) {}  // unbuilt
void LevelBase::SetupArmsFollowerData(ArmsFollower*, const std::string&, int) {}  // unbuilt
void LevelBase::SpawnArmsBalls(Conveyor*, const std::vector<TypeCreator>&, const std::string&) {}  // unbuilt
void LevelBase::ApplySpeedsToConveyor(Conveyor*) {}  // unbuilt
void LevelBase::ApplySpeedsToKnownConveyors() {}  // unbuilt
void LevelBase::KillConveyorSpeedTweens() {}  // unbuilt
void LevelBase::SetDoubleConveyorSpeed(bool) {}  // unbuilt
void LevelBase::ApplyConveyorSpeedBoostFromUi(bool) {}  // unbuilt
void LevelBase::ApplySavedConveyorUiBoostIfNeeded() {}  // unbuilt
void LevelBase::ApplyFinishSpeedBoost() {}  // unbuilt
void LevelBase::StopAllPoints() {}  // unbuilt
void LevelBase::StartRightArmsFollowers() {}  // unbuilt
void LevelBase::StartLeftArmsFollowers() {}  // unbuilt
void LevelBase::StopRightArmsFollowers() {}  // unbuilt
void LevelBase::StopLeftArmsFollowers() {}  // unbuilt
void LevelBase::ForceApplyCameraSettings() {}  // unbuilt
void LevelBase::OnEmptyAreaClicked(bool) {}  // unbuilt
void LevelBase::OnWake() {}  // unbuilt
void LevelBase::OnEnable() {}  // unbuilt
void LevelBase::OnStart() {}  // unbuilt
void LevelBase::OnDisable() {}  // unbuilt
void LevelBase::OnDestroy() {}  // unbuilt
