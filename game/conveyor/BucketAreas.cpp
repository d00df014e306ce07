#include "game/conveyor/BucketAreas.h"

PerRun<Ref<BucketAreas>> BucketAreas::instance;

Area* BucketAreas::AddNewArea(bool) { return nullptr; }  // unbuilt
void BucketAreas::RemoveArea(Area*) {}  // unbuilt
void BucketAreas::UpdateWaitingAreaPositions() {}  // unbuilt
void BucketAreas::DisableShadowOnArea() {}  // unbuilt
void BucketAreas::OnWake() {}  // unbuilt
void BucketAreas::OnStart() {}  // unbuilt
