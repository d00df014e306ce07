#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

// The player's level and coins, the choice of the level to play, and the way between scenes.
// One for the run; level and money mirror what DataManager stores.
class GameManager : public Component {
public:
    static PerRun<Ref<GameManager>> instance;

    int level = -1;                             // the one to play next, from 1
    int money = 0;
    int levelLoseCount = 0;                     // failed attempts since the game was started
    std::string currentSceneName, lastSceneName;

    void AddMoney(int amount, bool callEvent);  // may be negative; never below 0
    bool HasMoney(int amount);                  // when not, the analytics hear that the player ran dry: never ask for display
    void LevelUp();
    const LevelData* PlayLevelData(int& level, bool& isInLoop);         // the record, its layout rank, whether from the loop
    void RestartScene(bool toMain);
    void OpenScene(const std::string& sceneName);
    void SaveGameData();
    static bool ShouldGoToMainMenuAfterWin(bool toMain);
    void OnRewardedAdClosed(bool rewardGranted);

    // A tester plays a finished level again; nothing of it is stored.
    bool IsQaReplayActive() const { return _isQaReplayActive; }
    bool IsQaReplayFinished() const;            // won or lost
    int QaReplayLevel() const { return _qaReplayLevel; }
    void CompleteQaReplay(bool won);
    bool TryStartQaReplay(int rank, std::string& error);
    bool RestartQaReplay();
    bool ExitQaReplay();

    // Set in the scene file.
    bool autoLevel = false;                     // levels come from the level list
    bool debugDisableRemoteLoop = false;
    Ref<BoosterManager> boosterManager;
    Ref<FillABucketManager> fillABucketManager; // stores itself here

protected:
    friend struct TypeTableOf<GameManager>;
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override;
    void OnDestroy() override;

private:
    bool _isQaReplayActive = false;
    int _qaReplayLevel = 0;
    std::string _qaReplayOutcome = "None";      // "In Progress", "Won" or "Lost" during a replay
    bool pendingRewardedAdClose = false, pendingRewardedAdCloseSuccess = false;
};
