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

    // Preferences; the first three stand in the second file, too.
    static constexpr const char* LEVEL_DATA = "level";
    static constexpr const char* NON_LOOP_LEVEL_DATA = "nonlooplevel";
    static constexpr const char* MONEY_DATA = "money";
    static constexpr const char* VIBRATION_DATA = "vibration";

    int level = 1;
    int nonLoopLevel = 1;                       // rank reached in the main list
    int money = 0;
    bool vibration = true;
    int currentLevel = 1;                       // only for SetPlayerPrefLevel

    void SaveLevelProgression(int nextLevel);   // never lowers the level
    void SaveLevelProgression(int nextLevel, int nextNonLoopLevel);
    void SetLevel(int newLevel) { SaveLevelProgression(newLevel); }
    void SetNonLoopLevel(int newLevel) { SaveLevelProgression(level, newLevel); }
    void SetLevelWithoutSave(int newLevel);
    void SetPlayerPrefLevel();                  // currentLevel into the preferences alone
    void SetMoney(int newMoney);
    void SetSound(bool isOn);
    void SetMusic(bool isOn);
    void SetVibration(bool isOn);

    // A player within the main list stands there where the level says; one behind it is moved up.
    void RecoverDesyncedProgression();
    static int NormalizeNonLoopLevelForMainProgression(
        int progressionLevel, int currentNonLoopLevel, int mainLevelCount);
    static int GetSafeLastFeatureLevel();       // 1 without any
    void MergeProgressionFromCloud(int cloudLevel, int cloudNonLoopLevel);      // the higher ones win

    // For testers; these may lower both.
    void ResetProgressionToLevelOneForQa();
    bool SetProgressionToLevelForQa(int targetLevel, int targetNonLoopLevel, std::string& error);

protected:
    int ExecutionOrder() const override { return -50; }
    void OnWake() override;

private:
    void Load();
    void LoadNonLoopLevel();
    void StoreProgression(const char* onBackupFailure = nullptr);  // both numbers in both files, then tells of them
    void MoveUpNonLoopLevel();
    void PublishProgressionChanged();
};
