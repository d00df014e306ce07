#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

struct LevelInfo;
struct RemoteLevelsList;
class Scene;

// The player's level and coins, the choice of the level to play, and the way between scenes.
// One for the run; level and money mirror what DataManager stores.
class GameManager : public Component {
public:
    static PerRun<Ref<GameManager>> instance;

    int level = -1;                             // the one to play next, from 1
    static int PlayerLevel();                   // that one, or 0 without a game manager
    int money = 0;
    int levelLoseCount = 0;                     // failed attempts since the game was started
    std::string currentSceneName, lastSceneName;

    void AddMoney(int amount, bool callEvent);  // may be negative; never below 0
    bool HasMoney(int amount);  // when not, the analytics hear that the player ran dry: never ask for display
    void LevelUp();

    // The level to play, its rank in the list, and whether it comes from the loop after the last one. None only when
    // the game has no levels. Levels that come as text share one record, which the next call may write anew.
    const LevelData* PlayLevelData(int& rank, bool& isInLoop);
    static const LevelInfo* GetRemoteLevelInfoByRank(const RemoteLevelsList& list, int rankIndex);  // from 0
    static const LevelData* GetLevelDataByName(const LevelConfig* config, const std::string& name);
    static int ComputeDeterministicLoopMainlineLevel(int progressionLevel, int mainLevelCount);
    static constexpr int LoopFallbackMinMainlineIndex = 10;
    static void EnsureFallbackLoopLevelsCached();

    void CloseCover(float seconds = 0.5f);  // over the level, for who knows before RestartScene that it will come
    void RestartScene(bool toMain);  // the next level, or the same again; with toMain perhaps the menu
    static void LeaveForMenu();  // from a level, under a cover that closes quickly
    void OpenScene(const std::string& sceneName);
    void OpenScene(int buildIndex);  // 0 the start, 1 the menu, 2 the level
    void SaveGameData();
    static bool ShouldGoToMainMenuAfterWin(bool toMain);
    void OnRewardedAdClosed(bool rewardGranted);  // only notes it: the next frame does the rest

    // A tester plays a finished level again; nothing of it is stored.
    bool IsQaReplayActive() const { return _isQaReplayActive; }
    static bool IsQaReplay() { return instance && instance->_isQaReplayActive; }
    bool IsQaReplayFinished() const;  // won or lost
    int QaReplayLevel() const { return _qaReplayLevel; }
    void CompleteQaReplay(bool won);
    bool TryStartQaReplay(int rank, std::string& error);
    bool RestartQaReplay();
    bool ExitQaReplay();
    int QaReplayResolvedLayoutRank() const;
    bool QaReplayIsLoop() const;
    const std::string& QaReplayOutcome() const { return _qaReplayOutcome; }
    std::string QaReplayStatus() const;
    std::string GetActiveConfigName() const;  // of the loop table in use

    // Set in the scene file.
    bool autoLevel = false;  // levels come from the level list
    bool debugDisableRemoteLoop = false;
    Ref<BoosterManager> boosterManager;  // both store themselves here
    Ref<FillABucketManager> fillABucketManager;

protected:
    friend struct TypeTableOf<GameManager>;
    int ExecutionOrder() const override { return -40; }
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override;
    void OnDestroy() override;

private:
    void OnActiveSceneChanged(Scene* scene);
    void TakeWayOn();
    void FinishRewardedAd();

    // GameManager.QaReplay.cpp
    struct QaReplayTarget;
    std::shared_ptr<QaReplayTarget> TryResolveQaReplayTarget(int rank, std::string& error) const;
    const LevelData* QaReplayData() const;
    Routine TidyQaReplayAfterLoad();
    void ClearQaReplay();

    std::shared_ptr<QaReplayTarget> _qaReplay;
    std::shared_ptr<QaReplayTarget> _qaReplayRetired;  // after a restart: the old scene still reads it
    bool _isQaReplayActive = false;
    int _qaReplayLevel = 0;
    std::string _qaReplayOutcome = "None";  // "In Progress", "Won" or "Lost" during a replay
    void (*wayOn)() = nullptr;  // from the level to the next scene, once the cover is closed
    bool pendingRewardedAdClose = false, pendingRewardedAdCloseSuccess = false;
};
