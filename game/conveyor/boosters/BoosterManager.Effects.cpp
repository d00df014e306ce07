#include "game/conveyor/boosters/BoosterManager.h"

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
