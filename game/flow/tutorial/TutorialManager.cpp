#include "game/flow/tutorial/TutorialManager.h"

bool TutorialManager::IsShown(int) { return false; }  // unbuilt
bool TutorialManager::IsBucketClickableInCurrentStage(const Bucket*) const { return false; }  // unbuilt
void TutorialManager::CompleteStageOnBucketClick() {}  // unbuilt
void TutorialManager::CompleteStageOnBoosterUse() {}  // unbuilt
void TutorialManager::CompleteStage() {}  // unbuilt
void TutorialManager::DisableAllHiddenBallOutlines() {}  // unbuilt
void TutorialManager::OnStart() {}  // unbuilt
