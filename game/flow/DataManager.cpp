#include "game/flow/DataManager.h"

PerRun<Ref<DataManager>> DataManager::instance;
PerRun<Event<int, int>> DataManager::OnProgressionChanged;

void DataManager::SaveLevelProgression(int) {}  // unbuilt
void DataManager::SaveLevelProgression(int, int) {}  // unbuilt
void DataManager::SetNonLoopLevel(int) {}  // unbuilt
void DataManager::SetMoney(int) {}  // unbuilt
void DataManager::SetSound(bool) {}  // unbuilt
void DataManager::SetMusic(bool) {}  // unbuilt
void DataManager::SetVibration(bool) {}  // unbuilt
void DataManager::RecoverDesyncedProgression() {}  // unbuilt
int DataManager::NormalizeNonLoopLevelForMainProgression(int, int, int) { return 0; }  // unbuilt
void DataManager::MergeProgressionFromCloud(int, int) {}  // unbuilt
void DataManager::ResetProgressionToLevelOneForQa() {}  // unbuilt
bool DataManager::SetProgressionToLevelForQa(int, int, std::string&) { return false; }  // unbuilt
int DataManager::GetSafeLastFeatureLevel() { return 0; }  // unbuilt
void DataManager::OnWake() {}  // unbuilt
