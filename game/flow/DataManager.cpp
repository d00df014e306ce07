#include "game/flow/DataManager.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "game/flow/GameManager.h"
#include <algorithm>

TYPE_TABLE(DataManager, Component);

PerRun<Ref<DataManager>> DataManager::instance;
PerRun<Event<int, int>> DataManager::OnProgressionChanged;

void DataManager::OnWake() {                    // unbuilt: the second file
    if (instance) return Destroy();
    instance = this;
    object->KeepAcrossScenes();
    level = Preferences::GetInt(LEVEL_DATA, 1);
    nonLoopLevel = Preferences::GetInt(NON_LOOP_LEVEL_DATA, 1);
    money = Preferences::GetInt(MONEY_DATA, 0);
    vibration = Preferences::GetInt(VIBRATION_DATA, 1) == 1;
}

void DataManager::SaveLevelProgression(int nextLevel) { SaveLevelProgression(nextLevel, nonLoopLevel); }

void DataManager::SaveLevelProgression(int nextLevel, int nextNonLoopLevel) {   // unbuilt: checks against the level list
    level = std::max({1, level, nextLevel});
    nonLoopLevel = std::max({1, nonLoopLevel, nextNonLoopLevel});
    Preferences::SetInt(LEVEL_DATA, level);
    Preferences::SetInt(NON_LOOP_LEVEL_DATA, nonLoopLevel);
    Preferences::Save();
    if (GameManager::instance) GameManager::instance->level = level;
    OnProgressionChanged->Raise(level, nonLoopLevel);
}
void DataManager::SetNonLoopLevel(int) {}  // unbuilt
void DataManager::SetMoney(int newMoney) {      // unbuilt: weekly objectives, the second file
    money = newMoney;
    if (GameManager::instance) GameManager::instance->money = newMoney;
    Preferences::SetInt(MONEY_DATA, newMoney);
    Preferences::Save();
}
void DataManager::SetSound(bool) {}  // unbuilt
void DataManager::SetMusic(bool) {}  // unbuilt
void DataManager::SetVibration(bool) {}  // unbuilt
void DataManager::RecoverDesyncedProgression() {}  // unbuilt
int DataManager::NormalizeNonLoopLevelForMainProgression(int, int, int) { return 0; }  // unbuilt
void DataManager::MergeProgressionFromCloud(int, int) {}  // unbuilt
void DataManager::ResetProgressionToLevelOneForQa() {}  // unbuilt
bool DataManager::SetProgressionToLevelForQa(int, int, std::string&) { return false; }  // unbuilt
int DataManager::GetSafeLastFeatureLevel() { return 0; }  // unbuilt
