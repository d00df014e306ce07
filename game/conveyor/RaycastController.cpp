/*
 * Answers each question about input with false and does nothing on input or in a frame, so no
 * state changes here.
 */
#include "game/conveyor/RaycastController.h"

bool RaycastController::IsWorldGameplayInputBlocked() { return false; }  // unbuilt
void RaycastController::SetInput(bool) {}  // unbuilt
bool RaycastController::ClickedOnUIButton() const { return false; }  // unbuilt
bool RaycastController::IsBucketUnderActiveCurtain(const Bucket*) { return false; }  // unbuilt
void RaycastController::OnFrame() {}  // unbuilt
