#include "game/level/LevelManager.h"

PerRun<Ref<LevelManager>> LevelManager::instance;

int& LevelManager::calculatedLevel() { static std::remove_cvref_t<int&> none; return none; }  // unbuilt
void LevelManager::Success() {}  // unbuilt
void LevelManager::Fail(FailType) {}  // unbuilt
void LevelManager::FailWithoutSecondCheck(FailType) {}  // unbuilt
void LevelManager::OnFail(FailType) {}  // unbuilt
void LevelManager::ShowAffirmationText() {}  // unbuilt
const Template* LevelManager::BallPrefab() const { return nullptr; }  // unbuilt
const Template* LevelManager::FakeBallPrefab() const { return nullptr; }  // unbuilt
const Template* LevelManager::BucketPrefab() const { return nullptr; }  // unbuilt
std::string LevelManager::PrefabFolderPath() const { return {}; }  // unbuilt
MetaLevel* LevelManager::metaLevel() const { return nullptr; }  // unbuilt
Vector2 LevelManager::GridSpacing() const { return {}; }  // unbuilt
Vector3 LevelManager::CellPosition(int, int) const { return {}; }  // unbuilt
Object* LevelManager::PlaceOnBoard(const Template*, int, int, std::string) const { return nullptr; } // unbuilt
void LevelManager::AddWallDestroyerChild(Object*) {}  // unbuilt
void LevelManager::SpawnObstacles(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnCarriers(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnPins(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnCurtains(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnChains(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnBoxingBoxes(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnElevators(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnBarriers(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnLights(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnLines(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnBoxArea(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnCages(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnCompass(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnArrowBoxes(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnDirections(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnRainbowMoves(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnChainBoxes(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnBoxCrates(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnCandyBoxes(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnNumberBoxes(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::SpawnColorBoxes(LevelBase*, const LevelData&) {}  // unbuilt
void LevelManager::OnWake() {}  // unbuilt
void LevelManager::OnStart() {}  // unbuilt
void LevelManager::OnDestroy() {}  // unbuilt
