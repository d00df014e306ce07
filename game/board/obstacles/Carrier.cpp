#include "game/board/obstacles/Carrier.h"
#include "game/level/LevelManager.h"

PerRun<Event<Carrier*>> Carrier::OnBucketMoved;

void Carrier::Initialize(CarrierDirection, int, int) {}  // unbuilt
void Carrier::ActivateCarrier() {}  // unbuilt
void Carrier::PlayMaterialAnimation() {}  // unbuilt
Vector2Int Carrier::GetCurrentGridPosition() const { return {}; }  // unbuilt
Vector2Int Carrier::CalculateTargetGridPosition() const { return {}; }  // unbuilt
Carrier* Carrier::FindCarrierAtPosition(Vector3) { return nullptr; }  // unbuilt

void LevelManager::SpawnCarriers(LevelBase*, const LevelData&) {}  // unbuilt
