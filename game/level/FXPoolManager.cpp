#include "game/level/FXPoolManager.h"

PerRun<Ref<FXPoolManager>> FXPoolManager::Instance;

Object* FXPoolManager::PlayFX(std::string_view, Vector3, Quaternion, Object*, float) { return nullptr; } // unbuilt
void FXPoolManager::ClearPools() {}  // unbuilt
void FXPoolManager::OnWake() {}  // unbuilt
void FXPoolManager::OnDestroy() {}  // unbuilt
