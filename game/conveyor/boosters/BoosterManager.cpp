#include "game/conveyor/boosters/BoosterManager.h"

PerRun<Ref<BoosterManager>> BoosterManager::instance;

int BoosterManager::GetBoosterCount(BoosterTypes) { return 0; }  // unbuilt
int BoosterManager::GetStoredBoosterCount(int) const { return 0; }  // unbuilt
void BoosterManager::AddBooster(BoosterTypes, int) {}  // unbuilt
bool BoosterManager::BuyBooster(BoosterTypes) { return false; }  // unbuilt
int BoosterManager::GetBoosterCost(BoosterTypes) const { return 0; }  // unbuilt
bool BoosterManager::IsBoosterUnlocked(BoosterTypes) const { return false; }  // unbuilt
int BoosterManager::GetBoosterUnlockLevel(BoosterTypes) const { return 0; }  // unbuilt
void BoosterManager::GetFeatureValuesFromInitializer() {}  // unbuilt
void BoosterManager::LoadBoosterData() {}  // unbuilt
void BoosterManager::SaveBoosterData() {}  // unbuilt
void BoosterManager::ResetStartingBoosters() {}  // unbuilt
void BoosterManager::GiveStartingBoosters() {}  // unbuilt
bool BoosterManager::IsBoosterTutorial() const { return false; }  // unbuilt
bool BoosterManager::IsBoosterExtraSlotTutorial() const { return false; }  // unbuilt
bool BoosterManager::IsBoosterMoveBlockedBucketTutorial() const { return false; }  // unbuilt
bool BoosterManager::IsBoosterFillABucketTutorial() const { return false; }  // unbuilt
bool BoosterManager::UseBooster(BoosterTypes) { return false; }  // unbuilt
bool BoosterManager::ApplyExtraSlotEffect(bool) { return false; }  // unbuilt
void BoosterManager::ResetExtraSlotUsageForNewLevel() {}  // unbuilt
void BoosterManager::FillABucket(Bucket*, bool) {}  // unbuilt
void BoosterManager::FillBucketByRocket(Bucket*) {}  // unbuilt
void BoosterManager::DecreaseFillABucketCount() {}  // unbuilt
void BoosterManager::MoveBlockedBucketToWaitingArea(Bucket*) {}  // unbuilt
void BoosterManager::MoveBlockedBucketToWaitingAreaAnimation(Bucket*) {}  // unbuilt
void BoosterManager::CallBucketMoveEvents(Bucket*) {}  // unbuilt
void BoosterManager::ActivateClickableBoosterParticles() {}  // unbuilt
void BoosterManager::DeactivateClickableBoosterParticles() {}  // unbuilt
void BoosterManager::RefreshAllBoosterBlocks() {}  // unbuilt
bool BoosterManager::ApplyShuffleBuckets() { return false; }  // unbuilt
void BoosterManager::OnWake() {}  // unbuilt
void BoosterManager::OnStart() {}  // unbuilt
