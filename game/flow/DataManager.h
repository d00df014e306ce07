#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// Stores the player's progress and coins: in the preferences, and in a second file that survives their loss.
// One for the run; wakes before GameManager.
class DataManager : public Component {
public:
    static PerRun<Ref<DataManager>> instance;
    static PerRun<Event<int, int>> OnProgressionChanged;        // level, nonLoopLevel

    // Preferences.
    static constexpr const char* LEVEL_DATA = "level";
    static constexpr const char* NON_LOOP_LEVEL_DATA = "nonlooplevel";
    static constexpr const char* MONEY_DATA = "money";
    static constexpr const char* VIBRATION_DATA = "vibration";

    int level = 1;
    int nonLoopLevel = 1;                       // rank reached in the main list
    int money = 0;
    bool vibration = true;

    void SaveLevelProgression(int nextLevel);   // never lowers the level
    void SaveLevelProgression(int nextLevel, int nextNonLoopLevel);
    void SetLevel(int newLevel) { SaveLevelProgression(newLevel); }
    void SetNonLoopLevel(int newLevel);
    void SetMoney(int newMoney);
    void SetSound(bool isOn);
    void SetMusic(bool isOn);
    void SetVibration(bool isOn);
    void RecoverDesyncedProgression();
    static int NormalizeNonLoopLevelForMainProgression(int progressionLevel, int currentNonLoopLevel, int mainLevelCount);
    void MergeProgressionFromCloud(int cloudLevel, int cloudNonLoopLevel);
    void ResetProgressionToLevelOneForQa();
    bool SetProgressionToLevelForQa(int targetLevel, int targetNonLoopLevel, std::string& error);
    static int GetSafeLastFeatureLevel();

protected:
    void OnWake() override;
};
