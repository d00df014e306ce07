/*
 * Gives the touch handler's engine callbacks empty bodies and its queries fixed answers: input is
 * never reported as blocked, and TryEvaluateHoldGate returns false without touching its string.
 * EnsureOnCanvas returns null whatever it is given, so a caller must check the result before using
 * it.
 */
#include "game/conveyor/GameplayTouchInputHandler.h"

GameplayTouchInputHandler* GameplayTouchInputHandler::EnsureOnCanvas(Object*) { return nullptr; }  // unbuilt
bool GameplayTouchInputHandler::IsGameplayInputBlocked() { return false; }  // unbuilt
bool GameplayTouchInputHandler::TryEvaluateHoldGate(std::string&) { return false; }  // unbuilt
std::string GameplayTouchInputHandler::DescribeHoldGate() { return {}; }  // unbuilt
void GameplayTouchInputHandler::ForceResetBoost() {}  // unbuilt
void GameplayTouchInputHandler::OnStart() {}  // unbuilt
void GameplayTouchInputHandler::OnEnable() {}  // unbuilt
void GameplayTouchInputHandler::OnDisable() {}  // unbuilt
void GameplayTouchInputHandler::OnFrame() {}  // unbuilt
void GameplayTouchInputHandler::OnPause(bool) {}  // unbuilt
void GameplayTouchInputHandler::OnPointerDown(const PointerEvent&) {}  // unbuilt
void GameplayTouchInputHandler::OnPointerUp(const PointerEvent&) {}  // unbuilt
