#include "game/conveyor/Conveyor.h"

PerRun<Ref<Conveyor>> Conveyor::instance;

void Conveyor::SetConveyorPointsCount(int) {}  // unbuilt
void Conveyor::SetFollowerStartPositions() {}  // unbuilt
void Conveyor::PrepareConveyorPointsForSpeedApply() {}  // unbuilt
void Conveyor::ApplyFollowerSpeedToSplinePoints(float) {}  // unbuilt
void Conveyor::SetFollowerSpeed() {}  // unbuilt
void Conveyor::SetSpeedBoostActive(bool) {}  // unbuilt
void Conveyor::ResetAllSpeedBoosts() {}  // unbuilt
void Conveyor::DebuggerSetFollowerSpeed(float) {}  // unbuilt
bool Conveyor::HasAnyBall() const { return false; }  // unbuilt
bool Conveyor::HasMatchingBalls(const Bucket*) { return false; }  // unbuilt
std::vector<Ball*> Conveyor::GetMatchingBalls(BallTypes) const { return {}; }  // unbuilt
std::vector<int> Conveyor::GetBallCounts(int&, int) const { return {}; }  // unbuilt
void Conveyor::RevealHiddenBalls(BallTypes) {}  // unbuilt
void Conveyor::ChangeWallMaterials(const Material*) {}  // unbuilt
void Conveyor::ChangeShadowMaterials(const Material*) {}  // unbuilt
void Conveyor::OnWake() {}  // unbuilt
void Conveyor::OnStart() {}  // unbuilt
void Conveyor::OnFrame() {}  // unbuilt
void Conveyor::RefreshConveyorPoints() {}  // unbuilt
void Conveyor::SetupCustomSplineFollowers() {}  // unbuilt
std::vector<TypeCreator> Conveyor::GetLevelTypeCreators() const { return {}; }  // unbuilt
void Conveyor::SpawnBallsFromTypeCreators(const std::vector<TypeCreator>&) {}  // unbuilt
